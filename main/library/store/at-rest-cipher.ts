import { createCipheriv, createDecipheriv, randomBytes, webcrypto } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Secrets } from '../../../platform/secrets.ts'
import { utf8Text } from '../../../platform/utf8-text.ts'
import { writeWholeFile } from '../../core/whole-files.ts'

const PREFIX = 'enc:v1:'
const KEY_BYTES = 32
const IV_BYTES = 12
const TAG_BYTES = 16

/** What the library needs of the system's secret storage, which is open before the library is. */
export type KeySealer = Pick<Secrets, 'available' | 'seal' | 'unseal'>

export const isEncrypted = (text: string | null | undefined): boolean => !!text && text.startsWith(PREFIX)

/** Seals what the library keeps of clips, under a key that belongs to this device alone. */
export interface AtRestCipher {
  loadOrCreateKey(): Buffer
  /** Empty text stays empty; any other becomes a new envelope. */
  encrypt(text: string): string
  /** The same off the event loop, for long texts. */
  encryptAhead(text: string): Promise<string>
  /** Plain text from before encryption, and an envelope that does not open, come back as they are. */
  decrypt(text: string): string
}

const keyFileIn = (folder: string) => join(folder, 'vellumate.key')
/** Without the key, neither the library nor any backup of it can be read: it lies in the folder twice. */
const keyCopyIn = (folder: string) => join(folder, 'vellumate.key.last-good')

/** How the library's key lies in the data folder: it is made with the first clip, sealed where the system can. */
export function keyFileForm(folder: string): 'none' | 'plain' | 'sealed' {
  const bytes = readKeyFiles(folder)
  if (!bytes) return 'none'
  return plainKey(bytes) ? 'plain' : 'sealed'
}

export function createAtRestCipher(folder: string, secrets?: KeySealer): AtRestCipher {
  let loaded: Buffer | undefined
  const loadOrCreateKey = () => (loaded ??= readKey(folder, secrets) ?? createKey(folder, secrets))
  return {
    loadOrCreateKey,
    encrypt(text) {
      if (!text) return text
      const iv = randomBytes(IV_BYTES)
      const cipher = createCipheriv('aes-256-gcm', loadOrCreateKey(), iv)
      const sealed = cipher.update(text, 'utf8')
      return PREFIX + Buffer.concat([iv, sealed, cipher.final(), cipher.getAuthTag()]).toString('base64')
    },
    async encryptAhead(text) {
      const iv = randomBytes(IV_BYTES)
      const key = await webcrypto.subtle.importKey('raw', loadOrCreateKey(), 'AES-GCM', false, ['encrypt'])
      // The tag follows the text, as in the envelope.
      const sealed = await webcrypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, Buffer.from(text))
      return PREFIX + Buffer.concat([iv, Buffer.from(sealed)]).toString('base64')
    },
    decrypt(text) {
      if (!isEncrypted(text)) return text
      const key = loadOrCreateKey()
      try {
        const envelope = Buffer.from(text.slice(PREFIX.length), 'base64')
        const tagAt = envelope.length - TAG_BYTES
        const decipher = createDecipheriv('aes-256-gcm', key, envelope.subarray(0, IV_BYTES), {
          authTagLength: TAG_BYTES,
        })
        decipher.setAuthTag(envelope.subarray(tagAt))
        const opened = decipher.update(envelope.subarray(IV_BYTES, tagAt))
        decipher.final() // Throws unless the tag fits.
        return utf8Text(opened)
      } catch {
        return text // Another key's, or damaged: the health probe counts such rows.
      }
    },
  }
}

function keyFromText(text: string): Buffer | undefined {
  const bytes = Buffer.from(text, 'base64')
  return bytes.length === KEY_BYTES ? bytes : undefined
}

function readKeyFile(keyFile: string): Buffer | undefined {
  try {
    return readFileSync(keyFile)
  } catch (error) {
    // Only a file that is not there may be made again: a new key would leave the whole library unreadable.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

/** A file that is gone, or that a failing disk has left empty or full of zeros, is back as it was. */
function readKeyFiles(folder: string): Buffer | undefined {
  const bytes = readKeyFile(keyFileIn(folder))
  if (bytes?.some((byte) => byte !== 0)) return bytes
  const copy = readKeyFile(keyCopyIn(folder))
  if (!copy) return bytes
  console.warn('[encryption] the key file was lost; its copy takes its place')
  writeWholeFile(keyFileIn(folder), copy)
  return copy
}

/** Also for a key from before there were copies. */
function keepCopy(folder: string, bytes: Uint8Array): void {
  try {
    if (!readKeyFile(keyCopyIn(folder))?.equals(bytes)) writeWholeFile(keyCopyIn(folder), bytes)
  } catch (error) {
    console.warn(`[encryption] the key has no copy: ${(error as Error).message}`)
  }
}

/** The system's secret storage is open, but holds another key than the one that sealed ours. */
const wrongKeyring = (cause?: unknown) =>
  Object.assign(new Error('Vellumate could not unlock its existing encryption key', { cause }), {
    code: 'WRONG_KEYRING',
  })

function plainKey(bytes: Buffer): Buffer | undefined {
  const text = bytes.toString('utf8').trim()
  return text.length === 44 && /^[A-Za-z0-9+/]{43}=$/.test(text) ? keyFromText(text) : undefined
}

function readKey(folder: string, secrets?: KeySealer): Buffer | undefined {
  const bytes = readKeyFiles(folder)
  const key = bytes && (plainKey(bytes) ?? unsealKey(bytes, secrets))
  if (key) keepCopy(folder, bytes)
  return key
}

function unsealKey(bytes: Buffer, secrets?: KeySealer): Buffer {
  if (!secrets?.available) throw new Error('Vellumate encryption key is sealed but safe storage is unavailable')
  let opened: Buffer | undefined
  try {
    opened = keyFromText(secrets.unseal(bytes))
  } catch (error) {
    throw wrongKeyring(error)
  }
  if (!opened) throw wrongKeyring()
  return opened
}

function createKey(folder: string, secrets?: KeySealer): Buffer {
  const key = randomBytes(KEY_BYTES)
  const text = key.toString('base64')
  const bytes = Buffer.from(secrets?.available ? secrets.seal(text) : text)
  writeWholeFile(keyFileIn(folder), bytes)
  keepCopy(folder, bytes)
  return key
}

import { createCipheriv, createDecipheriv, randomBytes, webcrypto } from 'node:crypto'
import { utf8Text } from '../../../platform/utf8-text.ts'
import { type Fit, type KeySealer, loadOrCreateKeys } from './key-files.ts'

const PREFIX = 'enc:v1:'
const IV_BYTES = 12
const TAG_BYTES = 16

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

/** Undefined when another key sealed it, or it is damaged. */
function open(key: Buffer, text: string): string | undefined {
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
    return undefined
  }
}

/** Tells the key of some sealed texts from others. */
export const fitOf =
  (texts: readonly string[]): Fit =>
  (key) =>
    texts.length === 0 ? 1 : texts.filter((text) => open(key, text) !== undefined).length / texts.length

/** `sample` reads some of what was sealed so far. */
export function createAtRestCipher(
  folder: string,
  secrets?: KeySealer,
  sample: () => readonly string[] = () => [],
): AtRestCipher {
  let loaded: Buffer[] | undefined
  const loadKeys = () => (loaded ??= loadOrCreateKeys(folder, fitOf(sample()), secrets))
  const loadOrCreateKey = () => loadKeys()[0]!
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
      for (const key of loadKeys()) {
        const opened = open(key, text)
        if (opened !== undefined) return opened
      }
      return text // A lost key's, or damaged: the health probe counts such rows.
    },
  }
}

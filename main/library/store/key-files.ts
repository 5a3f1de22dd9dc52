import { randomBytes } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import type { Secrets } from '../../../platform/secrets.ts'
import { writeWholeFile } from '../../core/whole-files.ts'

/** What the library needs of the system's secret storage, which is open before the library is. */
export type KeySealer = Pick<Secrets, 'available' | 'seal' | 'unseal'>

/** How much of the library a key opens, from 0 to 1; all of one that holds nothing yet. */
export type Fit = (key: Buffer) => number

const KEY_FILE = 'vellumate.key'
/** Without the key, neither the library nor any backup of it can be read: it lies in the folder twice. */
const PLACES = [KEY_FILE, `${KEY_FILE}.last-good`]
const KEY_BYTES = 32

interface KeyFile {
  path: string
  /** Missing where it is damaged, or `refusal` says why it can't be had now. */
  key?: Buffer
  /** As it lies in the file. */
  bytes?: Buffer
  refusal?: unknown
}

const keyFromText = (text: string): Buffer | undefined =>
  /^[A-Za-z0-9+/]{43}=$/.test(text.trim()) ? Buffer.from(text, 'base64') : undefined

const isSealed = (bytes: Buffer): boolean => bytes.some((byte) => byte > 0x7f)

/** The system's secret storage is open, but holds another key than the one that sealed ours. */
const wrongKeyring = (cause?: unknown) =>
  Object.assign(new Error('Vellumate could not unlock its existing encryption key', { cause }), {
    code: 'WRONG_KEYRING',
  })

function unsealKey(bytes: Buffer, secrets?: KeySealer): Buffer {
  if (!secrets?.available) throw new Error('Vellumate encryption key is sealed but safe storage is unavailable')
  let key: Buffer | undefined
  try {
    key = keyFromText(secrets.unseal(bytes))
  } catch (error) {
    throw wrongKeyring(error)
  }
  if (!key) throw wrongKeyring()
  return key
}

function readKeyFile(path: string, secrets?: KeySealer): KeyFile {
  try {
    const bytes = readFileSync(path)
    return { path, bytes, key: isSealed(bytes) ? unsealKey(bytes, secrets) : keyFromText(bytes.toString()) }
  } catch (refusal) {
    return { path, refusal }
  }
}

/** The key file, its copy, and those that had to make room for them. */
function readKeyFiles(folder: string, secrets?: KeySealer): KeyFile[] {
  mkdirSync(folder, { recursive: true })
  return readdirSync(folder)
    .filter((name) => name.startsWith(KEY_FILE) && !name.endsWith('.part'))
    .toSorted()
    .map((name) => readKeyFile(join(folder, name), secrets))
}

/** How the library's key lies in the data folder: it is made with the first clip, sealed where the system can. */
export function keyFileForm(folder: string, fit: Fit): 'none' | 'plain' | 'sealed' {
  const files = readKeyFiles(folder)
  if (files.some(({ key }) => key && fit(key) > 0)) return 'plain'
  return files.some(({ refusal }) => refusal) ? 'sealed' : 'none'
}

/**
 * The keys in the data folder. The first one opens the library, or most of it, and seals what is new; the others may have
 * sealed some clips while they lay in its place.
 */
export function loadOrCreateKeys(folder: string, fit: Fit, secrets?: KeySealer): Buffer[] {
  const files = readKeyFiles(folder, secrets)
  const found = files.flatMap(({ key, bytes }) => (key && bytes ? [{ key, bytes, fit: fit(key) }] : []))
  const best = found.toSorted((a, b) => b.fit - a.fit)[0]
  const refused = files.find(({ refusal }) => refusal)
  // Any other key would leave what there is unreadable.
  if (refused && !best?.fit) throw refused.refusal
  const { key, bytes } = best ?? createKey(folder, secrets)
  for (const name of PLACES) keepKey(join(folder, name), key, bytes, files)
  return [key, ...found.map((other) => other.key).filter((other) => !other.equals(key))]
}

function createKey(folder: string, secrets?: KeySealer): { key: Buffer; bytes: Buffer } {
  const key = randomBytes(KEY_BYTES)
  const text = key.toString('base64')
  const bytes = Buffer.from(secrets?.available ? secrets.seal(text) : text)
  writeWholeFile(join(folder, KEY_FILE), bytes)
  return { key, bytes }
}

/** Puts the library's key in one of its places. Another key that lies there is kept under a name of its own. */
function keepKey(path: string, key: Buffer, bytes: Buffer, files: readonly KeyFile[]): void {
  const present = files.find((file) => file.path === path)
  if (present?.key?.equals(key)) return
  try {
    if (present?.key || present?.refusal)
      renameSync(path, `${path}.replaced-${new Date().toISOString().replace(/[:.]/g, '-')}`)
    writeWholeFile(path, bytes)
    if (present) console.warn(`[encryption] ${path} did not open the library, and was replaced by the key that does`)
  } catch (error) {
    console.warn(`[encryption] the key lies in one place only: ${(error as Error).message}`)
  }
}

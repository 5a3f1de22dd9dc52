import { createCipheriv, createDecipheriv, createHmac, pbkdf2Sync, randomBytes } from 'node:crypto'
import { E2EE_PREFIX } from '../../packages/shared/cloud-envelope.ts'
import { E2EE_KEYCHECK_LABEL, LEGACY_KEY_ID } from '../../packages/shared/device-linking.ts'
import { utf8Text } from '../../platform/utf8-text.ts'
import type { SyncKey } from './encryption.ts'

/** Of the sync key, of a wrap key, and of a raw X25519 key. */
export const KEY_BYTES = 32
const IV_BYTES = 12
const TAG_BYTES = 16
const SALT_BYTES = 16
export const PBKDF2_ITERATIONS = 600_000
const KEY_CHECK_LENGTH = 44

/** Without I, L, O and U, which are easily misread. */
const BASE32 = '0123456789ABCDEFGHJKMNPQRSTVWXYZ'

export const isE2eePayload = (text: unknown): text is string => typeof text === 'string' && text.startsWith(E2EE_PREFIX)

/** IV, ciphertext and tag in one. */
export function encryptBuffer(key: SyncKey, bytes: Uint8Array): Buffer {
  const iv = randomBytes(IV_BYTES)
  const cipher = createCipheriv('aes-256-gcm', key, iv)
  return Buffer.concat([iv, cipher.update(bytes), cipher.final(), cipher.getAuthTag()])
}

/** Null when the bytes were sealed under another key, or are damaged. */
export function decryptBuffer(key: SyncKey, sealed: Uint8Array): Buffer | null {
  if (sealed.length < IV_BYTES + TAG_BYTES) return null
  const tagAt = sealed.length - TAG_BYTES
  try {
    const decipher = createDecipheriv('aes-256-gcm', key, sealed.subarray(0, IV_BYTES), { authTagLength: TAG_BYTES })
    decipher.setAuthTag(sealed.subarray(tagAt))
    const opened = decipher.update(sealed.subarray(IV_BYTES, tagAt))
    return Buffer.concat([opened, decipher.final()]) // `final` throws unless the tag fits.
  } catch {
    return null
  }
}

/** An empty text stays empty. */
export function encryptString(key: SyncKey, text: string): string {
  if (!text) return text
  return E2EE_PREFIX + encryptBuffer(key, Buffer.from(text)).toString('base64')
}

/** The text of an envelope, or null when it doesn't open. Text that was never sealed comes back as it is. */
export function openText(key: SyncKey, text: string): string | null {
  if (!isE2eePayload(text)) return text
  const opened = decryptBuffer(key, Buffer.from(text.slice(E2EE_PREFIX.length), 'base64'))
  return opened && utf8Text(opened)
}

/** Returns its input when it doesn't open: compare the two, or ask `openText`. */
export const decryptString = (key: SyncKey | null, text: string): string => (key && openText(key, text)) ?? text

export const randomSyncKey = (): SyncKey => randomBytes(KEY_BYTES)
export const newSalt = (): Buffer => randomBytes(SALT_BYTES)
export const newKeyId = (): string => randomBytes(16).toString('hex')

/** A hundred random bits in five groups of four symbols, to be written down. */
export function generateRecoveryCode(bytes: Uint8Array = randomBytes(13)): string {
  const bits = BigInt(`0x${Buffer.from(bytes).toString('hex')}`)
  const symbols = Array.from({ length: 20 }, (_, i) => BASE32[Number((bits >> BigInt(5 * i)) & 31n)])
  return [0, 4, 8, 12, 16].map((from) => symbols.slice(from, from + 4).join('')).join('-')
}

/** What was typed, without case, blanks and hyphens. */
export const normalizeRecoveryCode = (typed: string): string => typed.replace(/[^A-Za-z0-9]/g, '').toUpperCase()

/** The code that a note of it means: letters that no code has were taken for those that look like them. */
export const readNotedCode = (typed: string): string =>
  normalizeRecoveryCode(typed).replaceAll('O', '0').replace(/[IL]/g, '1').replaceAll('U', 'V')

/** Slow on purpose (a tenth of a second or more), which protects short passphrases. */
export const deriveWrapKey = (passphrase: string, salt: Uint8Array, iterations = PBKDF2_ITERATIONS): Buffer =>
  pbkdf2Sync(passphrase, salt, iterations, KEY_BYTES, 'sha256')

export const wrapSyncKey = (wrapKey: Buffer, key: SyncKey): string => encryptString(wrapKey, key.toString('base64'))

export function unwrapSyncKey(wrapKey: Buffer, wrapped: string): SyncKey | null {
  if (!isE2eePayload(wrapped)) return null
  const text = openText(wrapKey, wrapped)
  if (!text || !isBase64Key(text)) return null
  const key = Buffer.from(text, 'base64')
  return key.length === KEY_BYTES ? key : null
}

export const isBase64Key = (text: unknown): text is string =>
  typeof text === 'string' && /^[A-Za-z0-9+/]{43}=?$/.test(text)

/** The bytes of a text that is the one canonical Base64 form of them; null for any other. */
export function strictBase64(text: unknown, length?: number): Buffer | null {
  if (typeof text !== 'string' || text.length % 4 !== 0 || !/^[A-Za-z0-9+/]*={0,2}$/.test(text)) return null
  const bytes = Buffer.from(text, 'base64')
  if (bytes.toString('base64') !== text) return null
  return length === undefined || bytes.length === length ? bytes : null
}

/** The label of one generation of the account's key; the oldest has none. */
export const normalizeE2eeKeyId = (keyId: unknown): string =>
  typeof keyId === 'string' && keyId ? keyId : LEGACY_KEY_ID

/** Commits a key to an account and a key id without telling anything of the key. */
export function computeKeyCheck(key: SyncKey, userId: string, keyId: unknown): string {
  if (key.length !== KEY_BYTES) throw new Error('Invalid sync key')
  return createHmac('sha256', key)
    .update(`${E2EE_KEYCHECK_LABEL}\0${userId}\0${normalizeE2eeKeyId(keyId)}`)
    .digest('base64')
}

/** Compares in constant time. Missing and empty texts equal nothing. */
export function keyCheckEquals(one: unknown, other: unknown): boolean {
  if (typeof one !== 'string' || typeof other !== 'string' || !one || one.length !== other.length) return false
  let difference = 0
  for (let i = 0; i < one.length; i++) difference |= one.charCodeAt(i) ^ other.charCodeAt(i)
  return difference === 0
}

export const isWellFormedKeyCheck = (value: unknown): value is string =>
  typeof value === 'string' && value.length === KEY_CHECK_LENGTH && strictBase64(value, KEY_BYTES) !== null

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

/** Above 0x7F, so that sealed bytes can never be taken for JSON or Base64 text. */
const MARK = 0xe1
const IV_BYTES = 12
const TAG_BYTES = 16

export const SEALING_KEY_BYTES = 32

/** AES-256-GCM: the mark, the initialisation vector, the tag, the text. */
export function sealText(key: Uint8Array, text: string): Buffer {
  const iv = randomBytes(IV_BYTES)
  const cipher = createCipheriv('aes-256-gcm', key, iv)
  const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([Buffer.of(MARK), iv, cipher.getAuthTag(), sealed])
}

/** Throws for bytes that were not sealed with this key. */
export function unsealText(key: Uint8Array, sealed: Uint8Array): string {
  if (sealed.length < 1 + IV_BYTES + TAG_BYTES || sealed[0] !== MARK)
    throw new Error('These bytes were not sealed here')
  const iv = sealed.subarray(1, 1 + IV_BYTES)
  const tag = sealed.subarray(1 + IV_BYTES, 1 + IV_BYTES + TAG_BYTES)
  const decipher = createDecipheriv('aes-256-gcm', key, iv, { authTagLength: TAG_BYTES })
  decipher.setAuthTag(tag)
  const text = decipher.update(sealed.subarray(1 + IV_BYTES + TAG_BYTES))
  return Buffer.concat([text, decipher.final()]).toString('utf8')
}

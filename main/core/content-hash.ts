import { createHash, webcrypto } from 'node:crypto'
import type { CapturedClip } from '../../packages/shared/clip.ts'

/** The identity of a clip's content: equal content of another type is another clip. */
export function computeClipHash(type: string, content: string): string {
  return createHash('sha256').update(`${type}:`).update(content, 'utf8').digest('hex')
}

/** The same identity for content that comes as bytes, such as a picture on the clipboard. */
export function computeClipHashFromBytes(type: string, bytes: Uint8Array): string {
  return createHash('sha256').update(`${type}:`).update(bytes).digest('hex')
}

/** The same, made beside the event loop: hashing a large picture takes a fiftieth of a second. */
export async function hashPicture(bytes: Uint8Array): Promise<string> {
  const digest = await webcrypto.subtle.digest('SHA-256', Buffer.concat([Buffer.from('image:'), bytes]))
  return Buffer.from(digest).toString('hex')
}

/** From here on, hashing a text would be felt. */
const LONG_TEXT = 100_000

/** A copy with its hash, worked out once and for a long text beside the event loop. */
export async function withHash<Clip extends Pick<CapturedClip, 'type' | 'content' | 'rawHash'>>(
  clip: Clip,
): Promise<Clip & { hash: string }> {
  if (clip.rawHash || clip.content.length < LONG_TEXT) return { ...clip, hash: contentHash(clip) }
  const start = `${clip.type}:`
  const bytes = Buffer.allocUnsafe(start.length + Buffer.byteLength(clip.content))
  bytes.write(clip.content, bytes.write(start))
  const digest = await webcrypto.subtle.digest('SHA-256', bytes)
  return { ...clip, hash: Buffer.from(digest).toString('hex') }
}

/** By which the library knows a clip's content: equal hashes are equal contents. */
export const contentHash = (clip: Pick<CapturedClip, 'type' | 'content' | 'rawHash'> & { hash?: string }): string =>
  clip.rawHash || clip.hash || computeClipHash(clip.type, clip.content)

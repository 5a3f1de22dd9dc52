import { createHash } from 'node:crypto'

/** The identity of a clip's content: equal content of another type is another clip. */
export function computeClipHash(type: string, content: string): string {
  return createHash('sha256').update(`${type}:`).update(content, 'utf8').digest('hex')
}

/** The same identity for content that comes as bytes, such as a picture on the clipboard. */
export function computeClipHashFromBytes(type: string, bytes: Uint8Array): string {
  return createHash('sha256').update(`${type}:`).update(bytes).digest('hex')
}

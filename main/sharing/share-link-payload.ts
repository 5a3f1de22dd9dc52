import { createCipheriv, randomBytes } from 'node:crypto'
import { cutText } from '../../packages/shared/cut-text.ts'
import { SHARE_LINK_BASE_URL } from '../core/configuration.ts'

/** The web page that opens links reads the same bytes: nothing here changes without a new version number. */
const MAGIC = 'VSL1'
const VERSION = 1
export const META_MAX_BYTES = 16_384
export const SHARE_LINK_KEY_BYTES = 32

export type ShareLinkKind = 'text' | 'link' | 'image' | 'video' | 'file'

/** What the reader learns beside the content; sealed with it. */
export interface ShareMeta {
  v: 1
  kind: ShareLinkKind
  /** Bytes of the content. */
  size: number
  createdAt: number
  mime?: string
  filename?: string
  title?: string
}

export interface SharePayload {
  meta: Omit<ShareMeta, 'v' | 'size'>
  content: Uint8Array
}

export class ShareLinkCryptoError extends Error {
  override name = 'ShareLinkCryptoError'
}

export const generateShareLinkKey = (): Buffer => randomBytes(SHARE_LINK_KEY_BYTES)

/** A name that no file system and no web page takes for a path. */
export function sanitizeShareFilename(name: unknown, fallback = 'shared-file'): string {
  if (typeof name !== 'string') return fallback
  // oxlint-disable-next-line no-control-regex -- they are what no file name may hold
  const clean = cutText(name.replace(/[\u0000-\u001f\u007f/\\]/g, '_').trim(), 200)
  return clean === '' || clean === '.' || clean === '..' ? fallback : clean
}

export function cleanMeta({ kind, size, createdAt, mime, filename, title }: Omit<ShareMeta, 'v'>): ShareMeta {
  return {
    v: 1,
    kind,
    size,
    createdAt,
    ...(mime && { mime: String(mime).slice(0, 128) }),
    ...(filename && { filename: sanitizeShareFilename(filename) }),
    ...(title && { title: cutText(String(title), 300) }),
  }
}

/** What is sealed: the length of the metadata, the metadata, the content. */
export function frameSharePayload({ meta, content }: SharePayload): Buffer {
  const record = Buffer.from(JSON.stringify(cleanMeta({ ...meta, size: content.byteLength })))
  if (record.length > META_MAX_BYTES) throw new ShareLinkCryptoError('Share metadata is too large')
  const length = Buffer.alloc(4)
  length.writeUInt32BE(record.length)
  return Buffer.concat([length, record, content])
}

/** Seals a clip under a key of its own, which only the link will carry. */
export async function encryptSharePayload(
  payload: SharePayload,
  key: Buffer = generateShareLinkKey(),
): Promise<{ ciphertext: Buffer; key: Buffer }> {
  const iv = randomBytes(12)
  const header = Buffer.concat([Buffer.from(MAGIC), Buffer.from([VERSION]), iv])
  if (key.length !== SHARE_LINK_KEY_BYTES) throw new ShareLinkCryptoError('Share link key must be 256 bits')
  const cipher = createCipheriv('aes-256-gcm', key, iv).setAAD(header)
  const sealed = cipher.update(frameSharePayload(payload))
  return { ciphertext: Buffer.concat([header, sealed, cipher.final(), cipher.getAuthTag()]), key }
}

const VIDEO_NAME = /\.(?:mp4|m4v|mov|webm|ogv)$/i
const IMAGE_NAME = /\.(?:png|jpe?g|gif|webp|avif|bmp|heic)$/i

/** How the web page shows a file. SVG can hold scripts: it is only offered for saving. */
export function shareLinkKindFor({ mime = '', filename = '' }: { mime?: string; filename?: string }): ShareLinkKind {
  const type = mime.toLowerCase()
  if (type.startsWith('video/') || VIDEO_NAME.test(filename)) return 'video'
  if (type.startsWith('image/') && type !== 'image/svg+xml') return 'image'
  return type === '' && IMAGE_NAME.test(filename) ? 'image' : 'file'
}

export const bytesToBase64Url = (bytes: Uint8Array): string => Buffer.from(bytes).toString('base64url')

/** The key stands behind the "#": no server is ever sent it. */
export function buildShareLinkUrl(linkId: string, key: Uint8Array, base = SHARE_LINK_BASE_URL): string {
  if (!base) throw new Error('Share links are not set up in this version of Vellumate.')
  return `${base}?id=${encodeURIComponent(linkId)}#k=${bytesToBase64Url(key)}`
}

import type { CapturedClip, ImageExif, ItemMetadata } from '../../../packages/shared/clip.ts'
import { parseImageExif } from '../../../packages/shared/image-exif.ts'
import type { ClipboardSnapshot } from '../../../platform/clipboard.ts'
import { contentHash } from '../../core/content-hash.ts'
import { dataUrlBytes, stableImageHash } from '../../core/pictures.ts'

const MIB = 1024 * 1024
/** Pictures up to this size are hashed at every poll. */
export const IMAGE_REHASH_EVERY_POLL_BYTES = 2 * MIB
const LARGE_IMAGE_RECHECK_MAX_MS = 1000
const IMAGE_IDLE_AFTER_MS = 3000
const IMAGE_IDLE_RECHECK_MS = 500
const IMAGE_IDLE_BACKOFF_MIN_BYTES = 256 * 1024

const IMAGE_BUFFER_FORMATS: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  darwin: [
    'public.png',
    'public.tiff',
    'public.jpeg',
    'image/png',
    'image/jpeg',
    'image/tiff',
    'com.compuserve.gif',
    'org.webmproject.webp',
    'public.heic',
    'public.avif',
  ],
  win32: ['PNG', 'CF_DIB', 'JPEG', 'GIF', 'WEBP', 'HEIC', 'image/png', 'image/jpeg'],
  linux: ['image/png', 'image/jpeg', 'image/gif', 'image/webp', 'image/avif'],
}

const DARWIN_UTI_FOR_MIME: Readonly<Record<string, string>> = {
  'image/png': 'public.png',
  'image/jpeg': 'public.jpeg',
  'image/jpg': 'public.jpeg',
  'image/tiff': 'public.tiff',
  'image/gif': 'com.compuserve.gif',
  'image/webp': 'org.webmproject.webp',
  'image/heic': 'public.heic',
  'image/avif': 'public.avif',
}

const isImageFormat = (format: string): boolean =>
  /image|png|tiff|jpeg|jpg|gif|webp|heic|avif|dib/i.test(format) && !/html/i.test(format)

/** Whether the owner says that it offers a picture. */
export const offersPicture = (formats: readonly string[]): boolean =>
  formats.some((format) => /image|png|tiff|jpe?g/i.test(format))

/** The picture formats that the owner names, with the names that macOS reads them by. */
export function publishedImageFlavors(formats: readonly string[], platform: NodeJS.Platform): string[] {
  const named = formats.filter(isImageFormat)
  if (platform !== 'darwin') return [...new Set(named)]
  return [...new Set(named.flatMap((format) => [format, DARWIN_UTI_FOR_MIME[format.toLowerCase()] ?? format]))]
}

/** Every picture format worth reading, those of the owner first. */
export const imageBufferCandidates = (formats: readonly string[], platform: NodeJS.Platform): string[] => [
  ...new Set([...formats.filter(isImageFormat), ...(IMAGE_BUFFER_FORMATS[platform] ?? ['image/png'])]),
]

interface ImageFingerprint {
  fingerprint: string
  bytes: number
}

export function hashImageFlavors(snapshot: ClipboardSnapshot, formats: readonly string[]): ImageFingerprint | null {
  const parts: string[] = []
  let bytes = 0
  for (const format of formats) {
    const digest = snapshot.digest(format)
    if (!digest?.length) continue
    parts.push(`${format}:${digest.length}:${digest.sha1}`)
    bytes += digest.length
  }
  return parts.length > 0 ? { fingerprint: parts.join('+'), bytes } : null
}

/** How long a picture's fingerprint holds: hashing tens of megabytes ten times a second would heat the machine. */
export function imageRecheckIntervalMs(bytes: number, unchangedForMs = 0): number {
  const bySize =
    bytes <= IMAGE_REHASH_EVERY_POLL_BYTES
      ? 0
      : Math.min(LARGE_IMAGE_RECHECK_MAX_MS, Math.round((bytes / IMAGE_REHASH_EVERY_POLL_BYTES) * 100))
  const idle = bytes > IMAGE_IDLE_BACKOFF_MIN_BYTES && unchangedForMs >= IMAGE_IDLE_AFTER_MS
  return idle ? Math.max(bySize, IMAGE_IDLE_RECHECK_MS) : bySize
}

export class ImageFingerprintCache {
  #entry: (ImageFingerprint & { state: string; at: number; since: number }) | null = null

  /** `state` names what else is known of the clipboard: with another one, the picture is another one too. */
  get(state: string, now: number, compute: () => ImageFingerprint | null): string | null {
    const last = this.#entry?.state === state ? this.#entry : null
    if (last && now >= last.at && now - last.at < imageRecheckIntervalMs(last.bytes, last.at - last.since))
      return last.fingerprint
    const found = compute()
    const unchanged = found && last?.fingerprint === found.fingerprint && now >= last.since
    this.#entry = found && { ...found, state, at: now, since: unchanged ? last.since : now }
    return found?.fingerprint ?? null
  }

  reset(): void {
    this.#entry = null
  }
}

/** Names one state of the clipboard; `rest` is the part without the picture. */
export interface PollSignature {
  sig: string
  rest: string
}

export const FILE_LIST_FORMATS = [
  'text/uri-list',
  'public.file-url',
  'NSFilenamesPboardType',
  'x-special/gnome-copied-files',
]

/** The digest of the copied files' list; null when the owner names one but doesn't hand it over. */
function fileListDigest(snapshot: ClipboardSnapshot, platform: NodeJS.Platform): string | null {
  if (platform === 'darwin') return snapshot.digest('NSFilenamesPboardType')?.sha1 ?? ''
  if (platform === 'win32') return snapshot.digest('FileNameW')?.sha1 ?? ''
  const digests = ['text/uri-list', 'x-special/gnome-copied-files'].map((format) => snapshot.digest(format)?.sha1)
  return digests.find(Boolean) ?? null
}

function imageBufferFingerprint(snapshot: ClipboardSnapshot, platform: NodeJS.Platform): ImageFingerprint | null {
  const candidates = imageBufferCandidates(snapshot.formats, platform)
  const isTiff = (format: string) => /tiff/i.test(format)
  return (
    hashImageFlavors(snapshot, publishedImageFlavors(snapshot.formats, platform)) ??
    hashImageFlavors(
      snapshot,
      candidates.filter((format) => !isTiff(format)),
    ) ??
    // The largest flavour, so the last resort.
    hashImageFlavors(snapshot, candidates.filter(isTiff))
  )
}

/**
 * Tells one state of the clipboard from another without reading its contents.
 * Null when something that the owner names could not be had, as from a busy program: then only a full read tells.
 */
export function computePollSignature(
  snapshot: ClipboardSnapshot,
  platform: NodeJS.Platform,
  cache: ImageFingerprintCache,
  now = Date.now(),
): PollSignature | null {
  const { formats } = snapshot
  const parts = [formats.join(',')]
  if (formats.some((format) => FILE_LIST_FORMATS.includes(format))) {
    const digest = fileListDigest(snapshot, platform)
    if (digest === null) return null
    parts.push(`f:${digest}`)
  }
  const text = snapshot.digest('text/plain')
  const html = snapshot.digest('text/html')
  if (text) parts.push(`t:${text.sha1}`)
  if (html) parts.push(`h:${html.sha1}`)
  const rest = parts.join('|')
  if (offersPicture(formats)) {
    const fingerprint = cache.get(`${snapshot.serial}|${rest}`, now, () => imageBufferFingerprint(snapshot, platform))
    return fingerprint ? { sig: `${rest}|i:${fingerprint}`, rest } : null
  }
  return parts.length === 1 && formats.some((format) => /^text\/(?:plain|html)$/.test(format))
    ? null
    : { sig: rest, rest }
}

export type IdentifiedClip = Pick<CapturedClip, 'type' | 'content' | 'rawHash'> & {
  metadata?: ItemMetadata
  hash?: string
}

/** By which one state of the clipboard resembles another: the look of a picture, else the content. */
export function clipIdentityHash(clip: IdentifiedClip): string {
  const dupKey = clip.type === 'image' ? clip.metadata?.dupKey : undefined
  return typeof dupKey === 'string' && dupKey ? dupKey : contentHash(clip)
}

export async function imageDupKeyFromDataUrl(dataUrl: unknown): Promise<string | null> {
  const bytes = typeof dataUrl === 'string' ? dataUrlBytes(dataUrl) : null
  return bytes && stableImageHash(bytes)
}

/** What camera or program says in the picture on a loaded clipboard. */
export function readClipboardImageExif(snapshot: ClipboardSnapshot, platform: NodeJS.Platform): ImageExif | null {
  for (const format of imageBufferCandidates(snapshot.formats, platform)) {
    const bytes = snapshot.bytes(format)
    const exif = bytes.length > 0 ? parseImageExif(bytes) : null
    if (exif) return exif
  }
  return null
}

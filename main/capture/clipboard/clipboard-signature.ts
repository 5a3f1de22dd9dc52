import type { CapturedClip, ImageExif, ItemMetadata } from '../../../packages/shared/clip.ts'
import { isNearDuplicateImageHash } from '../../../packages/shared/image-identity.ts'
import { textOf } from '../../../packages/shared/metadata-values.ts'
import { parseImageExif } from '../../../packages/shared/image-exif.ts'
import type { ClipboardSnapshot } from '../../../platform/clipboard.ts'
import { contentHash } from '../../core/content-hash.ts'
import { storedPaths } from '../files/file-clips.ts'
import { stateOfFiles } from '../files/state-of-files.ts'
import { areSamePictures, dataUrlBytes } from '../../core/pictures.ts'
import { stableImageHash } from '../../core/pictures.ts'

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

/** Another program that takes the clipboard over, and re-encodes a picture, does so at once. */
const PICTURE_KEPT_MS = 60_000

type IdentifiedClip = Pick<CapturedClip, 'type' | 'content' | 'rawHash'> & { metadata?: ItemMetadata; hash?: string }

/** Names one state of the clipboard; `rest` is the part without the picture. */
export interface PollSignature {
  sig: string
  rest: string
}

/**
 * What the program knows of the clipboard's past, and by which it tells a new copy from an old one and from its own
 * writes. One for the whole process.
 */
export class SeenClipboard {
  /** Of the last poll; null when the clipboard had none or has to be read again. */
  lastPollSig: string | null = null
  /** The signature without its picture part, of the last clipboard that was handled. */
  lastPollRest = ''
  lastHash = ''
  lastHashSeenAt = 0
  lastHashFromOwnWrite = false
  /** False once the clipboard was emptied, as when the program ends that the clip was copied in. */
  isLastClipThere = false
  /** The same clip's content, whatever it looks like. */
  lastContentHash = ''
  /** Its formatting, if it is a text with some. */
  lastHtml = ''
  /** The state of the clipboard when that clip lay there; null when it is not known. */
  lastClipState: Pick<ClipboardSnapshot, 'serial' | 'formats'> | null = null
  /** The last clip's files as they were when they were copied. */
  #lastFiles: { paths: readonly string[]; state: Promise<string> } | null = null
  /** The last clip's bytes, as far as it was a picture. */
  #lastPicture: { hash: string; content: string; timer: NodeJS.Timeout } | null = null
  readonly imageFingerprintCache = new ImageFingerprintCache()
  /** The last file selection: asking the system for its paths is slow. */
  lastFileBufSig = ''
  lastFileBufPaths: readonly string[] | null = null
  /** The clipboard's serial when it was last dealt with; null when it has to be read again. */
  lastSerial: number | null = null

  rememberLastClip(clip: IdentifiedClip, ownWrite: boolean, state: SeenClipboard['lastClipState'] = null): void {
    this.lastHash = clipIdentityHash(clip)
    this.isLastClipThere = true
    const isSameText = this.lastContentHash === contentHash(clip)
    this.lastHtml = textOf(clip.metadata?.html) || (isSameText ? this.lastHtml : '')
    this.lastContentHash = contentHash(clip)
    this.lastClipState = state && { serial: state.serial, formats: state.formats }
    this.lastHashSeenAt = Date.now()
    this.lastHashFromOwnWrite = ownWrite
    const paths = clip.type === 'file' ? storedPaths(clip) : []
    this.#lastFiles = paths.length > 0 ? { paths, state: stateOfFiles(paths) } : null
    clearTimeout(this.#lastPicture?.timer)
    if (clip.type !== 'image') return void (this.#lastPicture = null)
    const timer = setTimeout(() => this.#lastPicture && (this.#lastPicture.content = ''), PICTURE_KEPT_MS).unref()
    this.#lastPicture = { hash: this.lastContentHash, content: clip.content, timer }
  }

  /** Whether the files of the last clip were edited since: copied once more, they are another copy. */
  async wereFilesEdited(): Promise<boolean> {
    const last = this.#lastFiles
    return last !== null && (await stateOfFiles(last.paths)) !== (await last.state)
  }

  /** Whether the last clip was this very picture, perhaps re-encoded: many others have the same look-alike key. */
  async wasPicture(clip: IdentifiedClip): Promise<boolean> {
    const last = this.#lastPicture
    if (!last || !isNearDuplicateImageHash(clipIdentityHash(clip), this.lastHash)) return false
    if (last.hash === contentHash(clip)) return true
    const [before, now] = [dataUrlBytes(last.content), dataUrlBytes(clip.content)]
    return before !== null && now !== null && areSamePictures(before, now)
  }

  /** What was known before a state was looked at, to be assigned again when reading it fails. */
  recall(): Partial<SeenClipboard> {
    const { lastPollSig, lastPollRest, lastHash, lastHashSeenAt, lastHashFromOwnWrite, lastSerial } = this
    return { lastPollSig, lastPollRest, lastHash, lastHashSeenAt, lastHashFromOwnWrite, lastSerial }
  }

  /** Notes the state of the clipboard that was dealt with: the next poll skips it. */
  rememberPoll(signature: PollSignature | null, serial: number): void {
    this.lastPollSig = signature?.sig ?? null
    this.lastPollRest = signature?.rest ?? ''
    this.lastSerial = serial
  }

  /** Lets the next poll read the clipboard whatever it holds. */
  forgetSignature(): void {
    this.lastPollSig = null
    this.lastPollRest = ''
    this.lastSerial = null
    this.imageFingerprintCache.reset()
  }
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

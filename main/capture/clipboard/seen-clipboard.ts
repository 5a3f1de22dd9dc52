import type { ClipboardSnapshot } from '../../../platform/clipboard.ts'
import { isNearDuplicateImageHash } from '../../../packages/shared/image-identity.ts'
import { textOf } from '../../../packages/shared/metadata-values.ts'
import { contentHash } from '../../core/content-hash.ts'
import { areSamePictures, dataUrlBytes } from '../../core/pictures.ts'
import { storedPaths } from '../files/file-clips.ts'
import { stateOfFiles } from '../files/state-of-files.ts'
import {
  clipIdentityHash,
  ImageFingerprintCache,
  type IdentifiedClip,
  type PollSignature,
} from './clipboard-signature.ts'
import { hashOfRest, rememberLast, rememberRefusal } from './last-clipboard.ts'

/** Another program that takes the clipboard over, and re-encodes a picture, does so at once. */
const PICTURE_KEPT_MS = 60_000

/**
 * How a clip came to lie there: copied by the user; written by the program, or there without having been copied now; or
 * copied and kept out of the library by the user's rules.
 */
type Origin = 'copied' | 'ours' | 'refused'

/** When a clip was seen there: the number of that copy, and how its owner offered it. */
type Sighting = Pick<ClipboardSnapshot, 'serial' | 'formats'>

/**
 * All that was seen on the clipboard or written to it passes here. `new-copy.ts` compares with it. One for the whole
 * process; what the next start has to know lies in `last-clipboard.ts`.
 */
export class SeenClipboard {
  /** The clipboard's serial when it was last dealt with; null when it has to be read again. */
  lastSerial: number | null = null
  /** The signature of that state; null when it had none or has to be read again. */
  lastPollSig: string | null = null
  /** The same without its picture part. */
  lastPollRest = ''

  /** The last clip, whatever lies there now. */
  lastHash = ''
  lastHashSeenAt = 0
  lastHashFromOwnWrite = false
  /** Its content, whatever it looks like. */
  lastContentHash = ''
  /** What is left of it when its program has ended. */
  lastRestHash = ''
  /** Its formatting, if it is a text with some. */
  lastHtml = ''
  /** Null when it was written and not seen since. */
  lastSighting: Sighting | null = null
  /** It was taken back because of where it was copied, which a repeat of it does not tell. */
  wasWithdrawn = false
  /** Its files as they were when they were copied. */
  #lastFiles: { paths: readonly string[]; state: Promise<string> } | null = null
  /** Its bytes, as far as it was a picture. */
  #lastPicture: { hash: string; content: string; timer: NodeJS.Timeout } | null = null

  /** False once the clipboard was emptied, as when the program ends that the clip was copied in. */
  isLastClipThere = false
  /** Nobody has looked since the program started: what lies there may be older. */
  isFirstLook = false
  /** What was copied during a pause, and is not read before it ends. */
  unread: { serial: number | null } | null = null

  readonly imageFingerprintCache = new ImageFingerprintCache()
  /** The last file selection: asking the system for its paths is slow. */
  lastFileBufSig = ''
  lastFileBufPaths: readonly string[] | null = null

  start(): void {
    this.lastHash = ''
    this.lastHashSeenAt = 0
    this.lastHashFromOwnWrite = false
    this.isFirstLook = true
  }

  rememberLastClip(clip: IdentifiedClip, origin: Origin, sighting: Sighting | null = null): void {
    this.lastHash = clipIdentityHash(clip)
    this.lastContentHash = contentHash(clip)
    this.lastRestHash = hashOfRest(clip)
    this.lastHtml = textOf(clip.metadata?.html)
    this.lastHashFromOwnWrite = origin === 'ours'
    this.wasWithdrawn = false
    const paths = clip.type === 'file' ? storedPaths(clip) : []
    this.#lastFiles = paths.length > 0 ? { paths, state: stateOfFiles(paths) } : null
    this.#keepPicture(clip)
    this.rememberRepeat(sighting)
    if (origin === 'refused') rememberRefusal()
    else rememberLast(clip, { isThere: sighting !== null })
  }

  /** The last clip lies there again, or still. */
  rememberRepeat(sighting: Sighting | null): void {
    this.lastSighting = sighting && { serial: sighting.serial, formats: sighting.formats }
    this.lastHashSeenAt = Date.now()
    this.#noteLook(true)
  }

  /** Whether the clipboard was emptied between the last clip and the copy of this number, however short. */
  wasEmptiedBefore(serial: number): boolean {
    return !this.isLastClipThere || (this.lastSighting !== null && serial > this.lastSighting.serial + 1)
  }

  rememberEmpty(): void {
    this.#noteLook(false)
  }

  /** What lies there was copied during a pause. */
  rememberUnread(serial: number | null): void {
    this.#noteLook(false)
    this.unread = { serial }
    this.lastSerial = serial
    this.lastHash = this.lastContentHash = this.lastRestHash = ''
    this.lastHashSeenAt = Date.now()
    this.lastHashFromOwnWrite = false
    rememberRefusal()
  }

  /** A rule has taken a copy back, of which the source was known only after it was stored. */
  rememberWithdrawn(hash: string): void {
    if (hash !== this.lastContentHash) return
    this.wasWithdrawn = true
    rememberRefusal()
  }

  #noteLook(isClip: boolean): void {
    this.isLastClipThere = isClip
    this.isFirstLook = false
    this.unread = null
  }

  #keepPicture({ type, content }: IdentifiedClip): void {
    clearTimeout(this.#lastPicture?.timer)
    if (type !== 'image') return void (this.#lastPicture = null)
    const timer = setTimeout(() => this.#lastPicture && (this.#lastPicture.content = ''), PICTURE_KEPT_MS).unref()
    this.#lastPicture = { hash: this.lastContentHash, content, timer }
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

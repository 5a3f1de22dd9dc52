import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { isNearDuplicateImageHash } from '../../../packages/shared/image-identity.ts'
import { textOf } from '../../../packages/shared/metadata-values.ts'
import { contentHash } from '../../core/content-hash.ts'
import { areSamePictures, dataUrlBytes } from '../../core/pictures.ts'
import { storedPaths } from '../files/file-clips.ts'
import { stateOfFiles } from '../files/state-of-files.ts'
import { hashOfRest, rememberLast, rememberRefusal } from './last-clipboard.ts'

/** Another program that takes the clipboard over, and re-encodes a picture, does so at once. */
const PICTURE_KEPT_MS = 60_000
/** So does a desktop that fills a clipboard which a program left empty as it ended. */
const PUT_BACK_MS = 5000

/**
 * How a clip came to lie there: copied by the user; written by the program, or there without having been copied now; or
 * copied and kept out of the library by the user's rules.
 */
type Origin = 'copied' | 'ours' | 'refused'

type SeenClip = Pick<ClipboardItem, 'type' | 'content'> & Partial<ClipboardItem>

/**
 * All that was seen on the clipboard or written to it passes here. `new-copy.ts` compares with it. One for the whole
 * process; what the next start has to know lies in `last-clipboard.ts`.
 */
export class SeenClipboard {
  /** The clipboard's serial when it was last dealt with; null before the first look. */
  lastSerial: number | null = null

  /** The last clip, whatever lies there now. */
  lastHash = ''
  lastHashSeenAt = 0
  lastHashFromOwnWrite = false
  /** What is left of it when its program has ended. */
  #lastRestHash = ''
  /** Its formatting, if it is a text with some. */
  lastHtml = ''
  /** The clipboard's serial when it was seen last; null when it was written and not seen since. */
  lastClipSerial: number | null = null
  /** It was taken back because of where it was copied, which a repeat of it does not tell. */
  wasWithdrawn = false
  /** Its files as they were when they were copied. */
  #lastFiles: { paths: readonly string[]; state: Promise<string> } | null = null
  /** The picture that it was. */
  #lastPicture: { dupKey: unknown; content: string } | null = null

  /** False once the clipboard was emptied, as when the program ends that the clip was copied in. */
  isLastClipThere = false
  #emptiedAt = 0
  /** Nobody has looked since the program started: what lies there may be older. */
  isFirstLook = false
  /** The serial of what was copied during a pause, and is not read before it ends. */
  unreadSerial: number | null = null

  /** The last file selection: asking the system for its paths is slow. */
  lastFileBufSig = ''
  lastFileBufPaths: readonly string[] | null = null

  start(): void {
    this.#forgetLastClip()
    this.lastSerial = null
    this.isFirstLook = true
  }

  rememberLastClip(clip: SeenClip, origin: Origin, serial: number | null = null): void {
    this.lastHash = contentHash(clip)
    this.#lastRestHash = hashOfRest(clip)
    this.lastHtml = textOf(clip.metadata?.html)
    this.lastHashFromOwnWrite = origin === 'ours'
    this.wasWithdrawn = false
    const paths = clip.type === 'file' ? storedPaths(clip) : []
    this.#lastFiles = paths.length > 0 ? { paths, state: stateOfFiles(paths) } : null
    const picture = clip.type === 'image' ? { dupKey: clip.metadata?.dupKey, content: clip.content } : null
    this.#lastPicture = picture
    if (picture) setTimeout(() => (picture.content = ''), PICTURE_KEPT_MS).unref()
    this.rememberRepeat(serial)
    if (origin === 'refused') rememberRefusal()
    else rememberLast(clip, { isThere: serial !== null })
  }

  /** The last clip lies there again, or still. */
  rememberRepeat(serial: number | null): void {
    this.lastClipSerial = serial
    this.lastHashSeenAt = Date.now()
    this.#noteLook(true)
  }

  rememberEmpty(): void {
    if (this.isLastClipThere) this.#emptiedAt = Date.now()
    this.#noteLook(false)
  }

  /** What lies there was copied during a pause. */
  rememberUnread(serial: number): void {
    this.#noteLook(false)
    this.#forgetLastClip()
    this.unreadSerial = serial
    this.lastHashSeenAt = Date.now()
    rememberRefusal()
  }

  /** A rule has taken a copy back, of which the source was known only after it was stored. */
  rememberWithdrawn(hash: string): void {
    if (hash !== this.lastHash) return
    this.wasWithdrawn = true
    rememberRefusal()
  }

  #forgetLastClip(): void {
    this.lastHash = this.#lastRestHash = ''
    this.lastHashSeenAt = 0
    this.lastHashFromOwnWrite = false
    this.#lastPicture = null
  }

  #noteLook(isClip: boolean): void {
    this.isLastClipThere = isClip
    this.isFirstLook = false
    this.unreadSerial = null
  }

  /** Whether the files of the last clip were edited since: copied once more, they are another copy. */
  async wereFilesEdited(): Promise<boolean> {
    const last = this.#lastFiles
    return last !== null && (await stateOfFiles(last.paths)) !== (await last.state)
  }

  /** Whether the last clip was this one. A picture may be re-encoded; many others have the same look-alike key. */
  async wasClip(clip: SeenClip): Promise<boolean> {
    if (contentHash(clip) === this.lastHash) return true
    const last = this.#lastPicture
    if (clip.type !== 'image' || !isNearDuplicateImageHash(clip.metadata?.dupKey, last?.dupKey)) return false
    const [before, now] = [dataUrlBytes(last!.content), dataUrlBytes(clip.content)]
    return before !== null && now !== null && areSamePictures(before, now)
  }

  /** Whether the clipboard was empty right before the copy of this number, however short. */
  wasJustEmptied(serial: number): boolean {
    if (!this.isLastClipThere) return Date.now() - this.#emptiedAt < PUT_BACK_MS
    return this.lastClipSerial !== null && serial > this.lastClipSerial + 1
  }

  /** Whether this is all or a part of the last clip, such as its text alone. */
  isRestOfLastClip = (clip: SeenClip): boolean => hashOfRest(clip) === this.#lastRestHash
}

import type { CapturedClip, ItemMetadata } from '../../../packages/shared/clip.ts'
import type { Clipboard, ClipboardSnapshot } from '../../../platform/clipboard.ts'
import { systemTools, type Tools } from '../../core/processes.ts'
import { copiedPage } from '../sources/copied-page.ts'
import { ClipboardLock } from './clipboard-lock.ts'
import { formatsToLoad, readClipboard } from './read-clipboard.ts'
import { SeenClipboard } from './seen-clipboard.ts'

/** What the program has just put there. */
export type WrittenClip = Pick<CapturedClip, 'type' | 'content'> & { metadata?: ItemMetadata }

/** A clipboard that changes again and again while it is read holds nothing yet that could be waited for. */
const READ_ATTEMPTS = 3

/**
 * The system's clipboard with all that the program's parts share of it: the lock, and the memory of what was seen.
 * Made once at start and handed to capture and to everything that writes.
 */
export class SharedClipboard {
  readonly seen = new SeenClipboard()
  #lock = new ClipboardLock()

  constructor(
    readonly port: Clipboard,
    readonly tools: Tools = systemTools,
  ) {}

  get busy(): boolean {
    return this.#lock.taken
  }

  /** Something may lie there that capture has yet to deal with. */
  get mayHoldNews(): boolean {
    return this.port.serial !== this.seen.lastSerial || this.seen.unreadSerial !== null
  }

  /** Runs work that no poll and no other write may come between. Such work may be nested. */
  runExclusively<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    return this.#lock.run(work)
  }

  /** What one state of the clipboard holds; undefined when it has changed meanwhile. */
  async readSnapshot(snapshot: ClipboardSnapshot): Promise<CapturedClip | null | undefined> {
    const loaded = await this.port.load(snapshot, formatsToLoad(snapshot.formats, this.tools.platform))
    if (!loaded) return undefined
    const clip = await readClipboard(snapshot, this.seen, this.tools)
    const sourceUrl = copiedPage(snapshot)
    return clip && sourceUrl ? { ...clip, metadata: { ...clip.metadata, sourceUrl } } : clip
  }

  async #readNow(): Promise<{ clip: CapturedClip | null; snapshot?: ClipboardSnapshot }> {
    for (let attempt = 0; attempt < READ_ATTEMPTS; attempt++) {
      const snapshot = await this.port.snapshot()
      const clip = await this.readSnapshot(snapshot)
      if (clip !== undefined) return { clip, snapshot }
    }
    return { clip: null }
  }

  /** The clip that the clipboard holds now, or null. */
  read(): Promise<CapturedClip | null> {
    return this.runExclusively(async () => (await this.#readNow()).clip)
  }

  /**
   * Takes what the clipboard holds now for known, so that capture doesn't store it: the user's copy, or `written`, which
   * was just put there. That stands for what cannot be read, and what another program has copied since stays unknown.
   */
  takeNote(written?: WrittenClip): Promise<void> {
    return this.runExclusively(async () => {
      const { seen } = this
      const { clip, snapshot } = await this.#readNow().catch((error: Error) => {
        console.error('[clipboard] could not be read back:', error.message)
        return { clip: null, snapshot: undefined }
      })
      if (written && snapshot && snapshot.serial > this.port.writtenSerial)
        return seen.rememberLastClip(written, 'ours')
      const known = clip ?? written
      if (known) seen.rememberLastClip(known, written ? 'ours' : 'refused', snapshot?.serial)
      else if (snapshot) seen.rememberEmpty()
      // What was copied right before the write has yet to be looked at.
      const hasMissed = written && seen.lastSerial !== null && snapshot && snapshot.serial > seen.lastSerial + 1
      if (snapshot && !hasMissed) seen.lastSerial = snapshot.serial
    })
  }
}

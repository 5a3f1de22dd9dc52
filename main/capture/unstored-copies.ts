import type { CapturedClip, ClipboardItem, ItemMetadata } from '../../packages/shared/clip.ts'
import { isDiskFull } from '../core/whole-files.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'

const TRY_AGAIN_MS = 10_000
/** What waits lies in memory. */
const MOST_CHARACTERS = 200_000_000

interface UnstoredCopy {
  clip: CapturedClip
  metadata: ItemMetadata
  /** Called once it is stored. */
  onStored(item: ClipboardItem): void
}

/** Copies that were made while the disk was full: they wait here until there is space. */
export class UnstoredCopies {
  readonly #database: ClipboardDatabase
  readonly #onFull: () => void
  #waiting: UnstoredCopy[] = []
  #timer: NodeJS.Timeout | undefined

  /** `onFull` is called with the first copy that has to wait. */
  constructor(database: ClipboardDatabase, onFull: () => void) {
    this.#database = database
    this.#onFull = onFull
  }

  add(copy: UnstoredCopy): void {
    if (this.#waiting.length === 0) this.#onFull()
    const now = Date.now()
    this.#waiting.push({ ...copy, clip: { ...copy.clip, createdAt: now, updatedAt: now } as CapturedClip })
    let characters = 0
    // The newest are worth the most.
    this.#waiting = this.#waiting
      .toReversed()
      .filter(({ clip }) => (characters += clip.content.length) <= MOST_CHARACTERS)
      .toReversed()
    this.#tryLater()
  }

  stop(): void {
    clearTimeout(this.#timer)
    this.#waiting = []
  }

  #tryLater(): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => {
      this.#storeAll().catch((error: Error) => console.error('[clipboard] a copy was lost:', error.message))
    }, TRY_AGAIN_MS).unref()
  }

  /** In the order in which they were copied. */
  async #storeAll(): Promise<void> {
    for (let [next] = this.#waiting; next; [next] = this.#waiting) {
      const copy = await this.#database.prepareCopy(next.clip)
      if (this.#waiting[0] !== next) return copy.discard()
      try {
        const item = copy.store(next.metadata)
        this.#waiting.shift()
        next.onStored(item)
      } catch (error) {
        if (isDiskFull(error)) return this.#tryLater()
        this.#waiting.shift()
        throw error
      }
    }
  }
}

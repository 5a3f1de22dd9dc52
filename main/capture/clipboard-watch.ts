import { AsyncResource } from 'node:async_hooks'
import type { SharedClipboard } from './clipboard/shared-clipboard.ts'

export const POLL_MS = 100
/** Programs put a copy on the clipboard in two or three steps: the last one counts. */
const SETTLE_MS = 10

/** Looks at the clipboard whenever it may hold something new, and again after a failure. */
export class ClipboardWatch<Outcome> {
  readonly #clipboard: SharedClipboard
  readonly #look: (isKeep: boolean) => Promise<Outcome>
  #interval: NodeJS.Timeout | undefined
  #soon: NodeJS.Timeout | undefined
  #stopListening = () => {}
  #isReadingAhead = false
  #lastFailure = ''
  /** Stopped: the library may be closed. */
  isOver = false

  constructor(clipboard: SharedClipboard, look: (isKeep: boolean) => Promise<Outcome>) {
    this.#clipboard = clipboard
    this.#look = look
  }

  get isRunning(): boolean {
    return this.#interval !== undefined
  }

  start(): void {
    this.isOver = false
    this.#interval = setInterval(() => {
      // Ten times a second, so nothing more than this while nothing has changed.
      if (!this.#clipboard.busy && this.#clipboard.mayHoldNews) void this.#lookAtAll()
    }, POLL_MS)
    // A look is never a part of the write that it hears of, and waits for its turn.
    const onChange = AsyncResource.bind(() => {
      clearTimeout(this.#soon)
      this.#soon = setTimeout(() => void this.#lookAtAll(), SETTLE_MS)
    })
    this.#stopListening = this.#clipboard.port.on('changed', onChange)
  }

  stop(): void {
    this.isOver = true
    clearInterval(this.#interval)
    clearTimeout(this.#soon)
    this.#interval = undefined
    this.#stopListening()
  }

  /** Looks once, at the caller's turn of the clipboard. Never rejects. */
  async look({ isKeep = false } = {}): Promise<Outcome | 'failed'> {
    try {
      const outcome = await this.#look(isKeep)
      this.#lastFailure = ''
      return outcome
    } catch (error) {
      const failure = String(error)
      // Ten lines a second would say no more than the first.
      if (failure !== this.#lastFailure && !this.isOver) console.error('[clipboard] poll failed:', error)
      this.#lastFailure = failure
      return 'failed'
    }
  }

  async #lookAtAll(): Promise<void> {
    const { port, seen } = this.#clipboard
    if (this.#isReadingAhead) return
    // While a program takes its time to hand out what was copied, the user can paste something else.
    this.#isReadingAhead = true
    await port.readAhead?.().catch(() => {}) // The look tells what is wrong.
    this.#isReadingAhead = false
    let last: number | null
    do {
      last = seen.lastSerial
      await this.#clipboard.runExclusively(() => this.look())
      // Copies that were replaced before they were looked at come one after another.
    } while (last !== seen.lastSerial && seen.lastSerial !== port.serial)
  }
}

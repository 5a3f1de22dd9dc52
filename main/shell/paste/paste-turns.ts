import { setTimeout as wait } from 'node:timers/promises'
import type { HeldKeyboard, Keyboard } from '../../../platform/keyboard.ts'
import { Limiter } from '../../core/limiter.ts'

/** Who calls the shelf sees that something is wrong when it takes longer. */
const PATIENCE_MS = 1000
const LOOK_AGAIN_MS = 50

/**
 * From choosing a clip until it stands in the program in front, one thing happens after the other: where the system lets
 * the keyboard be held, what the user types meanwhile follows the clip.
 */
export class PasteTurns {
  readonly #turns = new Limiter(1)

  /** `awaitsKeys`: whether a paste waits until the user lets go of its shortcut. */
  constructor(
    readonly keyboard: Pick<Keyboard, 'hold'>,
    readonly awaitsKeys = () => false,
  ) {}

  #hold(): Promise<HeldKeyboard | null> {
    return this.keyboard.hold().catch((error: Error) => {
      console.warn('[keyboard] typed keys cannot be held back:', error.message)
      return null
    })
  }

  /** Nobody misses the shelf while still holding the keys that call it. Opened now, it would take a paste to itself. */
  async #patience(): Promise<void> {
    for (let left = PATIENCE_MS; left > 0; left -= LOOK_AGAIN_MS) {
      await wait(LOOK_AGAIN_MS, undefined, { ref: false })
      if (this.awaitsKeys()) left = PATIENCE_MS
    }
  }

  async run<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    const holding = this.#hold()
    try {
      return await this.#turns.run(async () => {
        await holding
        return work()
      })
    } finally {
      await (await holding)?.release()
    }
  }

  /**
   * Lets the keyboard change hands once all is pasted that was asked for until now, or takes too long. What is typed
   * meanwhile is for who gets it; `arrival` resolves when that is so.
   */
  async handOver<Answer>(change: () => Promise<Answer>, arrival: () => Promise<unknown>): Promise<Answer> {
    const holding = this.#hold()
    try {
      await Promise.race([this.#turns.run(async () => {}), this.#patience()])
      const answer = await change()
      if (await holding) await arrival()
      return answer
    } finally {
      await (await holding)?.release()
    }
  }
}

import { setTimeout as wait } from 'node:timers/promises'
import type { Keyboard } from '../../../platform/keyboard.ts'
import { Limiter } from '../../core/limiter.ts'

/** Who calls the shelf sees that something is wrong when it takes longer. */
const PATIENCE_MS = 1000

/**
 * From choosing a clip until it stands in the program in front, one thing happens after the other: where the system lets
 * the keyboard be held, what the user types meanwhile follows the clip.
 */
export class PasteTurns {
  readonly #turns = new Limiter(1)

  constructor(readonly keyboard: Pick<Keyboard, 'hold'>) {}

  async run<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    const holding = this.keyboard.hold().catch((error: Error) => {
      console.warn('[keyboard] typed keys cannot be held back:', error.message)
      return null
    })
    try {
      return await this.#turns.run(async () => {
        await holding
        return work()
      })
    } finally {
      await (await holding)?.release()
    }
  }

  /** Waits for the pastes that were asked for until now: the shelf would take the keyboard that they are to go to. */
  async done(): Promise<void> {
    await Promise.race([this.#turns.run(async () => {}), wait(PATIENCE_MS, undefined, { ref: false })])
  }
}

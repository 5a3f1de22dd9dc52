import { setTimeout as wait } from 'node:timers/promises'
import { Limiter } from '../../core/limiter.ts'

/** Who calls the shelf sees that something is wrong when it takes longer. */
const PATIENCE_MS = 1000

/** From choosing a clip until it stands in the program in front, one thing happens after the other. */
export class PasteTurns {
  readonly #turns = new Limiter(1)

  run<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    return this.#turns.run(work)
  }

  /** Waits for the pastes that were asked for until now: the shelf would take the keyboard that they are to go to. */
  async done(): Promise<void> {
    await Promise.race([this.run(async () => {}), wait(PATIENCE_MS, undefined, { ref: false })])
  }
}

import { AsyncLocalStorage } from 'node:async_hooks'

/**
 * Lets one piece of work at a time use the clipboard, in the order of asking. Work inside a section may call what takes
 * the lock by itself: it runs as a part of the section.
 */
export class ClipboardLock {
  #sections = 0
  #last: Promise<unknown> = Promise.resolve()
  #inside = new AsyncLocalStorage<{ open: boolean }>()

  /** A section runs or waits. */
  get taken(): boolean {
    return this.#sections > 0
  }

  run<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    // Tasks that outlive the section they were started in are on their own again.
    if (this.#inside.getStore()?.open) return work()
    this.#sections++
    const section = { open: true }
    const answer = this.#last.then(() => this.#inside.run(section, work))
    this.#last = answer
      .catch(() => {}) // Its caller hears of the failure; the next section starts anyway.
      .finally(() => {
        section.open = false
        this.#sections--
      })
    return answer
  }
}

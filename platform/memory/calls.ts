/** Writes down every call on the desktop in memory, and lets a test refuse or hold some. */
export class Calls {
  readonly made: { name: string; args: unknown[] }[] = []
  #refused = new Map<string, Error>()
  #held = new Map<string, Promise<void>>()

  /** The arguments of each call made under a name, such as "dialogs.openExternal". */
  of(name: string): unknown[][] {
    return this.made.filter((call) => call.name === name).map(({ args }) => args)
  }

  /** Makes calls of this name fail until `allow`. */
  refuse(name: string, error = new Error(`${name} was refused`)): void {
    this.#refused.set(name, error)
  }

  allow(name: string): void {
    this.#refused.delete(name)
  }

  /** Lets calls of this name wait until the returned function is called. */
  hold(name: string): () => void {
    let release = () => {}
    this.#held.set(
      name,
      new Promise((resolve) => {
        release = () => {
          this.#held.delete(name)
          resolve()
        }
      }),
    )
    return () => release()
  }

  /** Carries a call out: at once, unless it is held. */
  run<Answer>(name: string, args: unknown[], work: () => Answer | Promise<Answer>): Promise<Answer> {
    this.made.push({ name, args })
    const answer = this.#carryOut(name, work)
    // Calls may be left unawaited.
    answer.catch(() => {})
    return answer
  }

  async #carryOut<Answer>(name: string, work: () => Answer | Promise<Answer>): Promise<Answer> {
    const held = this.#held.get(name)
    if (held) await held
    const refusal = this.#refused.get(name)
    if (refusal) throw refusal
    return work()
  }
}

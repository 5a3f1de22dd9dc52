import { sealText, unsealText } from '../sealing.ts'
import type { Secrets, SecretsState } from '../secrets.ts'
import type { HelperProcess } from './helper-process.ts'

export class LinuxSecrets implements Secrets {
  #key: Uint8Array | undefined
  /** One attempt follows the other: two at once could each make a key. */
  #last: Promise<unknown> = Promise.resolve()
  #asking: Promise<SecretsState> | undefined

  constructor(readonly helper: HelperProcess) {}

  get available(): boolean {
    return this.#key !== undefined
  }

  open({ ask } = { ask: false }): Promise<SecretsState> {
    if (ask && this.#asking) return this.#asking
    const attempt = this.#last.then(() => (this.#key ? 'open' : this.#readKey(ask)))
    this.#last = attempt
    if (ask) this.#asking = attempt.finally(() => (this.#asking = undefined))
    return attempt
  }

  async #readKey(ask: boolean): Promise<SecretsState> {
    try {
      const found = await this.helper.ask('secrets.key', ask)
      if (typeof found === 'string') return found
      this.#key = found
      return 'open'
    } catch {
      return 'missing' // The helper was lost.
    }
  }

  seal(text: string): Uint8Array {
    return sealText(this.#use(), text)
  }

  unseal(sealed: Uint8Array): string {
    return unsealText(this.#use(), sealed)
  }

  #use(): Uint8Array {
    if (!this.#key) throw new Error('The system’s secret storage is unavailable')
    return this.#key
  }
}

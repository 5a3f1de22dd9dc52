import { sealText, unsealText } from '../sealing.ts'
import type { Secrets } from '../secrets.ts'
import type { HelperProcess } from './helper-process.ts'

/** A use that found the storage unavailable tries it again, but not more often than this. */
const RETRY_MS = 30_000

export class LinuxSecrets implements Secrets {
  #key: Uint8Array | undefined
  #opening: Promise<void> | undefined
  #triedAt = 0

  constructor(readonly helper: HelperProcess) {}

  get available(): boolean {
    return this.#key !== undefined
  }

  open(): Promise<void> {
    return (this.#opening ??= this.#readKey().finally(() => (this.#opening = undefined)))
  }

  async refresh(): Promise<void> {
    if (!this.available) await this.open()
  }

  async #readKey(): Promise<void> {
    this.#triedAt = Date.now()
    try {
      this.#key = (await this.helper.ask('secrets.key')) ?? undefined
    } catch {
      // A helper that is lost or a service that fails: unavailable for now.
    }
  }

  seal(text: string): Uint8Array {
    return sealText(this.#use(), text)
  }

  unseal(sealed: Uint8Array): string {
    return unsealText(this.#use(), sealed)
  }

  #use(): Uint8Array {
    if (this.#key) return this.#key
    if (Date.now() - this.#triedAt > RETRY_MS) void this.open()
    throw new Error('The system’s secret storage is unavailable')
  }
}

/** A budget of automatic recoveries: so many within a sliding window, then no more until some have left it. */
export class RecoveryGate {
  #attempts: number[] = []

  constructor(
    readonly maxAttempts: number,
    readonly windowMs: number,
  ) {}

  tryAcquire(now = Date.now()): boolean {
    this.#attempts = this.#attempts.filter((at) => now - at < this.windowMs)
    if (this.#attempts.length >= this.maxAttempts) return false
    this.#attempts.push(now)
    return true
  }

  reset(): void {
    this.#attempts = []
  }
}

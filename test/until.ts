import { vi } from 'vitest'

/** Waits for what several devices and their cloud do; other work of the machine can make a step slow. */
export const until = <Answer>(check: () => Answer) => vi.waitFor(check, { timeout: 15_000, interval: 10 })

import { vi } from 'vitest'

/** For what hangs, never for what is slow: the machine may have much else to do. */
const LIMIT_MS = 60_000

/**
 * Waits until a check passes: the one way in which tests wait. Only a check that also acts, such as pressing a key until
 * it had its effect, names a shorter limit or a longer pause.
 */
export const until = <Answer>(check: () => Answer | Promise<Answer>, timeout = LIMIT_MS, interval = 10) =>
  vi.waitFor(check, { timeout, interval })

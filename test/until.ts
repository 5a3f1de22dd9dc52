import { vi } from 'vitest'

/** For what hangs, never for what is slow: the machine may have much else to do. */
const LIMIT_MS = 60_000

/**
 * Waits until a check passes: the one way in which tests wait. Only a check that also acts names a shorter limit or a
 * longer pause.
 */
export const until = <Answer>(check: () => Answer | Promise<Answer>, timeout = LIMIT_MS, interval = 10) =>
  vi.waitFor(check, { timeout, interval })

/**
 * Acts until it has had its effect, more patiently each time: a page may not have come so far as to hear the first time,
 * and on a busy machine acting too soon again would be one time too many.
 */
export async function actUntil(act: () => Promise<unknown>, check: () => unknown, patience = 1000): Promise<void> {
  await act()
  await until(check, patience).catch(() => actUntil(act, check, 2 * patience))
}

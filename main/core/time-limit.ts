export class TimeLimitError extends Error {}

/** Gives up on work that the system may never finish, such as reading from a drive that has gone away. */
export async function withinLimit<Answer>(work: Promise<Answer>, ms: number): Promise<Answer> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<never>((_, reject) => {
    // An answer that came while this process itself was busy is heard only after the timers: it counts.
    timer = setTimeout(() => setImmediate(() => reject(new TimeLimitError(`no answer within ${ms} ms`))), ms)
  })
  try {
    return await Promise.race([work, late])
  } finally {
    clearTimeout(timer)
  }
}

/** A slow picture must not keep the next copy from being noticed. */
const PICTURE_WAIT_MS = 1000

/** What a copy is stored with when it is there in time; null when it has to be added later. */
export const ifQuick = <Answer>(work: Promise<Answer>): Promise<Answer | null> =>
  withinLimit(work, PICTURE_WAIT_MS).catch(() => null)

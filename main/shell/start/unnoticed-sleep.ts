const LOOK_MS = 5000
/** Longer than the busiest computer holds a timer up. */
const ASLEEP_MS = 15_000

/** Not every system tells that the computer slept, or that this program was stopped: the clock does. */
export function watchUnnoticedSleep(woke: () => void): () => void {
  let lookedAt = Date.now()
  const timer = setInterval(() => {
    const before = lookedAt
    lookedAt = Date.now()
    if (lookedAt - before > LOOK_MS + ASLEEP_MS) woke()
  }, LOOK_MS)
  return () => clearInterval(timer)
}

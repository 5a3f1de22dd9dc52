import { setImmediate as nextTurn } from 'node:timers/promises'

/** A copy or a keystroke never waits much longer than this for background work. */
const SLICE_MS = 6

interface Slicing {
  /** Awaited before each slice; false ends the work. */
  pause(): Promise<boolean>
  /** Runs one slice, and what belongs to it. */
  run<Step>(slice: () => Step): Step
}

const PLAIN: Slicing = { pause: () => nextTurn(true), run: (slice) => slice() }

/**
 * Runs long work that can pause at every `yield`, a few milliseconds at a time: copies and keystrokes go first. Returns
 * what the work returns, or undefined when a pause ended it.
 */
export function runInSlices<Result>(work: Generator<void, Result>): Promise<Result>
export function runInSlices<Result>(work: Generator<void, Result>, slicing: Slicing): Promise<Result | undefined>
export async function runInSlices<Result>(work: Generator<void, Result>, slicing = PLAIN): Promise<Result | undefined> {
  // Storing what was written can take longer than writing it: the time left for the work follows from the last slice.
  for (let workMs = SLICE_MS / 4; await slicing.pause();) {
    const start = performance.now()
    const step = slicing.run(() => {
      let next = work.next()
      while (!next.done && performance.now() - start < workMs) next = work.next()
      return next
    })
    if (step.done) return step.value
    const pace = SLICE_MS / (performance.now() - start)
    workMs = Math.min(SLICE_MS, workMs * Math.min(2, Math.max(0.2, pace)))
  }
  return undefined
}

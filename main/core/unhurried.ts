import { setImmediate as nextTurn } from 'node:timers/promises'

const SLICE_MS = 5

/** Runs a long calculation that pauses at every `yield`, a few milliseconds at a time: copies and keystrokes go first. */
export async function unhurried<Result>(work: Generator<void, Result>): Promise<Result> {
  for (;;) {
    const end = performance.now() + SLICE_MS
    let step = work.next()
    while (!step.done && performance.now() < end) step = work.next()
    if (step.done) return step.value
    await nextTurn()
  }
}

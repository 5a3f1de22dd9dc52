import { setImmediate as nextTurn } from 'node:timers/promises'
import { STORED_COLUMNS, type StoredClip } from './clip-table.ts'
import type { Store } from './store.ts'
import { waitForLog } from './write-log.ts'

/** A copy or a keystroke never waits much longer than this for background work. */
const SLICE_MS = 6

/**
 * Runs a pass over the library a few milliseconds at a time. The pass yields after every row; what it wrote within a
 * slice is stored together, and of several passes one has a slice at a time. Answers what the pass returns, or undefined when the library was closed meanwhile.
 */
export async function inSlices<Result>(store: Store, pass: Generator<void, Result>): Promise<Result | undefined> {
  // Storing what was written can take longer than writing it: the time left for the work follows from the last slice.
  for (let workMs = SLICE_MS / 4; ;) {
    await waitForLog(store)
    await (store.nextSlice = store.nextSlice.then(() => nextTurn()))
    if (!store.db.open) return undefined
    const start = performance.now()
    const step = store.transaction(() => {
      let next = pass.next()
      while (!next.done && performance.now() - start < workMs) next = pass.next()
      return next
    })
    if (step.done) return step.value
    const pace = SLICE_MS / (performance.now() - start)
    workMs = Math.min(SLICE_MS, workMs * Math.min(2, Math.max(0.2, pace)))
  }
}

/** Starts a pass that nobody waits for; a failure ends it until the next start. */
export function startPass(store: Store, name: string, pass: Generator<void, void>): void {
  inSlices(store, pass).catch((error: Error) => console.warn(`${name} paused: ${error.message}`))
}

const PAGE = 200

/**
 * The clips that meet a condition, newest inserted first. Each is read when its turn comes, since anything may have
 * changed it between two slices. Undefined stands for a clip passed over: a pass can pause there too.
 */
export function* eachClip(store: Store, condition: string): Generator<StoredClip | undefined> {
  for (let before = Number.MAX_SAFE_INTEGER; ;) {
    const page = store.all<{ rowid: number }>(
      `SELECT rowid FROM clipboard_items NOT INDEXED WHERE rowid < ? ORDER BY rowid DESC LIMIT ${PAGE}`,
      before,
    )
    if (page.length === 0) return
    before = page.at(-1)!.rowid
    for (const { rowid } of page)
      yield store.get<StoredClip>(
        `SELECT ${STORED_COLUMNS} FROM clipboard_items WHERE rowid = ? AND ${condition}`,
        rowid,
      )
  }
}

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ClipColumns } from './clip-table.ts'
import type { Store } from './store.ts'

/** A copy or a keystroke never waits longer than this for background work. */
const SLICE_MS = 5

/**
 * Runs a pass over the library a few milliseconds at a time. The pass yields after every row; what it wrote within a
 * slice is stored together. Answers what the pass returns, or undefined when the library was closed meanwhile.
 */
export async function inSlices<Result>(store: Store, pass: Generator<void, Result>): Promise<Result | undefined> {
  for (;;) {
    await nextTurn()
    if (!store.db.open) return undefined
    const step = store.transaction(() => {
      const end = performance.now() + SLICE_MS
      let next = pass.next()
      while (!next.done && performance.now() < end) next = pass.next()
      return next
    })
    if (step.done) return step.value
  }
}

/** Starts a pass that nobody waits for; a failure ends it until the next start. */
export function startPass(store: Store, name: string, pass: Generator<void, void>): void {
  inSlices(store, pass).catch((error: Error) => console.warn(`${name} paused: ${error.message}`))
}

const PAGE = 200

/**
 * The clips that meet a condition, newest inserted first. Each is read when its turn comes: between two slices
 * anything may have changed it.
 */
export function* eachClip(store: Store, condition: string): Generator<ClipColumns> {
  for (let before = Number.MAX_SAFE_INTEGER; ;) {
    const page = store.all<{ rowid: number }>(
      `SELECT rowid FROM clipboard_items NOT INDEXED WHERE rowid < ? AND ${condition} ORDER BY rowid DESC LIMIT ${PAGE}`,
      before,
    )
    if (page.length === 0) return
    before = page.at(-1)!.rowid
    for (const { rowid } of page) {
      const row = store.get<ClipColumns>(`SELECT * FROM clipboard_items WHERE rowid = ? AND ${condition}`, rowid)
      if (row) yield row
    }
  }
}

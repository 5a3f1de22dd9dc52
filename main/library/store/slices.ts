import { setImmediate as nextTurn } from 'node:timers/promises'
import { runInSlices } from '../../core/run-in-slices.ts'
import { STORED_COLUMNS, type StoredClip } from './clip-table.ts'
import { memoryOf, type Store } from './store.ts'
import { waitForLog } from './write-log.ts'

/** Comes when background work may hold the event loop again: of several passes, one has a slice at a time. */
const turns = memoryOf(() => ({ next: Promise.resolve() }))

/**
 * Runs a pass over the library a few milliseconds at a time. The pass yields after every row; what it wrote within a
 * slice is stored together. Returns what the pass returns, or undefined when the library was closed meanwhile.
 */
export function inSlices<Result>(store: Store, pass: Generator<void, Result>): Promise<Result | undefined> {
  const turn = turns(store)
  return runInSlices(pass, {
    async pause() {
      await waitForLog(store)
      await (turn.next = turn.next.then(() => nextTurn()))
      return store.db.open
    },
    run: (slice) => store.transaction(slice),
  })
}

/** Starts a pass that nobody waits for; a failure ends it until the next start. */
export function startPass(store: Store, name: string, pass: Generator<void, void>): void {
  inSlices(store, pass).catch((error: Error) => console.warn(`${name} paused: ${error.message}`))
}

const PAGE = 200

/**
 * The clips that meet a condition, newest inserted first. Each is read when its turn comes, since anything may have
 * changed it between two slices. Undefined stands for a skipped clip: a pass can pause there too.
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

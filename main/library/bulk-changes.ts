import { eraseClips, type ErasedClip } from './erase-clips.ts'
import { scheduleIndexUpkeep } from './full-text-index.ts'
import { inSlices } from './slices.ts'
import type { SqlValue, Store } from './store.ts'

/**
 * Clearing the history, restoring the bin and emptying it can each touch every clip: seconds of work. It is done a few
 * clips at a time while the program goes on. All of it is written down first, so that the next start finishes what a
 * quit has cut short.
 */
export const UNFINISHED_CHANGES = `
  CREATE TABLE IF NOT EXISTS unfinished_changes (
    place INTEGER PRIMARY KEY, change TEXT NOT NULL, at INTEGER NOT NULL, until INTEGER NOT NULL, ids TEXT NOT NULL
  );
`

interface Step {
  /** Steps are done from the last place to the first, which is written last: without it, the list is not whole. */
  place: number
  change: string
  at: number
  /** What is used or deleted after this time is none of the change's business. */
  until: number
  /** The clips, as a JSON array. */
  ids: string
}

/**
 * What the user keeps on purpose: no clear, no delete from elsewhere and no retention takes it. The signs keep the engine
 * from looking clips up by it, which would be nearly all.
 */
export const UNPROTECTED = '+is_pinned = 0 AND +is_favorite = 0'
export const LISTED = 'id IN (SELECT value FROM json_each(?))'

export const changedIds = (store: Store, sql: string, ...values: SqlValue[]) =>
  store.all<{ id: string }>(`${sql} RETURNING id`, ...values).map(({ id }) => id)

export const clipsWhere = (store: Store, where: string, ...values: SqlValue[]) =>
  store.all<ErasedClip>(`SELECT id, hash FROM clipboard_items WHERE ${where}`, ...values)

/** One step of each change; answers the clips that it changed. */
const CHANGES = new Map(Object.entries({ clear, restore, empty, wipe }))

function clear(store: Store, { at, until, ids }: Step): string[] {
  return changedIds(
    store,
    `UPDATE clipboard_items SET deleted_at = ?
     WHERE ${LISTED} AND deleted_at IS NULL AND ${UNPROTECTED} AND +updated_at <= ?`,
    at,
    ids,
    until,
  )
}

/** Until the end, a shelf that is open shows the clips that are being cleared: those pinned or pasted there come back. */
function returnUsed(store: Store, { at, until }: Step): string[] {
  return changedIds(
    store,
    `UPDATE clipboard_items INDEXED BY idx_items_updated SET deleted_at = NULL
     WHERE updated_at > ? AND deleted_at = ?`,
    until,
    at,
  )
}

/** Every content comes back once; older copies of it stay in the bin. */
function restore(store: Store, { until, ids }: Step): string[] {
  return changedIds(
    store,
    `UPDATE clipboard_items SET deleted_at = NULL
     WHERE ${LISTED} AND deleted_at <= ? AND NOT EXISTS (
       SELECT 1 FROM clipboard_items AS other WHERE other.hash = clipboard_items.hash AND (
         other.deleted_at IS NULL
         OR (other.updated_at, other.rowid) > (clipboard_items.updated_at, clipboard_items.rowid)))`,
    ids,
    until,
  )
}

function empty(store: Store, { place, until, ids }: Step): string[] {
  // The user wants these gone for good: the index must not go on naming their words.
  if (place === 0) scheduleIndexUpkeep(store, true)
  return eraseClips(store, clipsWhere(store, `${LISTED} AND deleted_at <= ?`, ids, until))
}

function wipe(store: Store, { until, ids }: Step): string[] {
  return eraseClips(store, clipsWhere(store, `${LISTED} AND ${UNPROTECTED} AND +updated_at <= ?`, ids, until))
}

/** So many clips are changed in one go: a millisecond or two. */
export const CLIPS_A_STEP = 20

function* writeDown(store: Store, change: Omit<Step, 'place' | 'ids'>, ids: readonly string[]): Generator<void, void> {
  for (let from = 0, place = Math.ceil(ids.length / CLIPS_A_STEP); place-- > 0; from += CLIPS_A_STEP) {
    store.run(
      'INSERT INTO unfinished_changes (place, change, at, until, ids) VALUES (?, ?, ?, ?, ?)',
      place,
      change.change,
      change.at,
      change.until,
      JSON.stringify(ids.slice(from, from + CLIPS_A_STEP)),
    )
    yield
  }
}

function* carryOut(store: Store): Generator<void, string[]> {
  const changed = new Set<string>()
  if (!store.get('SELECT 1 FROM unfinished_changes WHERE place = 0')) store.run('DELETE FROM unfinished_changes')
  for (;;) {
    const step = store.get<Step>('SELECT * FROM unfinished_changes ORDER BY place DESC LIMIT 1')
    if (!step) return [...changed]
    for (const id of CHANGES.get(step.change)?.(store, step) ?? []) changed.add(id)
    if (step.change === 'clear' && step.place === 0) for (const id of returnUsed(store, step)) changed.delete(id)
    store.run('DELETE FROM unfinished_changes WHERE place = ?', step.place)
    yield
  }
}

/** Runs one pass that changes many clips after another; undefined when the library was closed meanwhile. */
export function inTurn<Result>(store: Store, pass: Generator<void, Result>): Promise<Result | undefined> {
  const result = store.lastBulkChange.then(() => inSlices(store, pass))
  store.lastBulkChange = result.catch(() => {})
  return result
}

/** Does what an earlier run of the program could not finish; answers how many clips changed. */
export const finishChanges = async (store: Store): Promise<number> =>
  (await inTurn(store, carryOut(store)))?.length ?? 0

export async function changeInBulk(
  store: Store,
  change: Omit<Step, 'place' | 'ids'>,
  clips: readonly string[] | Generator<void, readonly string[]>,
): Promise<string[]> {
  function* pass() {
    yield* carryOut(store) // The rest of a change that failed.
    yield* writeDown(store, change, 'next' in clips ? yield* clips : clips)
    return yield* carryOut(store)
  }
  return (await inTurn(store, pass())) ?? []
}

import { IMAGE_DHASH_PREFIX } from '../../../packages/shared/image-identity.ts'
import { Limiter } from '../../core/limiter.ts'
import { eraseClips, type ErasedClip } from './erase-clips.ts'
import {
  completeFullTextIndex,
  mergeParts,
  PARTS_AT_ONCE,
  replaceFullTextIndex,
  scheduleIndexUpkeep,
} from '../store/full-text-index.ts'
import { inSlices } from '../store/slices.ts'
import { memoryOf, type SqlValue, type Store } from '../store/store.ts'

/**
 * Clearing the history, restoring the bin, emptying it and retention can each touch every clip: seconds of work. It is
 * done a few clips at a time while the program goes on. All of it is written down first, so that the next start finishes
 * what a quit has cut short (table `unfinished_changes`): one row a step.
 */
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

/** The identity of a clip that changed. */
type ClipKey = ErasedClip

/**
 * What the user keeps on purpose: no clear, no delete from elsewhere and no retention takes it. The signs keep the engine
 * from looking clips up by it, which would be nearly all.
 */
export const UNPROTECTED = '+is_pinned = 0 AND +is_favorite = 0'
/** Pictures of older versions can share a hash, a look-alike key, until they get their own. */
export const isExact = (column: string) => `${column} NOT GLOB '${IMAGE_DHASH_PREFIX}*'`
const LISTED = 'id IN (SELECT value FROM json_each(?))'

export const changedClips = (store: Store, sql: string, ...values: SqlValue[]) =>
  store.all<ClipKey>(`${sql} RETURNING id, hash`, ...values)

export const clipsWhere = (store: Store, where: string, ...values: SqlValue[]) =>
  store.all<ClipKey>(`SELECT id, hash FROM clipboard_items WHERE ${where}`, ...values)

function clear(store: Store, { at, until, ids }: Step): ClipKey[] {
  store.run(`DELETE FROM known_deletions WHERE name IN (SELECT hash FROM clipboard_items WHERE ${LISTED})`, ids)
  return changedClips(
    store,
    `UPDATE clipboard_items SET deleted_at = ?
     WHERE ${LISTED} AND deleted_at IS NULL AND ${UNPROTECTED} AND +updated_at <= ?`,
    at,
    ids,
    until,
  )
}

/** Until the end, a shelf that is open shows the clips that are being cleared: those pinned or pasted there come back. */
function returnUsed(store: Store, { at, until }: Step): ClipKey[] {
  return changedClips(
    store,
    `UPDATE clipboard_items INDEXED BY idx_items_updated SET deleted_at = NULL
     WHERE updated_at > ? AND deleted_at = ?`,
    until,
    at,
  )
}

/** Every content comes back once; older copies of it stay in the bin. */
function restore(store: Store, { until, ids }: Step): ClipKey[] {
  return changedClips(
    store,
    `UPDATE clipboard_items SET deleted_at = NULL
     WHERE ${LISTED} AND deleted_at <= ? AND NOT EXISTS (
       SELECT 1 FROM clipboard_items AS other WHERE other.hash = clipboard_items.hash AND ${isExact('other.hash')} AND (
         other.deleted_at IS NULL
         OR (other.updated_at, other.rowid) > (clipboard_items.updated_at, clipboard_items.rowid)))`,
    ids,
    until,
  )
}

const erase =
  (condition: string) =>
  (store: Store, { ids, until }: Step): ClipKey[] => {
    const clips = clipsWhere(store, `${LISTED} AND ${condition}`, ids, until)
    eraseClips(store, clips)
    return clips
  }

/** Changes that erase clips for good. */
const ERASING = {
  empty: erase('+deleted_at <= ?'),
  expire: erase('+deleted_at <= ?'),
  age: erase(`deleted_at IS NULL AND ${UNPROTECTED} AND +updated_at <= ?`),
}

/** Each does one step and returns the clips that it changed. */
const CHANGES = new Map(Object.entries({ clear, restore, ...ERASING }))
export type BulkChange = 'clear' | 'restore' | keyof typeof ERASING

/** So many clips are changed in one go: some milliseconds for the slowest change. */
const CLIPS_A_STEP = 40
/** Below that, taking the clips out of the full-text index one by one takes no time worth saving. */
const MANY_STEPS = 50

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

function* doSteps(store: Store): Generator<void, ClipKey[]> {
  const changed = new Map<string, ClipKey>()
  for (;;) {
    const step = store.get<Step>('SELECT * FROM unfinished_changes ORDER BY place DESC LIMIT 1')
    if (!step) return [...changed.values()]
    for (const clip of CHANGES.get(step.change)?.(store, step) ?? []) changed.set(clip.id, clip)
    if (step.place === 0 && step.change === 'clear') for (const { id } of returnUsed(store, step)) changed.delete(id)
    // The user wants these gone for good: the index must not go on naming their words.
    if (step.place === 0 && step.change === 'empty') scheduleIndexUpkeep(store, true)
    store.run('DELETE FROM unfinished_changes WHERE place = ?', step.place)
    yield
    if (step.change in ERASING && step.place % PARTS_AT_ONCE === 0) yield* mergeParts(store)
  }
}

/** How many clips stay when most are about to be erased; null otherwise. */
function countOfRest(store: Store): number | null {
  const first = store.get<Step>('SELECT * FROM unfinished_changes ORDER BY place DESC LIMIT 1')
  if (!first || !(first.change in ERASING) || first.place < MANY_STEPS) return null
  const { count } = store.get<{ count: number }>('SELECT sum(count) AS count FROM clip_counts')!
  const rest = Math.max(0, count - (first.place + 1) * CLIPS_A_STEP)
  return rest < count / 2 ? rest : null
}

function* carryOut(store: Store): Generator<void, ClipKey[]> {
  if (!store.get('SELECT 1 FROM unfinished_changes WHERE place = 0')) store.run('DELETE FROM unfinished_changes')
  const rest = countOfRest(store)
  if (rest !== null) yield* replaceFullTextIndex(store, rest)
  const changed = yield* doSteps(store)
  yield* completeFullTextIndex(store)
  return changed
}

/** Does what an earlier run of the program could not finish; returns how many clips changed. */
export const finishChanges = async (store: Store): Promise<number> =>
  (await inTurn(store, carryOut(store)))?.length ?? 0

/** Runs one change of many clips after another; undefined when the library was closed meanwhile. */
function inTurn<Result>(store: Store, pass: Generator<void, Result>): Promise<Result | undefined> {
  return queueOf(store).run(() => inSlices(store, pass))
}

const queueOf = memoryOf(() => new Limiter(1))

/** Changes the clips that a pass lists; returns those that did change. */
export async function changeInBulk(
  store: Store,
  change: BulkChange,
  { at = 0, until }: { at?: number; until: number },
  list: Generator<void, readonly string[]> | readonly string[],
): Promise<ClipKey[]> {
  function* pass() {
    yield* carryOut(store) // The rest of a change that failed.
    const ids = 'next' in list ? yield* list : list
    if (ids.length === 0) return []
    yield* writeDown(store, { change, at, until }, ids)
    return yield* carryOut(store)
  }
  return (await inTurn(store, pass())) ?? []
}

import type { Store } from './store.ts'

/** A pass that brings older clips up to date; one that finished never runs again. */
type Repair = 'sensitive-texts' | 'provenance' | 'search-names' | 'thumbnails'

export const isRepaired = (store: Store, repair: Repair): boolean =>
  !!store.get('SELECT 1 FROM library_repairs WHERE name = ?', repair)

/** Runs a pass unless it has run to its end before; returns undefined then. */
export function* repairOnce<Result>(
  store: Store,
  repair: Repair,
  pass: () => Generator<void, Result>,
): Generator<void, Result | undefined> {
  if (isRepaired(store, repair)) return undefined
  const result = yield* pass()
  store.run('INSERT OR REPLACE INTO library_repairs (name, done_at) VALUES (?, ?)', repair, Date.now())
  return result
}

/** Something came in that the pass has not seen: the next start runs it once more. */
export const reopenRepair = (store: Store, repair: Repair): void =>
  void store.run('DELETE FROM library_repairs WHERE name = ?', repair)

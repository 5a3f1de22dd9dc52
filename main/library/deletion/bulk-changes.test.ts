import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ClipboardDatabase } from '../clipboard-database.ts'
import { libraryFolder, textClip } from '../../../test/library-fixture.ts'

let folder: ReturnType<typeof libraryFolder>
let library: ClipboardDatabase
beforeEach(() => {
  folder = libraryFolder()
  library = folder.open()
})
afterEach(() => folder.remove())

const T = Date.UTC(2026, 0, 10)

/** Clips with a word in common, the first one the oldest. */
function add(word: string, count: number, isTrashed = false): string[] {
  const ids = Array.from({ length: count }, (_, place) => `${word}${place}`)
  library['store'].transaction(() => {
    for (const [place, id] of ids.entries())
      library.upsertItem(textClip(`${word} ${id}`, { id, createdAt: T + place, updatedAt: T + place }))
  })
  if (isTrashed) library.softDeleteItems(ids)
  return ids
}
const idsOf = (state: 'live' | 'trashed') =>
  library['store']
    .all<{ id: string }>(`SELECT id FROM clipboard_items WHERE deleted_at IS ${state === 'live' ? '' : 'NOT '}NULL`)
    .map(({ id }) => id)

/** The index holds what the table holds, and nothing is left of an older one. */
function expectWholeIndex(): void {
  const { db } = library['store']
  db.exec("INSERT INTO clipboard_items_fts(clipboard_items_fts, rank) VALUES ('integrity-check', 1)")
  expect(db.pragma('integrity_check', { simple: true })).toBe('ok')
  expect(library['store'].all("SELECT name FROM sqlite_schema WHERE name LIKE '%fts_old%'")).toEqual([])
}

test('what is pinned, pasted or copied while the history is cleared stays', async () => {
  const ids = add('clip', 600)
  const clearing = library.trashRowsForClear(ids)
  while (!library.isTrashed('clip1')) await nextTurn()
  expect(library.isTrashed('clip599')).toBe(false)
  library.togglePin('clip0') // A shelf that is open still shows it.
  library.bumpItem('clip1')
  library.toggleFavorite('clip599')
  const { id: again } = library.upsertItem(textClip('clip clip598'))
  const { id: fresh } = library.upsertItem(textClip('copied meanwhile'))

  const moved = await clearing
  const stay = ['clip0', 'clip1', again, 'clip599', fresh]
  expect(again).toBe('clip598')
  expect(idsOf('live').toSorted()).toEqual(stay.toSorted())
  expect(moved).toHaveLength(596)
  expect(moved).not.toContain('clip0')
})

test('what is restored or deleted while the bin is emptied is not erased', async () => {
  add('gone', 600, true)
  const emptying = library.purgeAllDeletedLocal()
  while (library.getItem('gone599')) await nextTurn()
  library.restoreDeletedItemLocal('gone0')
  add('late', 3, true)
  expect(await emptying).toHaveLength(599)
  expect(idsOf('live')).toEqual(['gone0'])
  expect(idsOf('trashed').toSorted()).toEqual(['late0', 'late1', 'late2'])
})

/** Closes the library at a moment of a change, and lets the next start finish it. */
async function quitWhen(isTime: () => boolean): Promise<void> {
  while (!isTime()) await nextTurn()
  library.close()
  library = folder.open()
  await library.finishChanges()
}
const has = (sql: string) => !!library['store'].get(sql)
const isBegun = () => has('SELECT 1 FROM unfinished_changes')

test('a quit in the middle of a clear or a restore leaves the rest to the next start', async () => {
  const ids = add('clip', 900)
  void library.trashRowsForClear(ids)
  await quitWhen(() => library.isTrashed('clip0'))
  expect(idsOf('live')).toEqual([])
  void library.restoreAllTrashedLocal()
  await quitWhen(() => !library.isTrashed('clip899'))
  expect(idsOf('trashed')).toEqual([])
})

test('a change that was not written down to its end never begins', async () => {
  const [id] = add('clip', 1)
  const step = "INSERT INTO unfinished_changes (place, change, at, until, ids) VALUES (1, 'clear', 1, ?, ?)"
  library['store'].run(step, T, JSON.stringify([id]))
  expect(await library.finishChanges()).toBe(0)
  expect(idsOf('live')).toEqual([id])
  expect(isBegun()).toBe(false)
})

test('while most clips are erased, the others are found, whenever the program quits', async () => {
  const count = 2200 // From 2000 on, the full-text index is replaced.
  add('kept', 70)
  const isReplaced = () => has("SELECT 1 FROM sqlite_schema WHERE name = 'clipboard_items_fts_old'")
  const looksWhole = () => library['store'].db.pragma('quick_check', { simple: true }) === 'ok'
  const moments = [() => isReplaced() && looksWhole(), () => idsOf('trashed').length < count / 2]
  for (const moment of moments) {
    add('gone', count, true)
    void library.purgeAllDeletedLocal()
    await quitWhen(moment)
    expect(idsOf('trashed')).toEqual([])
    expectWholeIndex()
    expect(library.search({ query: 'kept' }, 100)).toHaveLength(70)
  }
})

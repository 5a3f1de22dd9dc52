import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ClipboardDatabase } from '../clipboard-database.ts'
import { libraryFolder, PIXEL, textClip } from '../../../test/library-fixture.ts'
import type { UpsertInput } from '../clips/upsert.ts'

let folder: ReturnType<typeof libraryFolder>
let library: ClipboardDatabase
beforeEach(() => {
  folder = libraryFolder()
  library = folder.open()
})
afterEach(() => folder.remove())

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE
const T = Date.UTC(2026, 0, 10)

/** Adds a clip; one with a `trashedAt` goes to the bin at that time. */
function add(id: string, { trashedAt, ...clip }: UpsertInput & { trashedAt?: number } = {}): void {
  library.upsertItem(textClip(id, { id, createdAt: T, updatedAt: T, ...clip }), T)
  if (trashedAt) library.softDeleteItems([id], trashedAt)
}
const live = () =>
  library
    .getAllItems()
    .map(({ id }) => id)
    .toSorted()

test('deleting again does not restart the 30 days', () => {
  add('a', { trashedAt: T })
  library.softDeleteItem('a')
  expect(library.listRecentlyDeletedLocal()).toMatchObject([{ id: 'a', deletedAt: T }])
})

test('a clear and a delete from another device leave what the user keeps', async () => {
  add('old', { hash: 'h1', updatedAt: T + 9 * MINUTE })
  add('pinned', { isPinned: true })
  add('plain')
  expect(await library.trashRowsForClear(['pinned', 'plain'])).toEqual(['plain'])
  expect(library.trashItemsByHash('h1', T)).toEqual(['old'])
  add('copied since', { hash: 'h1', updatedAt: T })
  // The same deletion, told once more.
  expect(library.trashItemsByHash('h1', T)).toEqual([])
  expect(library.trashItemsByHash('h1', T + DAY, { until: T - 1 })).toEqual([])
  expect(live()).toEqual(['copied since', 'pinned'])
})

test('a content comes back once, as its newest copy, and never beside a live one', async () => {
  add('older', { hash: 'h', updatedAt: T, trashedAt: T + 10 })
  add('newer', { hash: 'h', updatedAt: T + 5, trashedAt: T + 10 })
  expect(library.hasOnlyDeletedItemWithHash('h')).toBe(true)
  expect(library.reviveTrashedByHash('h', { at: T + 10 })).toEqual([])
  expect(library.reviveTrashedByHash('h', { at: T + 11 })).toEqual(['newer'])
  for (const again of [
    library.restoreDeletedByHash('h'),
    library.reviveTrashedForKeep('h'),
    await library.restoreAllTrashedLocal(),
  ])
    expect(again).toEqual([])
  library.softDeleteItem('newer')
  expect(await library.restoreAllTrashedLocal()).toEqual(['newer'])
})

test('memberships go with the last live copy, and pictures with their clip', async () => {
  const { id: collection } = library.createCollection('Mine')
  add('copy', { type: 'image', content: PIXEL, hash: 'h' })
  library.offloadImageToDisk('copy')
  const { imagePath } = library.getItem('copy')!.metadata
  library.softDeleteItem('copy')
  add('kept', { type: 'image', content: PIXEL, hash: 'h' })
  library.addToCollection(collection, 'kept')
  library.purgeDeletedItemLocal('copy')
  expect(library.resolveImageContent({ type: 'image', content: '', metadata: { imagePath } })).toBe('')
  expect(library.collectionIdsForHash('h')).toEqual([collection])
  library.softDeleteItem('kept')
  expect(await library.purgeAllDeletedLocal()).toEqual(['kept'])
  expect(library.collectionIdsForHash('h')).toEqual([])
})

test('news of a deletion of long ago leaves a week to restore the clip', () => {
  add('here all the time', { hash: 'h' })
  library.trashItemsByHash('h', T)
  const [{ deletedAt } = { deletedAt: 0 }] = library.listRecentlyDeletedLocal()
  expect(deletedAt + 23 * DAY).toBeGreaterThan(Date.now() - MINUTE)
})

test('the bin keeps clips for 30 days to the millisecond', async () => {
  const now = T + 40 * DAY
  add('expired', { trashedAt: now - 30 * DAY - 1 })
  add('kept', { trashedAt: now - 30 * DAY })
  expect(await library.purgeExpiredDeletedLocal(30, now)).toEqual(['expired'])
})

test('retention erases the old beyond the newest, and nothing that is kept', async () => {
  const now = T + 100 * DAY
  for (let age = 0; age < 6; age++) add(`day${age * 30}`, { updatedAt: now - age * 30 * DAY })
  add('favourite', { isFavorite: true, updatedAt: 1 })
  add('in the bin', { updatedAt: 1, trashedAt: now })
  // Whoever is in the account without its key can write any number of these.
  for (const id of ['a', 'b', 'c', 'd', 'e', 'f']) add(id, { hash: `unproven:${id}`, updatedAt: now })
  const erasedWith = async (maxDays: number, maxCount: number) => {
    const count = await library.countRetentionCandidates({ maxDays, maxCount }, now)
    const erased = await library.enforceRetention({ maxDays, maxCount }, now)
    return [count, erased.map(({ id }) => id).toSorted()]
  }
  expect(await erasedWith(0, 0)).toEqual([0, []])
  expect(await erasedWith(60, 6)).toEqual([0, []])
  expect(await erasedWith(60, 5)).toEqual([1, ['day150']])
  expect(await erasedWith(60, 0)).toEqual([2, ['day120', 'day90']])
  expect(live()).toEqual(['a', 'b', 'c', 'd', 'day0', 'day30', 'day60', 'e', 'f', 'favourite'])
})

test('a clock that leaps ahead erases nothing for a day, in which it can be put right', async () => {
  add('old', { updatedAt: T })
  add('in the bin', { updatedAt: T, trashedAt: T })
  const age = (now: number) => library.enforceRetention({ maxDays: 90, maxCount: 0 }, now)
  const year = T + 365 * DAY
  for (const now of [T, year, year + DAY / 2, T + DAY, year, year + DAY - 1]) {
    expect(await age(now)).toEqual([])
    expect(await library.purgeExpiredDeletedLocal(30, now)).toEqual([])
  }
  expect(await age(year + DAY)).toMatchObject([{ id: 'old' }])
  expect(library.getAllItemIds()).toEqual([])
})

test('clips copied while the clock was ahead come back with it, in their order', async () => {
  const year = T + 365 * DAY
  const age = (now: number) => library.enforceRetention({ maxDays: 0, maxCount: 0 }, now)
  const times = () => library.getAllItems().map(({ title, updatedAt, createdAt }) => [title, updatedAt, createdAt])
  add('before', { updatedAt: T })
  await age(T)
  for (const [at, name] of ['ahead', 'ahead too'].entries())
    add(name, { updatedAt: year + at, createdAt: year + at, metadata: { contentEventAt: year + at } })
  await age(year + 2000)
  add('after', { updatedAt: year + 2, createdAt: T + 5000 })
  await age(T - DAY) // Earlier than ever: this clock is wrong as well.
  expect(times()[0]).toEqual(['after', year + 2, T + 5000])
  await age(T + 7000)
  expect(times()).toEqual([
    ['after', T + 5000, T + 5000],
    ['ahead too', T + 4999, T + 4999],
    ['ahead', T + 4998, T + 4998],
    ['before', T, expect.any(Number)],
  ])
})

import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ClipboardDatabase } from '../clipboard-database.ts'
import { libraryFolder, textClip } from '../../../test/library-fixture.ts'
import { emptyLog } from './write-log.ts'
import { until } from '../../../test/until.ts'

let folder: ReturnType<typeof libraryFolder>
let library: ClipboardDatabase
beforeEach(() => {
  folder = libraryFolder()
  library = folder.open()
})
afterEach(() => folder.remove())

const SECRET = 'hunter2zebra'
const find = (query: string) => library.search({ query }).map(({ id }) => id)

/** Whether a word stands readable anywhere in the data folder. */
function isOnDisk(word: string): boolean {
  return readdirSync(folder.folder).some((name) => readFileSync(join(folder.folder, name), 'latin1').includes(word))
}

test('a sensitive clip leaves nothing readable on disk, and every read gives its texts back', () => {
  const clip = textClip(SECRET, { metadata: { sensitive: true } })
  const { id, hash } = library.upsertItem(clip)
  library.upsertItem(clip) // copied again
  library.upsertItem({ ...clip, title: '', preview: `${SECRET} elsewhere`, hash, remote: true })
  const { id: manual } = library.createCollection('Keys')
  library.addToCollection(manual, id)
  library.mergeItemMetadata(id, { pageTitle: 'Login' })

  const texts = { title: SECRET, preview: `${SECRET} elsewhere` }
  expect(library.getItem(id)).toMatchObject({ ...texts, copyCount: 2, metadata: { pageTitle: 'Login' } })
  expect(library.getItem(id)!.metadata).not.toHaveProperty('sealedTexts')
  expect(library.getListItem(id)).toMatchObject(texts)
  expect(library.getRecentLightItems()).toMatchObject([texts])
  expect(find('elsewhere')).toEqual([id])
  library.softDeleteItem(id)
  expect(library.listRecentlyDeletedLocal()).toMatchObject([{ ...texts, sensitive: true }])
  expect(isOnDisk(SECRET)).toBe(false)
})

test('marking a clip later moves its texts, and taking the mark off brings them back', async () => {
  const { id } = library.upsertItem(textClip(SECRET))
  library.addToCollection(library.createCollection('Keys').id, id)
  const store = library['store']
  await until(() => expect(store.get('SELECT 1 FROM library_repairs')).toBeTruthy())
  store.run("INSERT INTO clipboard_embeddings VALUES (?, 1, ?, x'00', 0)", id, SECRET)
  const indexed = () =>
    store.all("SELECT rowid FROM clipboard_items_fts WHERE clipboard_items_fts MATCH 'hunter2zebra'").length
  expect(indexed()).toBe(1)

  expect(library.toggleSensitive(id)).toMatchObject({ title: SECRET, metadata: { sensitive: true } })
  expect(indexed()).toBe(0)
  expect(store.all('SELECT * FROM clipboard_embeddings')).toEqual([])
  expect(find(SECRET)).toEqual([id])
  // The index gives up the old text when its parts are merged.
  expect(isOnDisk(SECRET)).toBe(true)
  await until(() => expect(!isOnDisk(SECRET)).toBeTruthy())

  expect(library.toggleSensitive(id)).toMatchObject({ title: SECRET, metadata: { sensitive: false } })
  expect(indexed()).toBe(1)
  expect(find(SECRET)).toEqual([id])
})

test('what the user erases is gone from the disk before long', async () => {
  for (let number = 0; number < 50; number++) library.upsertItem(textClip(`a clip that stays, number ${number}`))
  const ids = ['one', 'two', 'three'].map((word) => library.upsertItem(textClip(`${SECRET} ${word} `.repeat(40))).id)
  await emptyLog(library['store'])
  library.softDeleteItems(ids)
  expect(isOnDisk(SECRET)).toBe(true)
  library.purgeDeletedItemLocal(ids[0]!)
  library.purgeAllDeletedLocal()
  await until(() => expect(!isOnDisk(SECRET)).toBeTruthy())
})

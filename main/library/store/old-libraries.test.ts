import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { libraryFolder, textClip } from '../../../test/library-fixture.ts'
import { until } from '../../../test/until.ts'

let folder: ReturnType<typeof libraryFolder>
beforeEach(() => {
  folder = libraryFolder()
})
afterEach(() => folder.remove())

/** A library as the first release left it, written in the clear. */
function writeFirstRelease(): void {
  mkdirSync(folder.folder, { recursive: true })
  const db = new Database(join(folder.folder, 'vellumate.db'))
  db.exec(`
    CREATE TABLE clipboard_items (
      id TEXT PRIMARY KEY, type TEXT NOT NULL, content TEXT NOT NULL, preview TEXT NOT NULL DEFAULT '',
      title TEXT NOT NULL DEFAULT '', metadata TEXT NOT NULL DEFAULT '{}', is_favorite INTEGER NOT NULL DEFAULT 0,
      is_pinned INTEGER NOT NULL DEFAULT 0, copy_count INTEGER NOT NULL DEFAULT 1, source_app TEXT,
      created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL, hash TEXT NOT NULL);
    CREATE INDEX idx_items_deleted_at ON clipboard_items(type);
    CREATE TABLE collections (id TEXT PRIMARY KEY, name TEXT NOT NULL, sort_order INTEGER NOT NULL DEFAULT 0,
      is_system INTEGER NOT NULL DEFAULT 0, created_at INTEGER NOT NULL);
    CREATE TABLE collection_items (collection_id TEXT REFERENCES collections(id), item_id TEXT, sort_order INTEGER);
    CREATE VIRTUAL TABLE clipboard_items_fts USING fts5(title, content, content='clipboard_items');
    INSERT INTO collections VALUES ('mine', 'Mine', 5, 0, 1), ('recent', 'Recent', 1, 1, 1);
    INSERT INTO collection_items VALUES ('mine', 'b', 7), ('mine', 'a', 3), ('mine', 'gone', 1);`)
  const add = db.prepare(
    `INSERT INTO clipboard_items (id, type, content, title, preview, metadata, copy_count, created_at, updated_at, hash)
     VALUES (?, ?, ?, ?, ?, ?, ?, 1, 1, ?)`,
  )
  add.run('a', 'text', 'quarterly numbers', 'Note', 'Note', '{"deviceId":"laptop"}', 5, 'same')
  add.run('b', 'text', 'quarterly numbers', 'Note', 'Note', '{}', 2, 'same')
  add.run('secret', 'text', 'hunter2-in-text', 'hunter2-in-title', 'hunter2-in-preview', '{"sensitive":true}', 1, 's')
  add.run('shots', 'file', '["/a.png"]', 'a.png', 'a.png', '{"isImageFiles":true}', 1, 'f')
  add.run('clip', 'file', '["/a.MOV"]', 'a.MOV', 'a.MOV', '{}', 1, 'v')
  add.run('broken', 'file', '["/a"]', 'a', 'a', '{', 1, 'x')
  for (let i = 0; i < 250; i++) add.run(`empty${i}`, 'image', '', '', '', '{}', 1, `e${i}`)
  db.close()
}

test('a library of the first release comes up to date, once', async () => {
  writeFirstRelease()
  const library = folder.open()
  const store = library['store']
  expect(store.db.pragma('user_version', { simple: true })).toBe(3)
  expect(
    store.all(
      'SELECT id, copy_count, is_image, is_video FROM clipboard_items WHERE length(id) < 9 AND id NOT LIKE ?',
      'empty%',
    ),
  ).toEqual([
    { id: 'a', copy_count: 3, is_image: 0, is_video: 0 },
    { id: 'b', copy_count: 1, is_image: 0, is_video: 0 },
    { id: 'secret', copy_count: 1, is_image: 0, is_video: 0 },
    { id: 'shots', copy_count: 1, is_image: 1, is_video: 0 },
    { id: 'clip', copy_count: 1, is_image: 0, is_video: 1 },
    { id: 'broken', copy_count: 1, is_image: 0, is_video: 0 },
  ])
  expect(library.countSmart({ imageFiles: true })).toBe(251)
  expect(library.getManualMemberships()).toEqual([{ collectionId: 'mine', hash: 'same', sortOrder: 3 }])
  expect(library.getCollections().map(({ id }) => id)).not.toContain('recent')
  expect(library.getItem('a')).toMatchObject({ content: 'quarterly numbers', metadata: { deviceId: 'laptop' } })
  expect(store.all("SELECT id FROM clipboard_items WHERE content NOT LIKE 'enc:%' AND content <> ''")).toEqual([])

  // The passes that follow make everything searchable, and take what is secret out of the clear.
  const unprepared = 'SELECT 1 FROM clipboard_items WHERE search_index_version < 1 OR device_id IS NULL'
  await until(() => expect(!store.get(unprepared) && store.get('SELECT 1 FROM library_repairs')).toBeTruthy())
  const found = (words: string) =>
    store.all<{ id: string }>(
      `SELECT id FROM clipboard_items WHERE rowid IN (SELECT rowid FROM clipboard_items_fts WHERE clipboard_items_fts MATCH ?)`,
      words,
    )
  expect(found('quarterly')).toHaveLength(2)
  expect(found('hunter2')).toEqual([])
  expect(library.getItem('secret')).toMatchObject({ title: 'hunter2-in-title', preview: 'hunter2-in-preview' })

  const before = store.all('SELECT * FROM clipboard_items')
  library.close()
  const again = folder.open()
  expect(again['store'].all('SELECT * FROM clipboard_items')).toEqual(before)
})

test('clips stay when another program looks into a new library', () => {
  const library = folder.open()
  const seenOutside = () =>
    Number(execFileSync('sqlite3', [library['store'].db.name, 'SELECT count(*) FROM clipboard_items']))
  expect(seenOutside()).toBe(0)
  library.upsertItem(textClip('afterwards'))
  expect(seenOutside()).toBe(1)
})

test('an index that fell behind is rebuilt at the next start', () => {
  const library = folder.open()
  const { id } = library.upsertItem(textClip('before'))
  library['store'].db.exec('DROP TRIGGER items_au')
  library['store'].run("UPDATE clipboard_items SET title = 'afterwards' WHERE id = ?", id)
  library.close()
  const store = folder.open()['store']
  const found = store.all("SELECT rowid FROM clipboard_items_fts WHERE clipboard_items_fts MATCH 'afterwards'")
  expect(found).toHaveLength(1)
  expect(() =>
    store.db.exec("INSERT INTO clipboard_items_fts(clipboard_items_fts, rank) VALUES ('integrity-check', 1)"),
  ).not.toThrow()
})

test('the copy from before encryption goes after a week of clips that open', async () => {
  writeFirstRelease()
  folder.open().close()
  const copy = join(folder.folder, 'vellumate.db.pre-encrypt')
  expect(readFileSync(copy, 'latin1')).toContain('hunter2-in-text')
  folder.open().close()
  expect(existsSync(copy)).toBe(true)
  utimesSync(copy, 0, 0)
  folder.open()
  await until(() => expect(!existsSync(copy)).toBeTruthy())
})

test('after compaction every clip is still found', () => {
  const library = folder.open()
  const { id } = library.upsertItem({ ...textClip('zebra'), content: 'zebra '.repeat(100_000) })
  library.upsertItem(textClip('giraffe'))
  library.deleteItem(id)
  library.vacuum()
  expect(library.search({ query: 'giraffe' })).toMatchObject([{ title: 'giraffe' }])
  library.upsertItem(textClip('gazelle'))
  expect(library.search({ query: 'gazelle' })).toHaveLength(1)
})

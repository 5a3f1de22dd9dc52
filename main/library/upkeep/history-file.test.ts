import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ClipboardDatabase } from '../clipboard-database.ts'
import type { ExportData } from './history-file.ts'
import { libraryFolder, PIXEL, textClip } from '../../../test/library-fixture.ts'
import { until } from '../../../test/until.ts'

let folder: ReturnType<typeof libraryFolder>
let library: ClipboardDatabase
beforeEach(() => {
  folder = libraryFolder()
  library = folder.open()
})
afterEach(() => folder.remove())

test('a history moves into another library whole', async () => {
  library.upsertItem({ type: 'image', id: 'shot', hash: 'dhash:1', content: PIXEL, metadata: { thumbnail: PIXEL } })
  library.offloadImageToDisk('shot')
  library.upsertItem(textClip('note', { id: 'note', isPinned: true, copyCount: 4, sourceApp: 'Notes' }))
  library.upsertItem(textClip('hunter2', { id: 'secret', metadata: { sensitive: true } }))
  library.upsertItem(textClip('code', { id: 'recovery', metadata: { vellumateRecoveryCode: true } }))
  library.upsertItem(textClip('deleted', { id: 'deleted' }))
  library.softDeleteItem('deleted')
  library.createSmartCollection('Mine', { types: ['code'] })
  const trip = library.createCollection('Trip')
  library.addToCollection(trip.id, 'note')
  library.createSnippet({ trigger: ';bye', body: 'Kind regards' })
  const file = JSON.parse(JSON.stringify(library.exportData())) as ExportData
  expect(file).toMatchObject({
    version: 1,
    collections: [{ name: 'Mine', rules: { types: ['code'] } }, { name: 'Trip' }],
  })
  expect(file.items.map(({ id }) => id).toSorted()).toEqual(['note', 'secret', 'shot'])

  const other = folder.open(`${folder.folder}/other.db`)
  expect([other.importData(file), other.importData(file)]).toEqual([3, 3])
  expect(other.getStats()).toEqual({ totalItems: 3, totalCollections: 2 })
  expect(other.getItem('note')).toEqual(library.getItem('note'))
  expect(other.getItem('note')!.collectionIds).toEqual([trip.id])
  expect(other.listSnippets()).toEqual(library.listSnippets())
  expect(other.getItem('secret')).toMatchObject({ title: 'hunter2' })
  expect(other.getItem('shot')!.content).toBe(PIXEL)
  expect(other.getItem('shot')!.metadata).not.toHaveProperty('imagePath')
  await until(() => expect(other.getCollections().find(({ id }) => id === 'photos')!.itemCount === 1).toBeTruthy())
})

test('an import brings cleared clips back, each content once', () => {
  library.upsertItem(textClip('note', { id: 'note' }))
  library.upsertItem(textClip('draft', { id: 'draft' }))
  const file = library.exportData()
  library.softDeleteItems(['note', 'draft'])
  library.upsertItem(textClip('draft', { id: 'copied again' }))
  expect(library.importData(file)).toBe(2)
  expect(library.getAllItems().map(({ id }) => id)).toEqual(['copied again', 'note'])
})

test('what does not fit is skipped, what is no export is refused', () => {
  const clip = { id: 'ok', type: 'text', content: 'x', hash: 'h', createdAt: 1, updatedAt: 1 }
  const bad = [{ id: '../x' }, { id: '..' }, { type: 'sql' }, { content: 7 }, { hash: undefined }]
  const shelf = { id: 'c', name: 'C', sortOrder: 1, createdAt: 1 }
  const file = {
    items: [null, clip, ...bad.map((fault) => ({ ...clip, id: 'bad', ...fault }))],
    collections: [shelf, { ...shelf, id: 'd', rules: { types: 'text' } }, { ...shelf, id: 'e', sortOrder: '1' }],
  } as unknown as ExportData
  expect(library.importData(file)).toBe(1)
  expect(library.getStats()).toEqual({ totalItems: 1, totalCollections: 1 })
  const lost = { ...clip, id: 'lost in time', hash: 'i', createdAt: 1e300, metadata: { contentEventAt: 1e300 } }
  expect(library.importData({ ...file, items: [lost as never] })).toBe(1)
  expect(library.getItem('lost in time')).toMatchObject({ createdAt: 1, updatedAt: 1 })
  expect(() => library.importData({ items: [clip] } as unknown as ExportData)).toThrow('no Vellumate export')
})

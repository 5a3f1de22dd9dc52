import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ClipboardDatabase } from '../clipboard-database.ts'
import { libraryFolder, PIXEL, textClip } from '../../../test/library-fixture.ts'

let folder: ReturnType<typeof libraryFolder>
let library: ClipboardDatabase
beforeEach(() => {
  folder = libraryFolder()
  library = folder.open()
})
afterEach(() => folder.remove())

const orders = () => Object.fromEntries(library.getCollections().map(({ id, sortOrder }) => [id, sortOrder]))

test('built-in collections hold their clips and get their rules back at every start', () => {
  const add = (clip: object) => library.upsertItem({ ...textClip(JSON.stringify(clip)), ...clip })
  add({ type: 'image', content: PIXEL, hash: 'i' })
  add({ type: 'file', title: 'a.png', metadata: { isImageFiles: true } })
  add({ type: 'file', title: 'film.MOV' })
  add({ type: 'url', content: 'https://youtu.be/abcdefghijk' })
  add({ sourceApp: 'Adobe PHOTOSHOP 2026' })
  add({ metadata: { color: { hex: '#fff', format: 'hex', raw: '#fff' } } })
  const counts = () => Object.fromEntries(library.getCollections().map(({ id, itemCount }) => [id, itemCount]))
  const expected = { photos: 2, videos: 2, files: 2, links: 1, design: 1, colors: 1, code: 0, all: undefined }
  expect(counts()).toMatchObject(expected)
  library['store'].run("UPDATE collections SET rules = NULL, name = 'Pictures' WHERE id = 'photos'")
  library.close()
  library = folder.open()
  expect(counts()).toMatchObject(expected)
  expect(library.getCollections().find(({ id }) => id === 'photos')!.name).toBe('Pictures')
})

test('a collection whose rules are malformed hides no other', () => {
  const { id } = library.createSmartCollection('Colours', {})
  library['store'].run(`UPDATE collections SET rules = '{"entityKinds":"color"}' WHERE id = ?`, id)
  expect(library.getCollections().find((one) => one.id === id)).toMatchObject({ name: 'Colours', rules: null })
})

test('videos take the place after photos where theirs was taken', () => {
  library['store'].run("UPDATE collections SET sort_order = 7 WHERE id = 'videos'")
  library.close()
  library = folder.open()
  expect(orders()).toMatchObject({ photos: 4, videos: 5, code: 7, links: 8 })
})

test('the user arranges collections, and only their own can be renamed or deleted', () => {
  const mine = library.createCollection('Mine')
  expect(mine).toMatchObject({ sortOrder: 12, itemCount: 0, kind: 'manual', enabled: true })
  const smart = library.createSmartCollection('50%_', { sourceApps: ['50%_'] })
  library.upsertItem(textClip('x', { sourceApp: '50 percent' }))
  library.upsertItem(textClip('y', { sourceApp: 'The 50%_ App' }))
  expect(library.countSmart(smart.rules!)).toBe(1)
  for (const id of [mine.id, 'photos']) {
    library.renameCollection(id, 'Renamed')
    library.updateSmartCollection(id, 'Ruled', {})
    library.deleteCollection(id)
  }
  expect(library.getCollections().map(({ name }) => name)).toContain('Photos')
  expect(orders()).not.toHaveProperty(mine.id)
  library.reorderCollections([smart.id, 'photos', 'all'])
  expect(orders()).toMatchObject({ [smart.id]: 0, photos: 1, all: 2 })
  expect(library.getSyncableCollections().map(({ id }) => id)).toEqual([smart.id])
})

test('a membership from the cloud waits for its collection and never loses what is known', () => {
  const membership = { collectionId: 'album', hash: 'h', title: 'Film', transferLoaded: 70, transferTotal: 100 }
  library.upsertMembershipFromCloud(membership)
  expect(library.collectionIdsForHash('h')).toEqual([])
  const album = { id: 'album', kind: 'manual', sortOrder: 20, enabled: true, isSystem: false } as const
  library.upsertCollectionFromCloud({ ...album, name: 'Album' })
  library.upsertMembershipFromCloud({ collectionId: 'album', hash: 'h', title: null, transferLoaded: 50, sortOrder: 3 })
  expect(
    library['store'].all('SELECT title, transfer_loaded, transfer_total, sort_order FROM collection_items'),
  ).toEqual([{ title: 'Film', transfer_loaded: 70, transfer_total: 100, sort_order: 3 }])
  library.upsertCollectionFromCloud({ ...album, sortOrder: 4 })
  expect(library.getManualCollections()).toMatchObject([{ name: 'Album', sortOrder: 4 }])
  expect(library.getManualMemberships()).toHaveLength(1)
})

test('a clip added again moves to the end of its collection', () => {
  const { id } = library.createCollection('Mine')
  const [a, b] = ['a', 'b'].map((text) => library.upsertItem(textClip(text, { metadata: { syncedFrom: 'Phone' } })))
  expect([a, b, a].map((clip) => library.addToCollection(id, clip!.id)!.sortOrder)).toEqual([1, 2, 3])
  expect(library.getItem(a!.id)!.collectionIds).toEqual([id])
  expect(library.removeFromCollection(id, a!.id)).toBe(a!.hash)
  expect(library.getCollectionIds(a!.id)).toEqual([])
  expect(library.addToCollection(id, 'gone')).toBeNull()
})

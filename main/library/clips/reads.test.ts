import { afterEach, beforeEach, expect, test } from 'vitest'
import type { ItemMetadata } from '../../../packages/shared/clip.ts'
import type { ClipboardDatabase } from '../clipboard-database.ts'
import { RECOVERY_CLIP_ID } from '../../../packages/shared/recovery-clip.ts'
import { unprovenHash } from '../../../packages/shared/unproven-clips.ts'
import { libraryFolder, PIXEL, textClip } from '../../../test/library-fixture.ts'
import type { UpsertInput } from './upsert.ts'

let folder: ReturnType<typeof libraryFolder>
let library: ClipboardDatabase
beforeEach(() => {
  folder = libraryFolder()
  library = folder.open()
})
afterEach(() => folder.remove())

const T = Date.UTC(2026, 0, 10)
const add = (id: string, at = T, more: UpsertInput = {}) =>
  library.upsertItem(textClip(id, { id, createdAt: at, updatedAt: at, ...more }), at)
const ids = (clips: { id: string }[]) => clips.map(({ id }) => id)

test('lists see live clips in their order, reads by id see the bin as well', () => {
  add('a', T)
  add('b', T + 1, { isPinned: true })
  add('c', T + 2, { isFavorite: true })
  add('binned', T + 3, { isPinned: true })
  library.softDeleteItem('binned')
  add('d', T + 4)
  expect(ids(library.getAllItems(3))).toEqual(['d', 'c', 'b'])
  expect(ids(library.getRecentLightItems(2))).toEqual(['b', 'd'])
  expect(library.getItem('binned')).not.toBeNull()
  expect(ids(library.getItemsByIds(['a', 'binned', 'gone'])).toSorted()).toEqual(['a', 'binned'])
  expect(ids(library.getListItemsByIds(['d', 'binned', 'a'], { query: '' }))).toEqual(['d', 'a'])
  expect([library.countActiveItems(), library.getAllItemIds().length]).toEqual([4, 5])

  add(RECOVERY_CLIP_ID, T + 5, { isPinned: true })
  add('forged', T + 6, { isPinned: true, hash: unprovenHash('forged') })
  expect(ids(library.getQuickPasteItems('pinned'))).toEqual(['b'])
  expect(ids(library.getQuickPasteItems('favorites'))).toEqual(['c'])
  expect(ids(library.getQuickPasteItems('recent', 2))).toEqual(['d', 'c'])
})

test('the history is read on behind a clip, and none of the same time is left out', () => {
  for (const id of ['x', 'y', 'z']) add(id, T + 1)
  add('old', T)
  const [x, y] = library.getItemsBefore({ at: T + 5 }, 2)
  expect(ids([x!, y!])).toEqual(['z', 'y'])
  expect(ids(library.getItemsBefore({ at: T + 1, id: 'y' }, 5))).toEqual(['x', 'old'])
  expect(ids(library.getItemsUsedSince(T, { at: T + 1, id: 'y' }, 5))).toEqual(['x'])
  expect(ids(library.getItemsBefore({ at: T + 1 }, 5))).toEqual(['z', 'y', 'x', 'old'])
})

test('a walk through all files misses none that the user pastes or restores meanwhile', async () => {
  const all = Array.from({ length: 120 }, (_, at) => `file ${at}`)
  for (const id of all) add(id, T, { type: 'file' })
  library.softDeleteItem('file 70')
  const seen: string[] = []
  for await (const { id } of library.eachFileItem({ bin: true })) {
    if (seen.push(id) !== 10) continue
    library.bumpItem('file 119')
    library.restoreDeletedItemLocal('file 70')
  }
  expect(seen.toSorted()).toEqual(all.toSorted())
})

test('cards by id pass the filters on type, favourites and collection', () => {
  add('text', T, { isFavorite: true })
  add('link', T, { type: 'url', sourceApp: 'Figma Beta' })
  const { id: mine } = library.createCollection('Mine')
  library.addToCollection(mine, 'link')
  const filtered = (filters: object) => ids(library.getListItemsByIds(['text', 'link'], { query: '', ...filters }))
  expect(filtered({ type: 'url' })).toEqual(['link'])
  expect(filtered({ favoritesOnly: true })).toEqual(['text'])
  for (const collectionId of ['design', 'links', mine]) expect(filtered({ collectionId })).toEqual(['link'])
  library['store'].run("UPDATE collections SET rules = '{' WHERE id = 'links'")
  expect(filtered({ collectionId: 'links' })).toEqual([])
  expect(library.getCollections()).toHaveLength(13)
})

test('a clip that an older version gave an impossible time is shown like any other', () => {
  add('lost', T)
  library['store'].run('UPDATE clipboard_items SET updated_at = 1e300, created_at = -1e300')
  library.close()
  library = folder.open()
  expect(() => new Date(library.getListItem('lost')!.updatedAt).toISOString()).not.toThrow()
})

test('facets tell devices, applications and websites, last used first', async () => {
  add('a', T, {
    sourceApp: 'Safari',
    metadata: { deviceId: 'm', deviceName: 'Old name', sourceUrl: 'https://www.example.com/1' },
  })
  add('b', T + 1, {
    sourceApp: 'Safari',
    metadata: {
      deviceId: 'm',
      deviceName: 'Mac',
      devicePlatform: 'darwin',
      sourceUrl: 'HTTP://EXAMPLE.COM',
      sourceBundleId: 'com.apple.Safari',
    },
  })
  add('c', T + 2, { metadata: { deviceId: 'p', sourceUrl: 'file:///etc/passwd' } })
  expect(library.getDeviceFacets()).toEqual([
    { deviceId: 'p', deviceName: 'Unknown device', platform: 'unknown', count: 1, lastUsedAt: T + 2 },
    { deviceId: 'm', deviceName: 'Mac', platform: 'darwin', count: 2, lastUsedAt: T + 1 },
  ])
  expect(library.getSourceAppFacets()).toEqual([
    { appName: 'Safari', appIcon: null, bundleId: 'com.apple.Safari', appPath: null, count: 2, lastUsedAt: T + 1 },
  ])
  expect(await library.getWebsiteFacets()).toEqual([{ domain: 'example.com', count: 2, lastUsedAt: T + 1 }])
})

test('pictures still to caption, without those that never will be', async () => {
  const picture = (id: string, metadata: ItemMetadata) =>
    add(id, T, { type: 'image', content: PIXEL, hash: id, metadata })
  picture('new', {})
  picture('done', { captioned: true, caption: 'x' })
  picture('blank', { captionError: 'no-image', captionAttempts: 1 })
  picture('failing', { captionError: 'timeout', captionAttempts: 3 })
  picture('deleted', {})
  library.softDeleteItem('deleted')
  add('text')
  expect(await library.getUncaptionedImageIds(10)).toEqual(['new'])
  const all = await library.getUncaptionedImageIds(10, { retryPoison: true })
  expect(all.toSorted()).toEqual(['failing', 'new'])
  expect(await library.imageCaptionStats()).toEqual({ total: 4, captioned: 1, pending: 3, failed: 2 })
})

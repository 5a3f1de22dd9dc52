import sharp from 'sharp'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { dhashFromLuma9x8 } from '../../../packages/shared/image-identity.ts'
import type { ClipboardDatabase } from '../clipboard-database.ts'
import { libraryFolder, PIXEL, textClip } from '../../../test/library-fixture.ts'
import { until } from '../../../test/until.ts'
import { dataUrlBytes } from '../../core/pictures.ts'

let folder: ReturnType<typeof libraryFolder>
let library: ClipboardDatabase
beforeEach(() => {
  folder = libraryFolder()
  library = folder.open()
})
afterEach(() => folder.remove())

const addPicture = (id: string, content: string, metadata = {}) =>
  library.upsertItem({ type: 'image', id, hash: id, content, metadata })

test('thumbnails come for the pictures that a list showed', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const wide = await sharp({ create: { width: 4000, height: 1000, channels: 3, background: 'red' } })
    .png()
    .toBuffer()
  addPicture('wide', `data:image/png;base64,${wide.toString('base64')}`)
  addPicture('broken', 'data:image/png;base64,AAAA')
  const updated = vi.fn()
  library.setOnListItemUpdated(updated)
  library.scheduleThumbnailBackfill(library.getAllItems())
  library.scheduleThumbnailBackfill(library.getAllItems())
  vi.runAllTimers()
  vi.useRealTimers()
  await until(() => expect(updated.mock.calls.length >= 2).toBeTruthy())
  expect(updated).toHaveBeenCalledTimes(2)
  const { wide: drawn, broken } = Object.fromEntries(updated.mock.calls.map(([{ id, metadata }]) => [id, metadata]))
  expect(await sharp(dataUrlBytes(drawn.thumbnail)!).metadata()).toMatchObject({ width: 240, height: 60 })
  expect(broken.thumbnailError).toBe(true)
  expect(await library.retryFailedThumbnails()).toBe(1)
  expect(library.getItem('broken')!.metadata).not.toHaveProperty('thumbnailError')
})

test('near-identical pictures join the oldest, with all that they were', async () => {
  const key = (bits: string) => `dhash:${bits.padStart(16, '0')}`
  const add = (id: string, dupKey: string, createdAt: number, more = {}) =>
    library.upsertItem(
      { type: 'image', id, hash: dupKey, content: PIXEL + id, createdAt, metadata: { dupKey }, ...more },
      createdAt,
    )
  add('oldest', key('0'), 1000, { copyCount: 2 })
  add('second', key('7'), 5000, { isPinned: true, sourceApp: 'Preview' })
  add('apart', key('1f'), 9000)
  const { id: album } = library.createCollection('Album')
  const { id: other } = library.createCollection('Other')
  for (const clip of ['oldest', 'second']) library.addToCollection(album, clip)
  library.addToCollection(other, 'second')
  const deleted = await new Promise((resolve) => library.dedupImages(resolve))
  expect(deleted).toEqual([{ id: 'second', hash: key('7') }])
  expect(library.getItem('oldest')).toMatchObject({
    copyCount: 3,
    isPinned: true,
    sourceApp: 'Preview',
    updatedAt: 5000,
    metadata: { contentEventAt: 5000 },
  })
  expect(library.getItem('oldest')!.collectionIds.toSorted()).toEqual([album, other].toSorted())
  expect(library.getItem('apart')).not.toBeNull()
})

test('pictures get a key of today from their thumbnails', async () => {
  addPicture('old', '', { thumbnail: PIXEL, dupKey: 'sha' })
  expect([await library.rehashRecentImageDupKeys(), await library.rehashRecentImageDupKeys()]).toEqual([1, 0])
  expect(library.getItem('old')!.metadata.dupKey).toBe(dhashFromLuma9x8(new Uint8Array(72)))
})

test('older clips learn what they are and where they came from; what an AI wrote stays', async () => {
  const { id } = library.upsertItem(textClip('{"a": 1}', { sourceApp: 'Slack' }))
  const searchContext = { version: 1, generatedAt: 1, source: 'cloud-ai' as const, summary: 'told' }
  const { id: described } = library.upsertItem(textClip('text', { metadata: { searchContext } }))
  library.backfillProvenance(() => library.backfillSearchContext())
  await until(() => expect(library.getItem(id)!.metadata.provenance).toBeDefined())
  expect(library.getItem(id)!.metadata).toMatchObject({ provenance: { kind: 'json' }, searchContext: { version: 1 } })
  expect(library.getItem(described)!.metadata.searchContext).toEqual(searchContext)
})

test('clips go back to their last copy where something else had moved them', async () => {
  const hour = 3_600_000
  library.upsertItem(textClip('inflated', { id: 'inflated', createdAt: hour, updatedAt: 10 * hour }))
  library.upsertItem(
    textClip('copied', { id: 'copied', createdAt: hour, updatedAt: 5 * hour, metadata: { contentEventAt: 5 * hour } }),
  )
  expect(await library.deflateInflatedUpdatedAt()).toBe(1)
  expect(['inflated', 'copied'].map((id) => library.getItem(id)!.updatedAt)).toEqual([hour, 5 * hour])
})

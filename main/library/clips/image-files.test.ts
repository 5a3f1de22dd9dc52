import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ClipboardDatabase } from '../clipboard-database.ts'
import { libraryFolder, PIXEL, textClip } from '../../../test/library-fixture.ts'
import { until } from '../../../test/until.ts'

let folder: ReturnType<typeof libraryFolder>
let library: ClipboardDatabase
beforeEach(() => {
  folder = libraryFolder()
  library = folder.open()
})
afterEach(() => folder.remove())

const dataUrl = (mime: string, text: string) => `data:${mime};base64,${Buffer.from(text).toString('base64')}`
let pictures = 0
const addPicture = (content: string, id = `picture${pictures++}`) =>
  library.upsertItem({ type: 'image', id, hash: id, content, metadata: { thumbnail: PIXEL } }).id

test.each([
  ['image/jpeg', 'jpg', 'image/jpeg'],
  ['image/webp', 'webp', 'image/webp'],
  ['image/x-unknown', 'png', 'image/png'],
])('a picture of %s moves to a file and comes back', (mime, extension, back) => {
  const id = addPicture(dataUrl(mime, 'bytes'))
  expect(library.offloadImageToDisk(id)).toBe(true)
  expect(library.offloadImageToDisk(id)).toBe(false)
  expect(library.getItem(id)!.metadata.imagePath).toBe(join(folder.folder, 'vellumate-images', `${id}.${extension}`))
  expect(library.getItem(id)!.content).toBe(dataUrl(back, 'bytes'))
})

test('an SVG comes back as one', () => {
  const svg = dataUrl('image/svg+xml', '<svg xmlns="http://www.w3.org/2000/svg"/>')
  const id = addPicture(svg)
  library.offloadImageToDisk(id)
  expect(library.getItem(id)!.content).toBe(svg)
})

test('a file that breaks off is not taken for the picture', () => {
  const id = addPicture(dataUrl('image/png', 'the whole picture'))
  library.offloadImageToDisk(addPicture(PIXEL))
  writeFileSync(join(folder.folder, 'vellumate-images', `${id}.png`), 'the whole')
  library.offloadImageToDisk(id)
  expect(library.getItem(id)!.content).toBe(dataUrl('image/png', 'the whole picture'))
})

test('a library that has moved finds its pictures', () => {
  const id = addPicture(PIXEL)
  library.offloadImageToDisk(id)
  library.mergeItemMetadata(id, { imagePath: `/home/before/Vellumate/vellumate-images/${id}.png` })
  expect(library.getItem(id)!.content).toBe(PIXEL)
})

test('a path outside the folder is neither read nor removed', () => {
  const outside = join(folder.folder, 'outside.png')
  writeFileSync(outside, 'x')
  for (const imagePath of [outside, join(folder.folder, 'vellumate-images', '..', 'outside.png')]) {
    const id = addPicture('')
    library.mergeItemMetadata(id, { imagePath })
    expect(library.getItem(id)!.content).toBe('')
    library.deleteItem(id)
  }
  expect(existsSync(outside)).toBe(true)
  expect(library.offloadImageToDisk(addPicture(PIXEL, '../escaped'))).toBe(false)
})

test('the full picture of a synced clip takes the place of the small one', () => {
  const id = addPicture(dataUrl('image/png', 'small'))
  library.offloadImageToDisk(id)
  library.mergeItemMetadata(id, { storagePath: 'clips/1' })
  library.upgradeRemoteImageContent(id, dataUrl('image/png', 'full'))
  expect(library.getItem(id)).toMatchObject({ content: dataUrl('image/png', 'full') })
  expect(library.getItem(id)!.metadata).not.toHaveProperty('storagePath')

  // Nothing would lead to a file from metadata that cannot be read.
  library['store'].run("UPDATE clipboard_items SET metadata = 'enc:v1:damaged' WHERE id = ?", id)
  library.upgradeRemoteImageContent(id, dataUrl('image/png', 'fuller'))
  expect(library.getItem(id)).toMatchObject({ content: dataUrl('image/png', 'fuller'), metadata: {} })
})

test('pictures of older versions move out batch by batch', async () => {
  const progress: number[][] = []
  const follow = (done: number, total: number) => progress.push([done, total])
  library.migrateImagesToDisk(follow)
  expect(progress).toEqual([[0, 0]])

  for (let i = 0; i < 120; i++) addPicture(PIXEL)
  writeFileSync(join(folder.folder, 'vellumate-images', 'killed.png.1.part'), 'begin')
  library.upsertItem(textClip('text'))
  library.migrateImagesToDisk(follow)
  await until(() => expect(progress.length === 4).toBeTruthy())
  expect(progress.slice(1)).toEqual([
    [50, 120],
    [100, 120],
    [120, 120],
  ])
  expect(readdirSync(join(folder.folder, 'vellumate-images'))).toHaveLength(120)

  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  for (let i = 0; i < 3; i++) addPicture('no picture')
  library.migrateImagesToDisk(follow)
  await until(() => expect(warn.mock.calls.length > 0).toBeTruthy())
  expect(warn.mock.calls).toEqual([['[image-migration] stalled with 3 unmigrated inline image(s)']])
  warn.mockRestore()
})

import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { clipShelfRecency } from '../../../packages/shared/shelf-rules.ts'
import type { ClipboardDatabase } from '../clipboard-database.ts'
import { libraryFolder, PIXEL, textClip } from '../../../test/library-fixture.ts'

let folder: ReturnType<typeof libraryFolder>
let library: ClipboardDatabase
beforeEach(() => {
  folder = libraryFolder()
  library = folder.open()
})
afterEach(() => folder.remove())

const T = Date.UTC(2026, 0, 10, 12)
const MINUTE = 60_000

test('the same text copied again counts once more and moves to the front', () => {
  const first = library.upsertItem(textClip('hello', { title: 'First', createdAt: T, updatedAt: T }), T)
  library.upsertItem(textClip('other'), T + 1)
  const again = library.upsertItem(textClip('hello', { title: 'Second', sourceApp: 'Notes' }), T + 2)
  expect(again).toMatchObject({ id: first.id, copyCount: 2, createdAt: T, updatedAt: T + 2, title: 'First' })
  expect(again).toMatchObject({ sourceApp: 'Notes', metadata: { contentEventAt: T + 2 } })
  expect(library.bumpItem(first.id, T + 3)).toMatchObject({ copyCount: 3, updatedAt: T + 3, sourceApp: 'Notes' })
  expect(library.getAllItems().map(({ title }) => title)).toEqual(['First', 'other'])
})

test('a copy brings its formatting along, and one without any leaves the last', () => {
  const copied = (html?: string) =>
    library.upsertItem(textClip('word', { metadata: { ...(html && { html }) } })).metadata
  copied('<b>word</b>')
  expect(copied('<i>word</i>').html).toBe('<i>word</i>')
  expect(copied().html).toBe('<i>word</i>')
})

test('a new copy is the newest, also behind clips from a time when the clock was ahead', () => {
  const tomorrow = T + 24 * 60 * MINUTE
  const ahead = library.upsertItem(textClip('ahead'), tomorrow)
  library.upsertItem(textClip('new'), T)
  library.upsertItem(textClip('newer'), T + MINUTE)
  const texts = () => library.getAllItems().map(({ content }) => content)
  expect(texts()).toEqual(['newer', 'new', 'ahead'])
  expect(library.getAllItems().map(clipShelfRecency)).toEqual([tomorrow + 2, tomorrow + 1, tomorrow])
  library.bumpItem(ahead.id, T + 2 * MINUTE)
  expect(texts()).toEqual(['ahead', 'newer', 'new'])
})

test('a copy of what lies in the bin is a new clip; its echo from the cloud stays in the bin', () => {
  const old = library.upsertItem(textClip('gone'))
  library.softDeleteItem(old.id)
  const echo = library.upsertItem(textClip('gone', { id: 'cloud', title: 'Named elsewhere', remote: true }))
  expect(echo).toMatchObject({ id: old.id, title: 'Named elsewhere' })
  expect(library.isTrashed(old.id)).toBe(true)
  expect(library.upsertItem(textClip('gone')).id).not.toBe(old.id)
})

test('a merge from the cloud keeps the path of the picture that lies here', () => {
  const picture = { type: 'image' as const, content: PIXEL, hash: 'h', metadata: { thumbnail: PIXEL } }
  const { id } = library.upsertItem(picture)
  library.offloadImageToDisk(id)
  const metadata = { thumbnail: PIXEL, imagePath: '/Users/ann/picture.png', storagePath: 'clips/1' }
  library.upsertItem({ ...picture, content: '', metadata, title: '', remote: true })
  expect(library.getItem(id)).toMatchObject({ content: PIXEL, metadata: { storagePath: 'clips/1' } })
})

describe('a clip from the cloud', () => {
  const stored = () =>
    library.upsertItem(
      textClip('shared words', {
        createdAt: T,
        updatedAt: T,
        isPinned: true,
        copyCount: 3,
        metadata: { pageTitle: 'Page' },
      }),
      T,
    )

  test('joins both sides without losing anything', () => {
    const { id } = stored()
    const merged = library.upsertItem({
      ...textClip('', { createdAt: T - 1000, updatedAt: T + 5, copyCount: 2, sourceApp: 'Slack' }),
      hash: library.getHashForId(id)!,
      metadata: { deviceId: 'phone' },
      remote: true,
    })
    expect(merged).toMatchObject({
      id,
      content: 'shared words',
      title: 'shared words',
      preview: 'shared words',
      createdAt: T - 1000,
      updatedAt: T + 5,
      copyCount: 3,
      isPinned: true,
      sourceApp: 'Slack',
      metadata: { pageTitle: 'Page', deviceId: 'phone' },
    })
    const { search_text } = library['store'].get<{ search_text: string }>('SELECT search_text FROM clipboard_items')!
    expect(search_text).toContain('shared words')
  })

  test('that says nothing new writes nothing', () => {
    const clip = stored()
    const written = () => library['store'].get<{ n: number }>('SELECT total_changes() AS n')!.n
    const before = written()
    expect(library.upsertItem({ ...clip, remote: true })).toEqual(clip)
    expect(written()).toBe(before)
  })

  test.each([
    ['an echo of the first copy', T, { contentEventAt: T }],
    ['a copy made elsewhere long ago', T - 60 * MINUTE, {}],
  ])('leaves a clip where its last copy put it: %s', (_name, createdAt, metadata) => {
    stored()
    const now = T + 50 * MINUTE
    library.upsertItem(textClip('shared words'), now)
    const echo = textClip('shared words', { createdAt, updatedAt: createdAt, metadata, remote: true })
    for (const _delivery of [1, 2]) expect(library.upsertItem(echo).updatedAt).toBe(now)
  })

  test('puts back a clip that something other than a copy had moved forward', () => {
    const { id } = stored()
    library['store'].run('UPDATE clipboard_items SET updated_at = ? WHERE id = ?', T + 9 * 60 * MINUTE, id)
    const at = T + 2 * MINUTE
    expect(library.upsertItem(textClip('shared words', { createdAt: at, updatedAt: at, remote: true })).updatedAt).toBe(
      at,
    )
  })
})

test('a duplicate shares neither identity nor files with its original', () => {
  const { id } = library.upsertItem({ type: 'image', content: PIXEL, title: 'Shot', hash: 'dhash:00000000000000ff' })
  library.offloadImageToDisk(id)
  const copy = library.duplicateItem(id)!
  expect(copy).toMatchObject({ title: 'Shot (copy)', content: PIXEL, copyCount: 1 })
  library.deleteItem(copy.id)
  expect(library.getItem(id)!.content).toBe(PIXEL)
})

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

const columns = (id: string) =>
  library['store'].get<Record<string, unknown>>('SELECT * FROM clipboard_items WHERE id = ?', id)!

test('merged metadata keeps the other keys and brings the search columns along', () => {
  const { id } = library.upsertItem(textClip('words', { metadata: { pageTitle: 'Page', color: undefined } }))
  library.mergeItemMetadata(id, {
    caption: 'a red boat',
    entityKinds: ['phone', 'email'],
    provenance: { kind: 'chat' },
  })
  expect(library.getItem(id)!.metadata).toMatchObject({ pageTitle: 'Page', caption: 'a red boat' })
  expect(columns(id)).toMatchObject({ is_captioned: 1, entity_kinds: ',phone,email,', clip_kind: 'chat' })
  expect(columns(id).search_text).toContain('red boat')

  library.mergeItemMetadata(id, { caption: 'unseen', pageTitle: undefined }, false)
  expect(columns(id).search_text).not.toContain('unseen')
  expect(library.getItem(id)!.metadata).not.toHaveProperty('pageTitle')
})

test('metadata that cannot be read stays as it is stored', () => {
  const { id } = library.upsertItem(textClip('words'))
  library['store'].run("UPDATE clipboard_items SET metadata = 'enc:v1:another key' WHERE id = ?", id)
  library.mergeItemMetadata(id, { caption: 'x' })
  library.toggleSensitive(id)
  library.bumpItem(id)
  library.upsertItem(textClip('words'))
  expect(columns(id)).toMatchObject({ metadata: 'enc:v1:another key', copy_count: 3 })
  expect(library.getItem(id)).toMatchObject({ title: 'words', metadata: {} })
})

test('the source found later counts no copy and moves nothing', () => {
  const { id, updatedAt } = library.upsertItem(textClip('words', { sourceApp: 'Notes' }))
  expect(library.enrichSource(id, 'Slack', { sourceWindowTitle: 'general' })).toMatchObject({
    sourceApp: 'Slack',
    copyCount: 1,
    updatedAt,
  })
  expect(library.enrichSource(id, null, {})).toMatchObject({ sourceApp: 'Slack' })
  expect(library.enrichSource('gone', 'Slack', {})).toBeNull()
})

test('marks flip, and bring a clip to the front', () => {
  const { id } = library.upsertItem(textClip('old', { updatedAt: 1 }))
  library.upsertItem(textClip('new'))
  expect(library.togglePin(id, Date.now() + 1)).toMatchObject({ isPinned: true })
  expect(library.getAllItems()[0]!.id).toBe(id)
  expect(library.togglePin(id)).toMatchObject({ isPinned: false })
  expect(library.toggleFavorite('gone')).toBeNull()
})

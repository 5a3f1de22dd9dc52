import { CLIP_TYPES, type ClipboardItem, type ClipType } from '../../../packages/shared/clip.ts'
import type { Collection, Snippet } from '../../../packages/shared/search-filters.ts'
import { getItem, isLive } from '../clips/clip-reads.ts'
import { insertClip, updateClip } from '../store/clip-table.ts'
import { getCollections, insertCollection } from '../collections/collections.ts'
import { addToCollection } from '../collections/memberships.ts'
import { insertSnippet, listSnippets } from '../collections/snippets.ts'
import { isTime, recordOf, textOf, withoutWrongTimes } from '../../../packages/shared/metadata-values.ts'
import { isSmartRule } from '../../../packages/shared/smart-rules.ts'
import { hasLiveCopy, isTrashed } from '../deletion/recently-deleted.ts'
import { isRecoveryCodeClip } from '../../../packages/shared/recovery-clip.ts'
import { sealTexts } from '../store/sensitive-texts.ts'
import type { Store } from '../store/store.ts'

const VERSION = 1

/** The user's history as one file, readable without the library's key. */
export interface ExportData {
  version: number
  exportedAt: number
  /** Files of older versions have none. */
  snippets?: Snippet[]
  items: ClipboardItem[]
  collections: Collection[]
}

/** The same, its clips read one at a time: with pictures they can outgrow any memory. */
export type HistoryToWrite = Omit<ExportData, 'items'> & { items: Iterable<ClipboardItem> }

export const historyToWrite = (store: Store, now = Date.now()): HistoryToWrite => ({
  version: VERSION,
  exportedAt: now,
  snippets: listSnippets(store),
  items: exportedClips(store),
  collections: getCollections(store).filter(({ isSystem }) => !isSystem),
})

export function exportData(store: Store, now = Date.now()): ExportData {
  const history = historyToWrite(store, now)
  return { ...history, items: [...history.items] }
}

function* exportedClips(store: Store): Generator<ClipboardItem> {
  const { ids } = store.get<{ ids: string }>(`
    SELECT json_group_array(id) AS ids FROM (
      SELECT id FROM clipboard_items WHERE deleted_at IS NULL ORDER BY updated_at DESC)`)!
  for (const id of JSON.parse(ids) as string[]) {
    const clip = isLive(store, id) ? getItem(store, id) : null
    if (clip && !isRecoveryCodeClip(clip.metadata)) yield clip
  }
}

const isText = (value: unknown): value is string => typeof value === 'string'
const isTextOrNone = (value: unknown) => value === undefined || value === null || isText(value)
const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

/** Ids become file names: one that could lead out of a folder is none. */
const isPlainName = (value: unknown): value is string =>
  isText(value) && value !== '' && !/[/\\\p{Cc}]/u.test(value) && !/^\.+$/.test(value)

function readClip(value: unknown): ClipboardItem | null {
  const clip = recordOf(value)
  const fits =
    isPlainName(clip.id) &&
    CLIP_TYPES.includes(clip.type as ClipType) &&
    isText(clip.content) &&
    isText(clip.hash) &&
    [clip.preview, clip.title, clip.sourceApp].every(isTextOrNone) &&
    isNumber(clip.copyCount ?? 1)
  if (!fits) return null
  const createdAt = [clip.createdAt, clip.updatedAt].find(isTime) ?? Date.now()
  return { ...(value as ClipboardItem), createdAt, updatedAt: isTime(clip.updatedAt) ? clip.updatedAt : createdAt }
}

function readCollection(value: unknown): Collection | null {
  const collection = recordOf(value)
  const fits =
    isPlainName(collection.id) &&
    isText(collection.name) &&
    isNumber(collection.sortOrder) &&
    isTime(collection.createdAt) &&
    [undefined, 'manual', 'smart'].includes(collection.kind as undefined | string) &&
    isSmartRule(collection.rules)
  return fits ? (value as Collection) : null
}

function readSnippet(value: unknown): Snippet | null {
  const snippet = recordOf(value)
  const fits =
    isPlainName(snippet.id) &&
    isText(snippet.trigger) &&
    snippet.trigger.trim() !== '' &&
    isText(snippet.body) &&
    isTextOrNone(snippet.name) &&
    isTime(snippet.createdAt) &&
    isTime(snippet.updatedAt)
  return fits ? (value as Snippet) : null
}

/** Adds what an export holds and the library does not; returns how many clips were read. */
export function importData(store: Store, data: ExportData): number {
  const { items, collections, snippets = [] } = recordOf(data)
  if (!Array.isArray(items) || !Array.isArray(collections) || !Array.isArray(snippets)) throw new Error(NO_EXPORT)
  return store.transaction(() => {
    const added: AddedClip[] = []
    for (const collection of collections) importCollection(store, collection)
    for (const snippet of snippets) importSnippet(store, snippet)
    const count = items.filter((item) => importClip(store, item, added)).length
    fillCollections(store, added)
    return count
  })
}

const NO_EXPORT = 'This file is no Vellumate export.'

/** One entry of a list in an export, or the list itself as it begins. */
export interface HistoryEntry {
  list: string
  entry?: unknown
}

/**
 * The same for a file of any size. It is read twice: first to the end, so that one that breaks off adds nothing.
 */
export async function importHistory(store: Store, read: () => AsyncIterable<HistoryEntry[]>): Promise<number> {
  const lists = new Set<string>()
  for await (const entries of read()) for (const { list } of entries) lists.add(list)
  if (!lists.has('items') || !lists.has('collections')) throw new Error(NO_EXPORT)
  let count = 0
  const added: AddedClip[] = []
  for await (const entries of read())
    store.transaction(() => {
      for (const { list, entry } of entries)
        if (list === 'items' && importClip(store, entry, added)) count++
        else if (list === 'collections') importCollection(store, entry)
        else if (list === 'snippets') importSnippet(store, entry)
    })
  store.transaction(() => fillCollections(store, added))
  return count
}

/** A clip that the library did not have, and the collections that it was in. */
type AddedClip = Pick<ClipboardItem, 'id' | 'collectionIds'>

/** The collections stand behind the clips in a file, so their members wait for them. */
function fillCollections(store: Store, added: readonly AddedClip[]): void {
  const manual = new Set(getCollections(store).flatMap(({ id, kind }) => (kind === 'manual' ? [id] : [])))
  for (const { id, collectionIds } of added.toReversed())
    for (const collection of collectionIds) if (manual.has(collection)) addToCollection(store, collection, id)
}

function importClip(store: Store, value: unknown, added: AddedClip[]): boolean {
  const clip = readClip(value)
  if (!clip) return false
  // A path from elsewhere is never followed: the picture comes inline and gets a file of its own later.
  const { imagePath: _path, ...metadata } = withoutWrongTimes(recordOf(clip.metadata))
  const texts = { title: textOf(clip.title), preview: textOf(clip.preview) }
  const isNew = insertClip(
    store,
    {
      id: clip.id,
      type: clip.type,
      content: store.cipher.encrypt(clip.content),
      ...sealTexts(store, texts, metadata),
      is_favorite: clip.isFavorite ? 1 : 0,
      is_pinned: clip.isPinned ? 1 : 0,
      copy_count: clip.copyCount ?? 1,
      source_app: clip.sourceApp ?? null,
      created_at: clip.createdAt,
      updated_at: clip.updatedAt,
      hash: clip.hash,
    },
    { ignore: true },
  )
  if (isNew && Array.isArray(clip.collectionIds) && clip.collectionIds.length > 0)
    added.push({ id: clip.id, collectionIds: clip.collectionIds })
  // After a cleared history, the import is what brings it back.
  if (!isNew && isTrashed(store, clip.id) && !hasLiveCopy(store, clip.id))
    updateClip(store, clip.id, { deleted_at: null })
  return true
}

function importCollection(store: Store, value: unknown): void {
  const collection = readCollection(value)
  if (!collection) return
  const { kind = 'manual', rules = null } = collection
  insertCollection(store, { ...collection, isSystem: false, kind, rules, enabled: true })
}

function importSnippet(store: Store, value: unknown): void {
  const snippet = readSnippet(value)
  if (snippet) insertSnippet(store, snippet)
}

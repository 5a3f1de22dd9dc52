import { CLIP_TYPES, type ClipboardItem, type ClipType } from '../../../packages/shared/clip.ts'
import type { Collection } from '../../../packages/shared/search-filters.ts'
import { getItem, isLive } from '../clips/clip-reads.ts'
import { insertClip, updateClip } from '../store/clip-table.ts'
import { getCollections, insertCollection } from '../collections/collections.ts'
import { isTime, recordOf, textOf, withoutWrongTimes } from '../../../packages/shared/metadata-values.ts'
import { isSmartRule } from '../../../packages/shared/smart-rules.ts'
import { hasLiveCopy, isTrashed } from '../deletion/recently-deleted.ts'
import { isRecoveryCodeClip } from '../../../packages/shared/recovery-clip.ts'
import { sealTexts } from '../store/sensitive-texts.ts'
import type { Store } from '../store/store.ts'

const VERSION = 1
const MOST_ITEMS = 100_000

/** The user's history as one file, readable without the library's key. */
export interface ExportData {
  version: number
  exportedAt: number
  items: ClipboardItem[]
  collections: Collection[]
}

/** The same, its clips read one at a time: with pictures they can outgrow any memory. */
export type HistoryToWrite = Omit<ExportData, 'items'> & { items: Iterable<ClipboardItem> }

export const historyToWrite = (store: Store, now = Date.now()): HistoryToWrite => ({
  version: VERSION,
  exportedAt: now,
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
      SELECT id FROM clipboard_items WHERE deleted_at IS NULL ORDER BY updated_at DESC LIMIT ${MOST_ITEMS})`)!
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

/** Adds what an export holds and the library does not; returns how many clips were read. */
export function importData(store: Store, data: ExportData): number {
  const { items, collections } = recordOf(data)
  if (!Array.isArray(items) || !Array.isArray(collections)) throw new Error(NO_EXPORT)
  return store.transaction(() => {
    for (const collection of collections) importCollection(store, collection)
    return items.filter((item) => importClip(store, item)).length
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
  for await (const entries of read())
    store.transaction(() => {
      for (const { list, entry } of entries)
        if (list === 'items' && importClip(store, entry)) count++
        else if (list === 'collections') importCollection(store, entry)
    })
  return count
}

function importClip(store: Store, value: unknown): boolean {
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

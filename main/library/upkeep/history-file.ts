import { CLIP_TYPES, type ClipboardItem, type ClipType } from '../../../packages/shared/clip.ts'
import type { Collection } from '../../../packages/shared/search-filters.ts'
import { getAllItems } from '../clips/clip-reads.ts'
import { insertClip, updateClip } from '../store/clip-table.ts'
import { getCollections, insertCollection } from '../collections/collections.ts'
import { resolveImageContent } from '../clips/image-files.ts'
import { isTime, recordOf, textOf, withoutWrongTimes } from '../clips/metadata-values.ts'
import { isSmartRule } from '../clips/smart-collections.ts'
import { hasLiveCopy, isTrashed } from '../deletion/recently-deleted.ts'
import { isRecoveryCodeClip } from '../clips/recovery-clip.ts'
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

export function exportData(store: Store, now = Date.now()): ExportData {
  return {
    version: VERSION,
    exportedAt: now,
    items: getAllItems(store, MOST_ITEMS)
      .filter(({ metadata }) => !isRecoveryCodeClip(metadata))
      .map((item) => ({ ...item, content: resolveImageContent(store, item) })),
    collections: getCollections(store).filter(({ isSystem }) => !isSystem),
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

/** Adds what an export holds and the library does not; answers how many clips were read. */
export function importData(store: Store, data: ExportData): number {
  const { items, collections } = recordOf(data)
  if (!Array.isArray(items) || !Array.isArray(collections)) throw new Error('This file is no Vellumate export.')
  return store.transaction(() => {
    let read = 0
    for (const clip of items.map(readClip)) {
      if (!clip) continue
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
      read++
    }
    for (const collection of collections.map(readCollection))
      if (collection)
        insertCollection(store, {
          ...collection,
          isSystem: false,
          kind: collection.kind ?? 'manual',
          rules: collection.rules ?? null,
          enabled: true,
        })
    return read
  })
}

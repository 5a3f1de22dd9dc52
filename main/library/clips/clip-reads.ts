import { setImmediate as nextTurn } from 'node:timers/promises'
import { RECOVERY_CLIP_ID } from '../../../packages/shared/recovery-clip.ts'
import { UNPROVEN } from '../../../packages/shared/unproven-clips.ts'
import type { ClipboardItem, ClipboardLightItem, ClipboardListItem, ClipFlags } from '../../../packages/shared/clip.ts'
import {
  collectionIdsForHash,
  type FlagColumns,
  flagsOfRow,
  ITEM_COLUMNS,
  itemOfRow,
  LIGHT_COLUMNS,
  parseMetadata,
  rowsToRecords,
  rowToItem,
  rowToLightItem,
  rowToListItem,
  type ClipRow,
} from './clip-records.ts'
import { CARD_COLUMNS } from '../store/clip-table.ts'
import { resolveImageContent } from './image-files.ts'
import { countSmart } from './smart-collections.ts'
import type { SqlValue, Store } from '../store/store.ts'

const items = (store: Store, where: string, ...values: SqlValue[]): ClipboardItem[] =>
  rowsToRecords(
    store,
    store.all<ClipRow>(`SELECT ${ITEM_COLUMNS} FROM clipboard_items WHERE ${where}`, ...values),
    rowToItem,
  )

/** The tray menu's list. */
export const getRecentLightItems = (store: Store, limit = 15): ClipboardLightItem[] =>
  store
    .all<ClipRow>(
      `SELECT ${LIGHT_COLUMNS} FROM clipboard_items WHERE deleted_at IS NULL
       ORDER BY is_pinned DESC, updated_at DESC LIMIT ?`,
      limit,
    )
    .map((row) => rowToLightItem(store, row))

/** A place in the history, for going on behind it. Without an id, clips of that very time are still to come. */
export interface PlaceInHistory {
  at: number
  id?: string
}
const BEHIND =
  'deleted_at IS NULL AND (updated_at, rowid) < (?, coalesce((SELECT rowid FROM clipboard_items WHERE id = ?), 1e18))'
const NEWEST_FIRST = 'ORDER BY updated_at DESC, rowid DESC LIMIT ?'

/** The next clips behind a place, newest use first. */
export const getItemsBefore = (store: Store, { at, id = '' }: PlaceInHistory, limit: number) =>
  items(store, `${BEHIND} ${NEWEST_FIRST}`, at, id, limit)

/** The same of those that were used after a time, old ones included. */
export const getItemsUsedSince = (store: Store, after: number, { at, id = '' }: PlaceInHistory, limit: number) =>
  items(store, `${BEHIND} AND updated_at > ? ${NEWEST_FIRST}`, at, id, after, limit)

export const getAllItems = (store: Store, limit = 10_000) =>
  items(store, 'deleted_at IS NULL ORDER BY updated_at DESC LIMIT ?', limit)

export const getCaptionedImages = (store: Store) =>
  items(store, "deleted_at IS NULL AND type = 'image' AND is_captioned = 1 ORDER BY updated_at DESC")

/** The next clips whose content can be too large for their document, those in the bin among them, in the order of their ids. */
export const getLargeItems = (store: Store, afterId: string, limit: number) =>
  items(store, "type IN ('file', 'image') AND id > ? ORDER BY id LIMIT ?", afterId, limit)

const FILE_ITEMS_AT_ONCE = 50

/**
 * Live file clips, or with `bin` also those in Recently Deleted. Some at a time: all files of a large library take tenths
 * of a second. Listed beforehand, none is left out that the user pastes or restores meanwhile.
 */
export async function* eachFileItem(store: Store, { bin = false } = {}): AsyncGenerator<ClipboardItem> {
  const rowids = store.statement("SELECT rowid FROM clipboard_items WHERE type = 'file'").pluck().all()
  for (let from = 0; from < rowids.length && store.db.open; from += FILE_ITEMS_AT_ONCE) {
    const page = JSON.stringify(rowids.slice(from, from + FILE_ITEMS_AT_ONCE))
    const there = `type = 'file' AND (? OR deleted_at IS NULL)`
    yield* items(store, `rowid IN (SELECT value FROM json_each(?)) AND ${there}`, page, Number(bin))
    await nextTurn()
  }
}

/** Live or in the bin; a picture comes back from its file. */
export function getItem(store: Store, id: string): ClipboardItem | null {
  const row = store.get<ClipRow>(`SELECT ${CARD_COLUMNS} FROM clipboard_items WHERE id = ?`, id)
  if (!row) return null
  const item = itemOfRow(store, row)
  return { ...item, content: resolveImageContent(store, item) }
}

/** Live or in the bin; pictures stay in their files. */
export const getItemsByIds = (store: Store, ids: readonly string[]) =>
  ids.length === 0 ? [] : items(store, 'id IN (SELECT value FROM json_each(?))', JSON.stringify(ids))

export function getItemByHash(store: Store, hash: string): ClipboardItem | null {
  const row = store.get<{ id: string }>('SELECT id FROM clipboard_items WHERE hash = ? AND deleted_at IS NULL', hash)
  return row ? getItem(store, row.id) : null
}

/** The metadata of a live clip, without reading its content. */
export function getMetadataByHash(store: Store, hash: string): Pick<ClipboardItem, 'createdAt' | 'metadata'> | null {
  const row = store.get<{ created_at: number; metadata: string }>(
    'SELECT created_at, metadata FROM clipboard_items WHERE hash = ? AND deleted_at IS NULL',
    hash,
  )
  return row ? { createdAt: row.created_at, metadata: parseMetadata(store, row.metadata) } : null
}

/** One card, without its content. */
export function getListItem(store: Store, id: string): ClipboardListItem | null {
  const row = store.get<ClipRow>(`SELECT ${LIGHT_COLUMNS} FROM clipboard_items WHERE id = ?`, id)
  return row ? rowToListItem(store, row, collectionIdsForHash(store, row.hash)) : null
}

/** A live clip's card, without its content. */
export function getListItemByHash(store: Store, hash: string): ClipboardListItem | null {
  const row = store.get<{ id: string }>('SELECT id FROM clipboard_items WHERE hash = ? AND deleted_at IS NULL', hash)
  return row ? getListItem(store, row.id) : null
}

/** Live clips that are pinned or favourites. */
export const getFlaggedClips = (store: Store): ({ id: string; hash: string } & ClipFlags)[] =>
  store
    .all<{ id: string; hash: string } & FlagColumns>(
      `SELECT id, hash, is_pinned, is_favorite FROM clipboard_items INDEXED BY idx_items_live
       WHERE deleted_at IS NULL AND (is_pinned = 1 OR is_favorite = 1)`,
    )
    .map(({ id, hash, ...flags }) => ({ id, hash, ...flagsOfRow(flags) }))

export const hasItemWithHash = (store: Store, hash: string): boolean =>
  !!store.get('SELECT 1 FROM clipboard_items WHERE hash = ? AND deleted_at IS NULL', hash)

/** In the library, and not in Recently Deleted. */
export const isLive = (store: Store, id: string): boolean =>
  !!store.get('SELECT 1 FROM clipboard_items WHERE id = ? AND deleted_at IS NULL', id)

export const getAllItemIds = (store: Store): string[] =>
  store.all<{ id: string }>('SELECT id FROM clipboard_items').map(({ id }) => id)

/** The same some at a time. Fails when the library is closed meanwhile: a caller that got only some would take the others for gone. */
export async function* eachItemId(store: Store): AsyncGenerator<string> {
  for (let last = ''; ; await nextTurn()) {
    const page = store.all<{ id: string }>('SELECT id FROM clipboard_items WHERE id > ? ORDER BY id LIMIT 1000', last)
    for (const { id } of page) yield (last = id)
    if (page.length === 0) return
  }
}

export const countActiveItems = (store: Store) => countSmart(store, {})

/** The clips behind the numbered quick-paste shortcuts, whole: those that `mayPasteUnseen` allows. */
export function getQuickPasteItems(store: Store, source: string, limit = 10): ClipboardItem[] {
  const flag = { pinned: ' AND is_pinned = 1', favorites: ' AND is_favorite = 1' }[source] ?? ''
  return store
    .all<{ id: string }>(
      `SELECT id FROM clipboard_items WHERE deleted_at IS NULL AND id NOT LIKE '${RECOVERY_CLIP_ID}%'
         AND hash NOT LIKE '${UNPROVEN}%'${flag}
       ORDER BY updated_at DESC LIMIT ?`,
      limit,
    )
    .flatMap(({ id }) => getItem(store, id) ?? [])
}

export const getStats = (store: Store) =>
  store.get<{ totalItems: number; totalCollections: number }>(`
    SELECT (SELECT coalesce(sum(count), 0) FROM clip_counts) AS totalItems,
      (SELECT count(*) FROM collections WHERE is_system = 0) AS totalCollections`)!

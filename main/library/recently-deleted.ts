import type { ClipboardItem, ClipType } from '../../packages/shared/clip.ts'
import type { RecentlyDeletedItem } from '../../packages/shared/search-filters.ts'
import { getItem } from './clip-reads.ts'
import { eraseClips, type ErasedClip } from './erase-clips.ts'
import { scheduleIndexUpkeep } from './full-text-index.ts'
import { openTexts, type SealedTexts } from './sensitive-texts.ts'
import type { SqlValue, Store } from './store.ts'

const DAY_MS = 24 * 60 * 60 * 1000
/** Two devices' clocks differ: a copy this much younger than a delete may still be the one that was deleted. */
const TOMBSTONE_CLOCK_SLACK_MS = 10 * 60 * 1000

/** What the user keeps on purpose: no clear, no delete from elsewhere and no retention takes it. */
const UNPROTECTED = 'is_pinned = 0 AND is_favorite = 0'
const NO_LIVE_COPY =
  'NOT EXISTS (SELECT 1 FROM clipboard_items AS live WHERE live.hash = ? AND live.deleted_at IS NULL)'

const changedIds = (store: Store, sql: string, ...values: SqlValue[]) =>
  store.all<{ id: string }>(`${sql} RETURNING id`, ...values).map(({ id }) => id)

/** Moves clips to Recently Deleted, pinned ones too: the user asked for these very clips. */
export function softDeleteItems(store: Store, ids: readonly string[], now = Date.now()): void {
  store.run(
    'UPDATE clipboard_items SET deleted_at = ? WHERE deleted_at IS NULL AND id IN (SELECT value FROM json_each(?))',
    now,
    JSON.stringify(ids),
  )
}

/** The local half of Clear history; a clip pinned while the question was open stays. */
export const trashRowsForClear = (store: Store, ids: readonly string[], at = Date.now()): string[] =>
  changedIds(
    store,
    `UPDATE clipboard_items SET deleted_at = ?
     WHERE deleted_at IS NULL AND ${UNPROTECTED} AND id IN (SELECT value FROM json_each(?))`,
    at,
    JSON.stringify(ids),
  )

/** A delete made on another device. A copy made here well after it stays. */
export const trashItemsByHash = (store: Store, hash: string, at = Date.now()): string[] =>
  hash
    ? changedIds(
        store,
        `UPDATE clipboard_items SET deleted_at = ?
         WHERE hash = ? AND deleted_at IS NULL AND ${UNPROTECTED} AND updated_at <= ?`,
        at,
        hash,
        at + TOMBSTONE_CLOCK_SLACK_MS,
      )
    : []

export function listRecentlyDeletedLocal(store: Store): RecentlyDeletedItem[] {
  return store
    .all<SealedTexts & { id: string; type: ClipType; hash: string; deleted_at: number }>(
      `SELECT id, type, title, preview, metadata, hash, deleted_at FROM clipboard_items
       WHERE deleted_at IS NOT NULL ORDER BY deleted_at DESC, updated_at DESC`,
    )
    .map((row) => {
      const clip = openTexts(store, row)
      const { title, preview } = clip ?? row
      const sensitive = !!clip?.metadata.sensitive
      return { id: row.id, type: row.type, title, preview, deletedAt: row.deleted_at, sensitive, hash: row.hash }
    })
}

export const isTrashed = (store: Store, id: string): boolean =>
  !!store.get('SELECT 1 FROM clipboard_items WHERE id = ? AND deleted_at IS NOT NULL', id)

export const hasOnlyDeletedItemWithHash = (store: Store, hash: string): boolean =>
  !!hash && !!store.get(`SELECT 1 FROM clipboard_items WHERE hash = ? AND ${NO_LIVE_COPY}`, hash, hash)

export const listLiveClipFlags = (store: Store) =>
  store
    .all<{ id: string; hash: string; is_pinned: number; is_favorite: number }>(
      'SELECT id, hash, is_pinned, is_favorite FROM clipboard_items WHERE deleted_at IS NULL',
    )
    .map(({ id, hash, ...flags }) => ({
      id,
      hash,
      isPinned: flags.is_pinned === 1,
      isFavorite: flags.is_favorite === 1,
    }))

export const liveHashes = (store: Store): Set<string> =>
  new Set(
    store
      .all<{ hash: string }>("SELECT hash FROM clipboard_items WHERE deleted_at IS NULL AND hash <> ''")
      .map(({ hash }) => hash),
  )

export function restoreDeletedItemLocal(store: Store, id: string): ClipboardItem | null {
  store.run('UPDATE clipboard_items SET deleted_at = NULL WHERE id = ?', id)
  return getItem(store, id)
}

/** Brings back the newest trashed copy of a content that has no live one. */
const reviveNewest = (store: Store, hash: string, condition = '1', ...values: SqlValue[]): string[] =>
  hash
    ? changedIds(
        store,
        `UPDATE clipboard_items SET deleted_at = NULL WHERE rowid = (
           SELECT rowid FROM clipboard_items WHERE hash = ? AND deleted_at IS NOT NULL AND ${condition}
           ORDER BY updated_at DESC LIMIT 1
         ) AND ${NO_LIVE_COPY}`,
        hash,
        ...values,
        hash,
      )
    : []

export const restoreDeletedByHash = (store: Store, hash: string) => reviveNewest(store, hash)

/** Another device used the content after it was deleted here; an older echo leaves the bin alone. */
export const reviveTrashedByHash = (store: Store, hash: string, remoteUpdatedAt: number) =>
  Number.isFinite(remoteUpdatedAt) ? reviveNewest(store, hash, 'deleted_at < ?', remoteUpdatedAt) : []

/** Another device keeps the content on purpose: then it must not be purged from the bin here. */
export const reviveTrashedForKeep = (store: Store, hash: string) => reviveNewest(store, hash, UNPROTECTED)

/** Restores every content once; older copies of it stay in the bin. */
export const restoreAllTrashedLocal = (store: Store): string[] =>
  changedIds(
    store,
    `UPDATE clipboard_items SET deleted_at = NULL WHERE rowid IN (
       SELECT rowid FROM (
         SELECT rowid, row_number() OVER (PARTITION BY hash ORDER BY updated_at DESC) AS place
         FROM clipboard_items INDEXED BY idx_items_trashed
         WHERE deleted_at IS NOT NULL
           AND NOT EXISTS (SELECT 1 FROM clipboard_items AS live WHERE live.hash = clipboard_items.hash AND live.deleted_at IS NULL)
       ) WHERE place = 1
     )`,
  )

const clipsWhere = (store: Store, where: string, ...values: SqlValue[]) =>
  store.all<ErasedClip>(`SELECT id, hash FROM clipboard_items WHERE ${where}`, ...values)

/** The user wants these gone for good: the index must not go on naming their words. */
function eraseForUser(store: Store, clips: readonly ErasedClip[]): string[] {
  if (clips.length > 0) scheduleIndexUpkeep(store, true)
  return eraseClips(store, clips)
}

export function purgeDeletedItemLocal(store: Store, id: string): void {
  eraseForUser(store, clipsWhere(store, 'id = ?', id))
}

export const purgeDeletedByHash = (store: Store, hash: string): string[] =>
  hash ? eraseForUser(store, clipsWhere(store, 'hash = ? AND deleted_at IS NOT NULL', hash)) : []

export const purgeAllDeletedLocal = (store: Store): string[] =>
  eraseForUser(store, clipsWhere(store, 'deleted_at IS NOT NULL'))

export const purgeExpiredDeletedLocal = (store: Store, retentionDays: number, now = Date.now()): string[] =>
  eraseClips(store, clipsWhere(store, 'deleted_at < ?', now - retentionDays * DAY_MS))

/** The account's history was wiped: everything goes that is not kept on purpose, the bin included. */
export const clearHistoryKeepingPinned = (store: Store): string[] => eraseClips(store, clipsWhere(store, UNPROTECTED))

/** Erases one clip at once, and its content's memberships even where another copy is live. */
export function deleteItem(store: Store, id: string): void {
  eraseClips(store, clipsWhere(store, 'id = ?', id), { everyMembership: true })
}

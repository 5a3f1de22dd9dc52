import { LONG_TEXT } from '../../../packages/shared/list-item.ts'
import { MASK } from '../../../packages/shared/sensitive-content.ts'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ClipboardItem, ClipFlags, ClipType } from '../../../packages/shared/clip.ts'
import type { RecentlyDeletedItem } from '../../../packages/shared/search-filters.ts'
import { type FlagColumns, flagsOfRow } from '../clips/clip-records.ts'
import { isLookAlikeKey } from '../../../packages/shared/image-identity.ts'
import { changedClips, changeInBulk, clipsWhere, isExact, UNPROTECTED } from './bulk-changes.ts'
import { mayErase } from './clock-leap.ts'
import { getItem } from '../clips/clip-reads.ts'
import { eraseClips, type ErasedClip, type Erasure } from './erase-clips.ts'
import { updateClip } from '../store/clip-table.ts'
import { scheduleIndexUpkeep } from '../store/full-text-index.ts'
import { isRepaired } from '../store/repairs.ts'
import { openTexts, type SealedTexts } from '../store/sensitive-texts.ts'
import { inSlices } from '../store/slices.ts'
import type { SqlValue, Store } from '../store/store.ts'

const DAY_MS = 24 * 60 * 60 * 1000

/** Trashed clips can be restored for so long. */
export const RECENTLY_DELETED_DAYS = 30
/** At least so long, whenever the deletion was. */
const RESTORABLE_DAYS = 7

const noLiveCopy = (column: 'hash' | 'id') =>
  `NOT EXISTS (SELECT 1 FROM clipboard_items AS live WHERE live.${column} = ? AND live.deleted_at IS NULL)`
const NO_LIVE_COPY = noLiveCopy('hash')

/** What another device's clip is called here: by its content, except for old pictures, whose key others can share. */
const nameOf = (hash: string, id: string) =>
  isLookAlikeKey(hash) && id ? (['id', id] as const) : (['hash', hash] as const)

const changedIds = (store: Store, sql: string, ...values: SqlValue[]) =>
  changedClips(store, sql, ...values).map(({ id }) => id)

/** Moves clips to Recently Deleted, pinned ones too: the user asked for these very clips. */
export function softDeleteItems(store: Store, ids: readonly string[], now = Date.now()): void {
  const listed = JSON.stringify(ids)
  store.run(
    `DELETE FROM known_deletions WHERE name IN (
       SELECT hash FROM clipboard_items WHERE deleted_at IS NULL AND id IN (SELECT value FROM json_each(?)))`,
    listed,
  )
  const chosen = 'deleted_at IS NULL AND id IN (SELECT value FROM json_each(?))'
  const longOnes = `SELECT id FROM clipboard_items WHERE ${chosen} AND octet_length(content) >= ${LONG_TEXT}`
  store.transaction(() => {
    // Together with the others, their texts would be written again.
    for (const { id } of store.all<{ id: string }>(longOnes, listed)) updateClip(store, id, { deleted_at: now })
    store.run(`UPDATE clipboard_items SET deleted_at = ? WHERE ${chosen}`, now, listed)
  })
}

const lastUse = (store: Store): number =>
  store.get<{ newest: number | null }>('SELECT max(updated_at) AS newest FROM clipboard_items')!.newest ?? 0

/** The local half of Clear history; a clip that is pinned or used again before it is reached stays. */
export async function trashRowsForClear(store: Store, ids: readonly string[], at = Date.now()): Promise<string[]> {
  const moved = await changeInBulk(store, 'clear', { at, until: lastUse(store) }, ids)
  return moved.map(({ id }) => id)
}

interface ToldDeletion {
  /** The clip's in the cloud. */
  id?: string
  /** The latest last use of the clips that it is for. */
  until?: number
  /** Names the last use before the deletion, as far as that is known. */
  use?: string
  /** When it came into Recently Deleted, if that is not the time of the deletion. */
  binnedAt?: number
}

/**
 * A deletion that the cloud tells of, which is carried out once: what is live although this very deletion was carried out
 * is a newer copy.
 */
export function trashItemsByHash(
  store: Store,
  hash: string,
  at = Date.now(),
  { id = '', until = Infinity, use = '', binnedAt = at }: ToldDeletion = {},
): string[] {
  const [column, name] = nameOf(hash, id)
  if (!name || isCarriedOut(store, name, at, use)) return []
  const now = Date.now()
  // News of an old deletion must not be the end of a clip that nobody could restore here; nor is any from the future.
  const trashedAt = Math.min(now, Math.max(binnedAt, now - (RECENTLY_DELETED_DAYS - RESTORABLE_DAYS) * DAY_MS))
  return changedIds(
    store,
    `UPDATE clipboard_items SET deleted_at = ? WHERE ${column} = ? AND deleted_at IS NULL AND updated_at <= ?`,
    trashedAt,
    name,
    Math.min(until, Number.MAX_SAFE_INTEGER),
  )
}

const knownDeletion = (store: Store, name: string) =>
  store.get<{ at: number; use: string }>('SELECT at, use FROM known_deletions WHERE name = ?', name)

/** When the account last deleted a content, as far as it told; null when never. */
export const getToldDeletion = (store: Store, hash: string): number | null => knownDeletion(store, hash)?.at ?? null

/** Whether this deletion of the content was heard of before; from now on it was. */
function isCarriedOut(store: Store, name: string, at: number, use: string): boolean {
  if (knownDeletion(store, name)?.at === at) return true
  store.run('INSERT OR REPLACE INTO known_deletions (name, at, use) VALUES (?, ?, ?)', name, at, use)
  return false
}

type BinRow = SealedTexts & { id: string; type: ClipType; hash: string; deleted_at: number }

/** The bin, newest first, or a part of it. Only sensitive clips have to be unsealed. */
export function listRecentlyDeletedLocal(store: Store, limit = -1, offset = 0): RecentlyDeletedItem[] {
  const metadata = isRepaired(store, 'sensitive-texts')
    ? `CASE title WHEN '${MASK}' THEN metadata ELSE '' END`
    : 'metadata'
  return store
    .all<BinRow>(
      `SELECT id, type, title, preview, ${metadata} AS metadata, hash, deleted_at FROM clipboard_items
       WHERE deleted_at IS NOT NULL ORDER BY deleted_at DESC, updated_at DESC LIMIT ? OFFSET ?`,
      limit,
      offset,
    )
    .map((row) => {
      const clip = openTexts(store, row)
      const { title, preview } = clip ?? row
      const sensitive = !!clip?.metadata.sensitive
      return { id: row.id, type: row.type, title, preview, deletedAt: row.deleted_at, sensitive, hash: row.hash }
    })
}

const LISTED_AT_ONCE = 300

/** The same a part at a time: the bin can hold a whole history. */
export async function* eachRecentlyDeleted(store: Store): AsyncGenerator<RecentlyDeletedItem> {
  for (let offset = 0; store.db.open; offset += LISTED_AT_ONCE) {
    const part = listRecentlyDeletedLocal(store, LISTED_AT_ONCE, offset)
    yield* part
    if (part.length < LISTED_AT_ONCE) return
    await nextTurn()
  }
}

export const countRecentlyDeleted = (store: Store): number =>
  store.get<{ count: number }>('SELECT coalesce(sum(count), 0) AS count FROM clip_counts WHERE NOT is_live')!.count

export const isTrashed = (store: Store, id: string): boolean =>
  !!store.get('SELECT 1 FROM clipboard_items WHERE id = ? AND deleted_at IS NOT NULL', id)

/** Whether the content of a clip is there in another, live one. */
export const hasLiveCopy = (store: Store, id: string): boolean =>
  !!store.get(
    `SELECT 1 FROM clipboard_items AS clip JOIN clipboard_items AS live ON live.hash = clip.hash
     WHERE clip.id = ? AND live.id <> clip.id AND live.deleted_at IS NULL AND ${isExact('clip.hash')}`,
    id,
  )

export const hasOnlyDeletedItemWithHash = (store: Store, hash: string): boolean =>
  !!hash && !!store.get(`SELECT 1 FROM clipboard_items WHERE hash = ? AND ${NO_LIVE_COPY}`, hash, hash)

/** What a content was marked as when it was deleted; nothing where the bin does not have it. */
export function getTrashedFlags(store: Store, hash: string): Partial<ClipFlags> {
  const row = store.get<FlagColumns>(
    `SELECT is_pinned, is_favorite FROM clipboard_items WHERE hash = ? AND deleted_at IS NOT NULL
     ORDER BY updated_at DESC LIMIT 1`,
    hash,
  )
  return row ? flagsOfRow(row) : {}
}

type FlaggedClip = { id: string; hash: string } & ClipFlags

const PAGE = 200

/** Live clips used before a time, the one used longest ago first. */
export function* readLiveClipFlags(store: Store, before = Infinity): Generator<void, FlaggedClip[]> {
  const clips = new Map<string, FlaggedClip>()
  for (let from = Number.MIN_SAFE_INTEGER, limit = PAGE; ;) {
    const page = store.all<{ id: string; hash: string; updated_at: number } & FlagColumns>(
      `SELECT id, hash, is_pinned, is_favorite, updated_at FROM clipboard_items INDEXED BY idx_items_live
       WHERE deleted_at IS NULL AND updated_at >= ? AND updated_at < ? ORDER BY updated_at LIMIT ?`,
      from,
      before,
      limit,
    )
    for (const { id, hash, ...flags } of page) clips.set(id, { id, hash, ...flagsOfRow(flags) })
    if (page.length < limit) return [...clips.values()]
    const last = page.at(-1)!.updated_at
    limit = last === from ? limit * 2 : PAGE // Imported clips can share one time.
    from = last
    yield
  }
}

/**
 * Every live clip, the one used longest ago first: cleared in this order, the newest ones, which an open shelf shows,
 * go last and together.
 */
export const listLiveClipFlags = async (store: Store): Promise<FlaggedClip[]> =>
  (await inSlices(store, readLiveClipFlags(store))) ?? []

export const liveHashes = (store: Store): Set<string> =>
  new Set(
    store
      .all<{ hash: string }>("SELECT hash FROM clipboard_items WHERE deleted_at IS NULL AND hash <> ''")
      .map(({ hash }) => hash),
  )

export function restoreDeletedItemLocal(store: Store, id: string): ClipboardItem | null {
  updateClip(store, id, { deleted_at: null })
  return getItem(store, id)
}

/** Brings back the newest trashed copy of a content that has no live one. */
function reviveNewest(
  store: Store,
  [column, name]: ReturnType<typeof nameOf>,
  condition = '1',
  ...values: SqlValue[]
): string[] {
  if (!name) return []
  return changedIds(
    store,
    `UPDATE clipboard_items SET deleted_at = NULL WHERE rowid = (
       SELECT rowid FROM clipboard_items WHERE ${column} = ? AND deleted_at IS NOT NULL AND ${condition}
       ORDER BY updated_at DESC LIMIT 1
     ) AND ${noLiveCopy(column)}`,
    name,
    ...values,
    name,
  )
}

export const restoreDeletedByHash = (store: Store, hash: string, id = '') => reviveNewest(store, nameOf(hash, id))

/**
 * The account has a clip that is in the bin here: it comes back when that is news. `use` names its last use, and `at` is
 * the time of that; an older echo leaves the bin alone.
 */
export function reviveTrashedByHash(
  store: Store,
  hash: string,
  { at, use = '' }: { at: number; use?: string },
  id = '',
): string[] {
  const [column, name] = nameOf(hash, id)
  const known = knownDeletion(store, name)
  const last = store.get<{ at: number | null }>(
    `SELECT max(deleted_at) AS at FROM clipboard_items WHERE ${column} = ?`,
    name,
  )
  const isNews = known && use ? known.use !== use : (known?.at ?? last?.at ?? Infinity) < at
  return isNews ? reviveNewest(store, [column, name]) : []
}

/** Another device keeps the content on purpose: then it must not be purged from the bin here. */
export const reviveTrashedForKeep = (store: Store, hash: string, id = '') =>
  reviveNewest(store, nameOf(hash, id), UNPROTECTED)

/** What was deleted before a time, newest first. */
function* binIds(store: Store, before: number): Generator<void, string[]> {
  const { rows } = store.get<{ rows: string }>(
    `SELECT json_group_array(rowid) AS rows FROM (
       SELECT rowid FROM clipboard_items WHERE deleted_at < ? ORDER BY deleted_at DESC, updated_at DESC)`,
    before,
  )!
  const rowids = JSON.parse(rows) as number[]
  const ids: string[] = []
  for (let from = 0; from < rowids.length; from += PAGE) {
    yield
    const clips = store.all<{ id: string }>(
      'SELECT clip.id FROM json_each(?) AS place JOIN clipboard_items AS clip ON clip.rowid = place.value',
      JSON.stringify(rowids.slice(from, from + PAGE)),
    )
    for (const { id } of clips) ids.push(id)
  }
  return ids
}

async function changeBin(store: Store, change: 'restore' | 'empty' | 'expire', before: number): Promise<string[]> {
  const changed = await changeInBulk(store, change, { until: before - 1 }, binIds(store, before))
  return changed.map(({ id }) => id)
}

/** What is deleted from now on has nothing to do with a change of the whole bin. */
function endOfBin(store: Store): number {
  const { newest } = store.get<{ newest: number | null }>(
    'SELECT max(deleted_at) AS newest FROM clipboard_items WHERE deleted_at IS NOT NULL',
  )!
  return (newest ?? 0) + 1
}

/** Restores every content once; older copies of it stay in the bin. */
export const restoreAllTrashedLocal = (store: Store) => changeBin(store, 'restore', endOfBin(store))
export const purgeAllDeletedLocal = (store: Store) => changeBin(store, 'empty', endOfBin(store))
export const purgeExpiredDeletedLocal = async (
  store: Store,
  retentionDays = RECENTLY_DELETED_DAYS,
  now = Date.now(),
): Promise<string[]> => (mayErase(store, now) ? changeBin(store, 'expire', now - retentionDays * DAY_MS) : [])

/** The user wants these gone for good: the index must not go on naming their words. */
function eraseForUser(store: Store, clips: readonly ErasedClip[], how?: Erasure): string[] {
  if (clips.length > 0) scheduleIndexUpkeep(store, true)
  return eraseClips(store, clips, how)
}

export function purgeDeletedItemLocal(store: Store, id: string): void {
  eraseForUser(store, clipsWhere(store, 'id = ?', id))
}

/** A look-alike key is no content: different pictures share it, and what is erased is gone. */
export const purgeDeletedByHash = (
  store: Store,
  hash: string,
  until = Number.MAX_SAFE_INTEGER,
  how?: Erasure,
): string[] =>
  hash && !isLookAlikeKey(hash)
    ? eraseForUser(store, clipsWhere(store, 'hash = ? AND deleted_at <= ?', hash, until), how)
    : []

/** Erases one clip at once, and its content's memberships even where another copy is live. */
export function deleteItem(store: Store, id: string): void {
  eraseClips(store, clipsWhere(store, 'id = ?', id), { memberships: 'all' })
}

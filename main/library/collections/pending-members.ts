import type { ClipboardListItem, ClipType } from '../../../packages/shared/clip.ts'
import { ghostClipboardItemFromMembership } from '../../../packages/shared/cloud-clips.ts'
import {
  SYSTEM_COLLECTIONS,
  type CollectionMembership,
  type SearchFilters,
} from '../../../packages/shared/search-filters.ts'
import type { Store } from '../store/store.ts'

interface PendingRow {
  item_hash: string
  sort_order: number
  title: string | null
  preview: string | null
  item_type: ClipType | null
  device_name: string | null
  size_bytes: number | null
  transfer_loaded: number | null
  transfer_total: number | null
}

/** Members of a collection that came from another device before their clips did, last added first. */
export function listPendingMemberships(store: Store, collectionId: string): CollectionMembership[] {
  const rows = store.all<PendingRow>(
    `SELECT * FROM collection_items AS member WHERE collection_id = ? AND NOT EXISTS (
       SELECT 1 FROM clipboard_items WHERE hash = member.item_hash AND deleted_at IS NULL)
     ORDER BY sort_order DESC`,
    collectionId,
  )
  return rows.map((row) => ({
    collectionId,
    hash: row.item_hash,
    sortOrder: row.sort_order,
    deviceId: 'remote',
    ...(row.title && { title: row.title }),
    ...(row.preview && { preview: row.preview }),
    ...(row.item_type && { type: row.item_type }),
    ...(row.device_name && { deviceName: row.device_name }),
    ...(row.size_bytes !== null && { sizeBytes: row.size_bytes }),
    ...(row.transfer_loaded !== null && { transferLoaded: row.transfer_loaded }),
    ...(row.transfer_total !== null && { transferTotal: row.transfer_total }),
  }))
}

const WITHOUT_MEMBERS: readonly string[] = [
  SYSTEM_COLLECTIONS.ALL,
  SYSTEM_COLLECTIONS.FAVORITES,
  SYSTEM_COLLECTIONS.PINNED,
  SYSTEM_COLLECTIONS.SHARED_WITH_ME,
]

/** Puts a card in front of a collection's first page for each member whose clip is still on its way. */
export function prependPendingMembershipGhosts(
  store: Store,
  items: ClipboardListItem[],
  filters: SearchFilters,
  offset: number,
): ClipboardListItem[] {
  const { collectionId, favoritesOnly, deviceId, devicePlatforms, kind, type } = filters
  if (offset > 0 || !collectionId || WITHOUT_MEMBERS.includes(collectionId)) return items
  if (favoritesOnly || deviceId || kind || devicePlatforms?.length) return items
  const collection = store.get<{ kind: string }>('SELECT kind FROM collections WHERE id = ?', collectionId)
  if (collection?.kind === 'smart') return items

  const pending = listPendingMemberships(store, collectionId)
  if (pending.length === 0) return items
  console.log(`[file-transfer] pending membership ghosts: ${pending.length} in collection ${collectionId}`)
  const query = filters.query.trim().toLowerCase()
  const ghosts = pending
    .map((membership) => ghostClipboardItemFromMembership(membership))
    .filter((ghost) => !type || ghost.type === type)
    .filter((ghost) => `${ghost.title} ${ghost.preview}`.toLowerCase().includes(query))
  return [...ghosts, ...items]
}

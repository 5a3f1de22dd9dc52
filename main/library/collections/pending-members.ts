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

/**
 * Members of a collection that came from another device before their clips did, last added first. A clip in Recently
 * Deleted is not awaited.
 */
export function listPendingMemberships(store: Store, collectionId: string): CollectionMembership[] {
  const rows = store.all<PendingRow>(
    `SELECT * FROM collection_items AS member WHERE collection_id = ? AND NOT EXISTS (
       SELECT 1 FROM clipboard_items WHERE hash = member.item_hash)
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

/** A card for each member of the asked collection whose clip is still on its way. */
export function awaitedCards(store: Store, filters: SearchFilters): ClipboardListItem[] {
  const { collectionId, favoritesOnly, deviceId, devicePlatforms, kind, type } = filters
  if (!collectionId || WITHOUT_MEMBERS.includes(collectionId)) return []
  if (favoritesOnly || deviceId || kind || devicePlatforms?.length) return []
  const collection = store.get<{ kind: string }>('SELECT kind FROM collections WHERE id = ?', collectionId)
  if (collection?.kind === 'smart') return []
  const query = filters.query.trim().toLowerCase()
  return listPendingMemberships(store, collectionId)
    .map((membership) => ghostClipboardItemFromMembership(membership))
    .filter((ghost) => !type || ghost.type === type)
    .filter((ghost) => `${ghost.title} ${ghost.preview}`.toLowerCase().includes(query))
}

/** Puts these cards in front of a collection's first page. */
export const prependPendingMembershipGhosts = (
  store: Store,
  items: ClipboardListItem[],
  filters: SearchFilters,
  offset: number,
): ClipboardListItem[] => (offset > 0 ? items : [...awaitedCards(store, filters), ...items])

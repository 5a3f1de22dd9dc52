import type { CollectionMembership } from '../../../packages/shared/search-filters.ts'
import { getHashForId, rowToLightItem } from '../clips/clip-records.ts'
import { clipRow } from '../store/clip-table.ts'
import { textOf } from '../../../packages/shared/metadata-values.ts'
import { memoryOf, type Store } from '../store/store.ts'

/** Puts a clip last in a collection; a member that is added again moves there. */
export function addToCollection(store: Store, collectionId: string, itemId: string) {
  const row = clipRow(store, itemId)
  if (!row?.hash) return null
  const { title, preview, type, metadata } = rowToLightItem(store, row)
  const { last } = store.get<{ last: number }>(
    'SELECT coalesce(max(sort_order), 0) AS last FROM collection_items WHERE collection_id = ?',
    collectionId,
  )!
  const deviceName = textOf(metadata.deviceName) || textOf(metadata.syncedFrom) || null
  // What a sensitive clip hides is not written beside it either.
  const shown = metadata.sensitive === true ? { title: null, preview: null } : { title, preview }
  const membership = { collectionId, hash: row.hash, sortOrder: last + 1, type, deviceName, ...shown }
  writeMembership(store, membership)
  return { hash: membership.hash, sortOrder: membership.sortOrder }
}

export function removeFromCollection(store: Store, collectionId: string, itemId: string): string | null {
  const hash = getHashForId(store, itemId)
  if (hash) deleteMembershipFromCloud(store, collectionId, hash)
  return hash
}

/**
 * Adds a membership or brings it up to date: what the new one does not know stays, and a transfer's progress
 * never goes back.
 */
function writeMembership(store: Store, membership: CollectionMembership): void {
  store.run(
    `INSERT INTO collection_items (collection_id, item_hash, sort_order, title, preview, item_type, device_name,
       size_bytes, transfer_loaded, transfer_total)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
     ON CONFLICT (collection_id, item_hash) DO UPDATE SET
       sort_order = excluded.sort_order,
       title = coalesce(excluded.title, title),
       preview = coalesce(excluded.preview, preview),
       item_type = coalesce(excluded.item_type, item_type),
       device_name = coalesce(excluded.device_name, device_name),
       size_bytes = coalesce(excluded.size_bytes, size_bytes),
       transfer_total = coalesce(excluded.transfer_total, transfer_total),
       transfer_loaded = max(coalesce(excluded.transfer_loaded, transfer_loaded), coalesce(transfer_loaded, excluded.transfer_loaded))`,
    membership.collectionId,
    membership.hash,
    membership.sortOrder,
    membership.title ?? null,
    membership.preview ?? null,
    membership.type ?? null,
    membership.deviceName ?? null,
    membership.sizeBytes ?? null,
    membership.transferLoaded ?? null,
    membership.transferTotal ?? null,
  )
}

export function getManualMemberships(
  store: Store,
): Pick<CollectionMembership, 'collectionId' | 'hash' | 'sortOrder'>[] {
  return store.all(`
    SELECT member.collection_id AS collectionId, member.item_hash AS hash, member.sort_order AS sortOrder
    FROM collection_items AS member JOIN collections ON collections.id = member.collection_id
    WHERE collections.kind = 'manual' AND collections.is_system = 0`)
}

type CloudMembership = Omit<CollectionMembership, 'sortOrder'> & { sortOrder?: number }

/** Memberships from the cloud whose collection has not arrived yet; the next start receives them again. */
const waitingMemberships = memoryOf(() => new Map<string, CollectionMembership>())

/** Returns whether its collection is there, and the clip is in it now. */
export function upsertMembershipFromCloud(store: Store, input: CloudMembership): boolean {
  const membership = { ...input, sortOrder: input.sortOrder ?? 0 }
  const isThere = !!store.get('SELECT 1 FROM collections WHERE id = ?', input.collectionId)
  if (isThere) writeMembership(store, membership)
  else waitingMemberships(store).set(`${input.collectionId} ${input.hash}`, membership)
  return isThere
}

export function addWaitingMemberships(store: Store, collectionId: string): void {
  for (const [key, membership] of waitingMemberships(store)) {
    if (membership.collectionId !== collectionId) continue
    writeMembership(store, membership)
    waitingMemberships(store).delete(key)
  }
}

export function deleteMembershipFromCloud(store: Store, collectionId: string, hash: string): void {
  waitingMemberships(store).delete(`${collectionId} ${hash}`)
  store.run('DELETE FROM collection_items WHERE collection_id = ? AND item_hash = ?', collectionId, hash)
}

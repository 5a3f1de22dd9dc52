import type { ClipType, ItemMetadata } from '../../../packages/shared/clip.ts'
import { isFreshImageRecapture, isNearDuplicateImageHash } from '../../../packages/shared/image-identity.ts'
import { contentOf } from '../store/clip-content.ts'
import { parseMetadata } from './clip-records.ts'
import { clipRow, STORED_COLUMNS, type StoredClip } from '../store/clip-table.ts'
import { readImageAsDataUrl } from './image-files.ts'
import { textOf } from './metadata-values.ts'
import type { Store } from '../store/store.ts'

/** A picture copied on one device reaches another one's clipboard, slightly re-encoded, within this time. */
const REMOTE_IMAGE_NEAR_DUP_WINDOW_MS = 120_000
const RECENT_IMAGES = 80
/** So many pictures of an equal key are compared byte by byte with a copied one. */
const OF_ONE_HASH = 10

export interface MatchOptions {
  remote?: boolean
  content?: string
  /** When the incoming clip was copied. */
  createdAt?: number
  now?: number
}

/** The row that an incoming clip is another copy of. */
export function findExistingUpsertRow(
  store: Store,
  type: ClipType,
  hash: string,
  metadata: ItemMetadata,
  { remote = false, content = '', createdAt, now = Date.now() }: MatchOptions,
): StoredClip | undefined {
  // A copy of something that lies in the bin is a new clip; an echo from the cloud must not bring the old one back.
  const byHash = store.all<StoredClip>(
    remote
      ? `SELECT ${STORED_COLUMNS} FROM clipboard_items WHERE hash = ? ORDER BY deleted_at IS NOT NULL, updated_at DESC LIMIT ${OF_ONE_HASH}`
      : `SELECT ${STORED_COLUMNS} FROM clipboard_items WHERE hash = ? AND deleted_at IS NULL ORDER BY updated_at DESC LIMIT ${OF_ONE_HASH}`,
    hash,
  )
  // Different pictures can share a key: plain ones do, such as two colours.
  const isSame = (row: StoredClip) =>
    isFreshImageRecapture(row.created_at, now) || imageRowHasSameBytes(store, row, content)
  const same = remote || type !== 'image' ? byHash[0] : byHash.find(isSame)
  if (same || type !== 'image') return same

  const key = textOf(metadata.dupKey) || hash
  const near = recentImages(store).find((image) => {
    const copiedAt = createdAt ?? now
    const apart = Math.min(Math.abs(copiedAt - image.created_at), Math.abs(copiedAt - image.updated_at))
    const inTime = remote ? apart <= REMOTE_IMAGE_NEAR_DUP_WINDOW_MS : isFreshImageRecapture(image.created_at, now)
    if (!inTime) return false
    const stored = parseMetadata(store, clipRow(store, image.id)?.metadata)
    if (!isNearDuplicateImageHash(key, image.hash) && !isNearDuplicateImageHash(key, stored.dupKey)) return false
    // One device never sends one copy twice: its near-identical pictures are different ones.
    const device = textOf(metadata.deviceId)
    return !remote || !device || device !== textOf(stored.deviceId)
  })
  return near && clipRow(store, near.id)
}

const recentImages = (store: Store) =>
  store.all<Pick<StoredClip, 'id' | 'hash' | 'created_at' | 'updated_at'>>(`
    SELECT id, hash, created_at, updated_at FROM clipboard_items
    WHERE type = 'image' AND deleted_at IS NULL ORDER BY updated_at DESC LIMIT ${RECENT_IMAGES}`)

/** What follows the comma of a data URL, without white space; null for any other text. */
export function dataUrlPayload(value: unknown): string | null {
  if (typeof value !== 'string' || !value.startsWith('data:')) return null
  const comma = value.indexOf(',')
  return comma < 0 ? null : value.slice(comma + 1).replace(/\s+/g, '') || null
}

export function imageRowHasSameBytes(store: Store, row: StoredClip, incoming: string): boolean {
  const payload = dataUrlPayload(incoming)
  if (!payload) return false
  const stored = contentOf(store, row.id) || readImageAsDataUrl(store, parseMetadata(store, row.metadata).imagePath)
  return dataUrlPayload(stored) === payload
}

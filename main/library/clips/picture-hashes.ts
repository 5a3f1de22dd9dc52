/**
 * A picture's hash is that of its bytes. Older versions took its look-alike key, which different pictures share, and
 * other devices still send it: stored clips keep such a hash as long as no other picture has it.
 */
import type { CapturedClip } from '../../../packages/shared/clip.ts'
import { IMAGE_DHASH_PREFIX, isLookAlikeKey } from '../../../packages/shared/image-identity.ts'
import { computeClipHash, computeClipHashFromBytes, contentHash } from '../../core/content-hash.ts'
import { dataUrlBytes } from '../../core/pictures.ts'
import { contentOf } from '../store/clip-content.ts'
import { clipRow, STORED_COLUMNS, updateClip, type StoredClip } from '../store/clip-table.ts'
import { startPass } from '../store/slices.ts'
import type { Store } from '../store/store.ts'
import { parseMetadata } from './clip-records.ts'
import { readImageAsDataUrl, readImageFile } from './image-files.ts'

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

const clipsOfHash = (store: Store, hash: string) =>
  store.all<StoredClip>(`SELECT ${STORED_COLUMNS} FROM clipboard_items WHERE hash = ? ORDER BY created_at, rowid`, hash)

type Copy = Pick<CapturedClip, 'type' | 'content' | 'metadata' | 'rawHash'> & { hash?: string }

/** The hash by which the library knows a copy: an older clip of the very same picture has its look-alike key. */
export function hashOf(store: Store, copy: Copy): string {
  const hash = contentHash(copy)
  const { dupKey } = copy.metadata
  if (copy.type !== 'image' || typeof dupKey !== 'string' || !isLookAlikeKey(dupKey)) return hash
  return clipsOfHash(store, dupKey).some((row) => imageRowHasSameBytes(store, row, copy.content)) ? dupKey : hash
}

/** The hash for a new clip: a look-alike key that another picture has already is no use. */
export function freeHash(store: Store, { id, hash, content }: { id: string; hash: string; content: string }): string {
  if (!isLookAlikeKey(hash) || !store.get('SELECT 1 FROM clipboard_items WHERE hash = ?', hash)) return hash
  return ownHash(id, dataUrlBytes(content))
}

const ownHash = (id: string, picture: Uint8Array | null) =>
  picture ? computeClipHashFromBytes('image', picture) : computeClipHash('image', id)

export function separatePictures(store: Store): void {
  startPass(store, '[pictures] separation', giveOwnHashes(store))
}

/** Of different pictures with one hash, the oldest keeps it. */
export function* giveOwnHashes(store: Store): Generator<void, void> {
  yield // Opening the library does not wait for it.
  const shared = store.all<{ hash: string }>(`
    SELECT hash FROM clipboard_items WHERE hash > '${IMAGE_DHASH_PREFIX}' AND hash < '${IMAGE_DHASH_PREFIX}g'
    GROUP BY hash HAVING count(*) > 1`)
  for (const { hash } of shared) {
    for (const row of clipsOfHash(store, hash).slice(1)) {
      giveOwnHash(store, row)
      yield
    }
  }
}

function giveOwnHash(store: Store, row: StoredClip): string {
  const picture = dataUrlBytes(contentOf(store, row.id))
  const { imagePath } = parseMetadata(store, row.metadata)
  const own = ownHash(row.id, picture ?? readImageFile(store, imagePath))
  updateClip(store, row.id, { hash: own })
  // Nothing tells which of them was put into a collection: all of them stay there.
  store.run(
    `INSERT OR IGNORE INTO collection_items (collection_id, item_hash, sort_order, title, preview, item_type, device_name)
     SELECT collection_id, ?, sort_order, title, preview, item_type, device_name FROM collection_items
     WHERE item_hash = ?`,
    own,
    row.hash,
  )
  return own
}

/** The hash by which other devices may know a clip. In the account a look-alike key would join different pictures. */
export function exactHash(store: Store, id: string): string | null {
  const row = clipRow(store, id)
  if (!row) return null
  return isLookAlikeKey(row.hash) ? store.transaction(() => giveOwnHash(store, row)) : row.hash
}

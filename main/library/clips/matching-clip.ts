import type { ClipType, ItemMetadata } from '../../../packages/shared/clip.ts'
import { isLookAlikeKey } from '../../../packages/shared/image-identity.ts'
import { clipRow, STORED_COLUMNS, type StoredClip } from '../store/clip-table.ts'
import type { Store } from '../store/store.ts'
import { imageRowHasSameBytes, hashOf } from './picture-hashes.ts'

interface IncomingClip {
  id: string
  type: ClipType
  hash: string
  content: string
  metadata: ItemMetadata
  remote: boolean
  /** The stored picture that shows the same, found beforehand by `findSamePicture`. */
  samePicture?: string | null
}

/** The row that an incoming clip is another copy of. */
export function findExistingUpsertRow(store: Store, clip: IncomingClip): StoredClip | undefined {
  const { id, type, content, remote, samePicture } = clip
  const hash = remote ? clip.hash : hashOf(store, clip)
  // A copy of something that lies in the bin is a new clip; an echo from the cloud must not bring the old one back.
  const ofHash = store.all<StoredClip>(
    remote
      ? `SELECT ${STORED_COLUMNS} FROM clipboard_items WHERE hash = ? ORDER BY deleted_at IS NOT NULL, updated_at DESC`
      : `SELECT ${STORED_COLUMNS} FROM clipboard_items WHERE hash = ? AND deleted_at IS NULL ORDER BY updated_at DESC`,
    hash,
  )
  const itself = isLookAlikeKey(hash)
    ? (remote && clipRow(store, id)) || ofHash.find((row) => imageRowHasSameBytes(store, row, content))
    : ofHash[0]
  if (itself || type !== 'image') return itself
  const shown = samePicture ? clipRow(store, samePicture) : undefined
  return shown && (remote || shown.deleted_at === null) ? shown : undefined
}

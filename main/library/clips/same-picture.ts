import type { ItemMetadata } from '../../../packages/shared/clip.ts'
import {
  isFreshImageRecapture,
  isLookAlikeKey,
  isNearDuplicateImageHash,
} from '../../../packages/shared/image-identity.ts'
import { isCrashSafeMode } from '../../core/crash-reporting.ts'
import { areSamePictures, dataUrlBytes, isOneColour, pictureSize } from '../../core/pictures.ts'
import { contentOf } from '../store/clip-content.ts'
import { clipRow, type StoredClip } from '../store/clip-table.ts'
import type { Store } from '../store/store.ts'
import { parseMetadata } from './clip-records.ts'
import { readImageFile } from './image-files.ts'
import { textOf } from '../../../packages/shared/metadata-values.ts'

/** A picture copied on one device reaches another one's clipboard, slightly re-encoded, within this time. */
const REMOTE_IMAGE_NEAR_DUP_WINDOW_MS = 120_000
const RECENT_IMAGES = 80
/** Smaller ones hide a changed word. */
const TELLING_THUMBNAIL_SIDE = 480

/** A picture that may be in the library already. */
interface PictureCopy {
  content?: string
  metadata: ItemMetadata
  hash?: string
  /** When it was copied. */
  createdAt?: number
  /** It comes from another device. */
  remote?: boolean
  /** How long before or after `createdAt` the other one may have been copied. */
  withinMs?: number
}

/**
 * The id of the stored picture that a copied one repeats, re-encoded; null when there is none. Look-alike keys only
 * propose: nearly every light page has the same one. The pixels decide.
 */
export async function findSamePicture(store: Store, copy: PictureCopy, now = Date.now()): Promise<string | null> {
  if (isCrashSafeMode() || !store.db.open) return null
  for (const { id } of proposals(store, copy, now)) {
    const row = clipRow(store, id)
    if (row && (await showTheSame(copy, storedPicture(store, row)))) return id
    if (!store.db.open) return null
  }
  return null
}

type Proposal = Pick<StoredClip, 'id' | 'hash' | 'created_at' | 'updated_at'>

function proposals(store: Store, copy: PictureCopy, now: number) {
  const { metadata, hash = '', createdAt = now, remote } = copy
  const withinMs = copy.withinMs ?? (remote ? REMOTE_IMAGE_NEAR_DUP_WINDOW_MS : undefined)
  // Older versions sent the key in place of a hash, for clips of any age.
  const ofOneHash =
    remote && isLookAlikeKey(hash)
      ? store.all<Proposal>(
          `SELECT id, hash, created_at, updated_at FROM clipboard_items WHERE hash = ? AND type = 'image'
           ORDER BY deleted_at IS NOT NULL, updated_at DESC`,
          hash,
        )
      : []
  const recent = store.all<Proposal>(`
    SELECT id, hash, created_at, updated_at FROM clipboard_items
    WHERE type = 'image' AND deleted_at IS NULL ORDER BY updated_at DESC LIMIT ${RECENT_IMAGES}`)
  const key = textOf(metadata.dupKey) || hash
  const device = textOf(metadata.deviceId)
  const near = recent.filter((image) => {
    const apart = Math.min(Math.abs(createdAt - image.created_at), Math.abs(createdAt - image.updated_at))
    const inTime = withinMs === undefined ? isFreshImageRecapture(image.created_at, now) : apart <= withinMs
    if (!inTime) return false
    const stored = parseMetadata(store, clipRow(store, image.id)?.metadata)
    if (!isNearDuplicateImageHash(key, image.hash) && !isNearDuplicateImageHash(key, stored.dupKey)) return false
    // One device never sends one copy twice: its near-identical pictures are different ones.
    return !remote || !device || device !== textOf(stored.deviceId)
  })
  return [...ofOneHash, ...near]
}

/** What can be seen of a picture: all of it, or only its thumbnail. */
interface SeenPicture {
  bytes: Uint8Array | null
  thumbnail: Uint8Array | null
  /** Its longer side. */
  side: number
}

const seenPicture = (bytes: Uint8Array | null, { thumbnail, width, height }: ItemMetadata): SeenPicture => ({
  bytes,
  thumbnail: dataUrlBytes(textOf(thumbnail)),
  side: Math.max(Number(width) || 0, Number(height) || 0),
})

export function storedPicture(store: Store, row: StoredClip): SeenPicture {
  const metadata = parseMetadata(store, row.metadata)
  return seenPicture(dataUrlBytes(contentOf(store, row.id)) ?? readImageFile(store, metadata.imagePath), metadata)
}

async function showTheSame({ content, metadata }: PictureCopy, stored: SeenPicture): Promise<boolean> {
  return areSeenTheSame(seenPicture(dataUrlBytes(textOf(content)), metadata), stored)
}

/** Compares the pictures themselves where both are there in the same size, else their thumbnails. */
export async function areSeenTheSame(a: SeenPicture, b: SeenPicture): Promise<boolean> {
  if (a.side && b.side && a.side !== b.side) return false
  if (a.bytes && b.bytes) {
    if (Buffer.compare(a.bytes, b.bytes) === 0) return true
    const [size, other] = await Promise.all([pictureSize(a.bytes), pictureSize(b.bytes)])
    if (size && size.width === other?.width && size.height === other.height) return areSamePictures(a.bytes, b.bytes)
  }
  return !!a.thumbnail && !!b.thumbnail && (await isTelling(a)) && areSamePictures(a.thumbnail, b.thumbnail)
}

/** A white drawing without a background is a white thumbnail: one of a single colour stands for many pictures. */
async function isTelling({ thumbnail, side }: SeenPicture): Promise<boolean> {
  const size = thumbnail && (await pictureSize(thumbnail))
  const isLarge = !!size && Math.max(size.width, size.height) >= Math.min(TELLING_THUMBNAIL_SIDE, side || Infinity)
  return isLarge && !(await isOneColour(thumbnail))
}

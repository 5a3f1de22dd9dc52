import type { ClipType, ItemMetadata } from '../../../packages/shared/clip.ts'
import { isVectorPicture } from '../../../packages/shared/clip-media.ts'
import { addCrashBreadcrumb, isCrashSafeMode } from '../../core/crash-reporting.ts'
import { dataUrlBytes, encodeJpeg, jpegDataUrl } from '../../core/pictures.ts'
import { ifQuick } from '../../core/time-limit.ts'

/** What a list draws in place of a picture. */
const THUMBNAIL = { maxSide: 240, quality: 72 }
/** A picture that does not decode here may still be drawn by the pages; beyond this a list would carry too much. */
const MAX_UNDECODED = 500_000

export async function makeCardThumbnail(picture: Uint8Array): Promise<string | null> {
  const jpeg = await encodeJpeg(picture, THUMBNAIL.maxSide, THUMBNAIL.quality)
  return jpeg && jpegDataUrl(jpeg.bytes)
}

/**
 * The metadata for `upsertItem`, which stores and never decodes: a picture that comes without a thumbnail gets one
 * here, off the event loop.
 */
export async function normalizeImageMetadata(
  type: ClipType,
  content: string,
  metadata: ItemMetadata,
): Promise<ItemMetadata> {
  if (type !== 'image' || typeof metadata.thumbnail === 'string' || !content.startsWith('data:image/')) return metadata
  if (isCrashSafeMode()) return metadata
  addCrashBreadcrumb('capture', 'image_thumbnail_decode')
  const picture = dataUrlBytes(content)
  const thumbnail = picture && (await ifQuick(makeCardThumbnail(picture)))
  if (thumbnail) return { ...metadata, thumbnail }
  // It is drawn when a list first shows it.
  if (isVectorPicture(content)) return metadata
  return content.length < MAX_UNDECODED ? { ...metadata, thumbnail: content } : metadata
}

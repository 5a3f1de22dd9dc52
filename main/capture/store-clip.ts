import type { CapturedClip, ClipboardItem } from '../../packages/shared/clip.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import { removeImageFile } from '../library/clips/image-files.ts'
import { buildHeuristicSearchContext } from '../library/clips/search-context.ts'
import { contentHash } from './clipboard/clipboard-signature.ts'
import type { PictureAhead } from './picture-ahead.ts'

/** What is known of a copy before it is stored. */
export interface Preparation {
  sourceApp?: string
  /** Its identity, when that is known already. */
  hash?: string
  picture?: PictureAhead | null
  /** The stored picture that shows the same. */
  samePicture?: string | null
  sealedContent?: string
}

/** Puts a copy into the library, its picture into a file. */
export function storeClip(
  database: ClipboardDatabase,
  clip: CapturedClip,
  { sourceApp, hash = contentHash(clip), picture, samePicture, sealedContent }: Preparation = {},
): ClipboardItem {
  const searchContext = buildHeuristicSearchContext({ ...clip, sourceApp: sourceApp ?? null })
  const metadata = { ...clip.metadata, searchContext }
  if (picture) {
    const { id, path: imagePath } = picture
    let storedId = ''
    const stored = { ...clip, id, hash, metadata: { ...metadata, imagePath }, isOffloaded: true, samePicture }
    try {
      const item = database.upsertItem(stored)
      storedId = item.id
      return item
    } finally {
      // The store failed, or this was another copy of a picture that is there already.
      if (storedId !== id) removeImageFile(database.store, imagePath)
    }
  }
  const item = database.upsertItem({ ...clip, metadata, sourceApp, hash, samePicture, sealedContent })
  if (item.type !== 'image' || clip.metadata.pendingImageSrcs?.length) return item
  try {
    database.offloadImageToDisk(item.id)
  } catch (error) {
    console.error('[clipboard] a picture stays in the library file for now:', (error as Error).message)
  }
  return item
}

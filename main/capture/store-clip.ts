import type { CapturedClip, ClipboardItem } from '../../packages/shared/clip.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import { buildHeuristicSearchContext } from '../library/search-context.ts'
import { clipIdentityHash } from './clipboard-signature.ts'

/** Puts a copy into the library, its picture into a file. */
export function storeClip(
  database: ClipboardDatabase,
  clip: CapturedClip,
  sourceApp: string | null = null,
): ClipboardItem {
  const metadata = { ...clip.metadata, searchContext: buildHeuristicSearchContext({ ...clip, sourceApp }) }
  // The identity of a picture is that of its look or its bytes, the same on every device.
  const hash = clip.type === 'image' || clip.rawHash ? clipIdentityHash(clip) : undefined
  const item = database.upsertItem({ ...clip, metadata, sourceApp, hash })
  if (item.type !== 'image' || clip.metadata.pendingImageSrcs?.length) return item
  try {
    database.offloadImageToDisk(item.id)
  } catch (error) {
    console.error('[clipboard] a picture stays in the library file for now:', (error as Error).message)
  }
  return item
}

import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import type { ClipboardDatabase } from '../../library/clipboard-database.ts'
import type { SyncEngine } from '../../sync/sync-engine.ts'

export interface LocalClipDeps {
  library: Pick<ClipboardDatabase, 'getItem'>
  syncEngine: Pick<SyncEngine, 'resolveFullResImage' | 'materializeFileClip'>
}

/** The clip with its picture in full size and its files on this device; rejects when the files cannot be had. */
export async function makeClipLocal(
  { library, syncEngine }: LocalClipDeps,
  clip: ClipboardItem,
): Promise<ClipboardItem> {
  if (clip.type === 'image' && clip.metadata.storagePath) await syncEngine.resolveFullResImage(clip)
  else if (clip.type === 'file') await syncEngine.materializeFileClip(clip)
  else return clip
  return library.getItem(clip.id) ?? clip
}

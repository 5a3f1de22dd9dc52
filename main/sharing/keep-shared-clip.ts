import type { ClipboardItem } from '../../packages/shared/clip.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import type { SyncEngine } from '../sync/sync-engine.ts'
import type { ShareSync } from './share-sync.ts'

interface KeepDeps {
  library: Pick<ClipboardDatabase, 'upsertItem'>
  syncEngine: Pick<SyncEngine, 'noteCopy' | 'pushItem'>
  sharing: Pick<ShareSync, 'isEnabled' | 'getItem'>
}

/** Takes a clip that somebody shared into the own history, as if it had been copied here; null for any other id. */
export function keepSharedClip({ library, syncEngine, sharing }: KeepDeps, id: string): ClipboardItem | null {
  const found = sharing.isEnabled() ? sharing.getItem(id) : null
  if (!found) return null
  const { type, content, preview, title, sourceApp } = found
  const { shared: _shared, sharedByUid: _uid, sharedByEmail: _email, ...metadata } = found.metadata
  const kept = library.upsertItem({ type, content, preview, title, sourceApp, metadata })
  syncEngine.noteCopy(kept)
  void syncEngine.pushItem(kept)
  return kept
}

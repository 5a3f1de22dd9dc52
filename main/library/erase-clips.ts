import { parseMetadata } from './clip-records.ts'
import { removeImageFile } from './image-files.ts'
import type { Store } from './store.ts'

export interface ErasedClip {
  id: string
  hash: string
}

/** Where the clips' pictures lie: only their rows know, so this is asked before they go. */
function imagePaths(store: Store, ids: string): unknown[] {
  return store
    .all<{ metadata: string }>(
      "SELECT metadata FROM clipboard_items WHERE id IN (SELECT value FROM json_each(?)) AND type = 'image'",
      ids,
    )
    .map(({ metadata }) => parseMetadata(store, metadata).imagePath)
}

const fileClips = (store: Store, ids: string): string[] =>
  store
    .all<{ id: string }>(
      "SELECT id FROM clipboard_items WHERE id IN (SELECT value FROM json_each(?)) AND type = 'file'",
      ids,
    )
    .map(({ id }) => id)

/**
 * Removes clips for good: first their rows, all or none, then their pictures and files. Answers the ids.
 * Memberships follow content: they go when no live clip has it any more, or with `everyMembership` in any case.
 */
export function eraseClips(store: Store, clips: readonly ErasedClip[], { everyMembership = false } = {}): string[] {
  if (clips.length === 0) return []
  const erased = clips.map(({ id }) => id)
  const ids = JSON.stringify(erased)
  const pictures = imagePaths(store, ids)
  const files = fileClips(store, ids)
  store.transaction(() => {
    store.run('DELETE FROM clipboard_items WHERE id IN (SELECT value FROM json_each(?))', ids)
    store.run(
      `DELETE FROM collection_items WHERE item_hash IN (SELECT value FROM json_each(?))
         AND (? OR NOT EXISTS (SELECT 1 FROM clipboard_items WHERE hash = item_hash AND deleted_at IS NULL))`,
      JSON.stringify([...new Set(clips.map(({ hash }) => hash))]),
      everyMembership ? 1 : 0,
    )
  })
  store.onceStored(() => {
    for (const path of pictures) removeImageFile(store, path)
    if (files.length > 0) store.onFilesErased?.(files)
  })
  return erased
}

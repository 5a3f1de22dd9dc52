import type { ClipType } from '../../../packages/shared/clip.ts'
import { parseMetadata } from '../clips/clip-records.ts'
import { removeImageFile } from '../clips/image-files.ts'
import { memoryOf, type Store } from '../store/store.ts'

export interface ErasedClip {
  id: string
  hash: string
}

const fileListeners = memoryOf(() => new Set<(ids: string[]) => void>())

/** Tells of clips that are gone for good and may have files, or pictures in their text: the copies of those lie elsewhere. */
export const onFilesErased = (store: Store, listener: (ids: string[]) => void) =>
  void fileListeners(store).add(listener)

export interface Erasure {
  /** Which of the clips' memberships go as well. */
  memberships?: 'orphaned' | 'all' | 'none'
}

/**
 * Removes clips for good: first their rows, all or none, then their pictures and files. Returns the ids.
 * Memberships follow content: they go when no live clip has it any more, or as `memberships` says.
 */
export function eraseClips(
  store: Store,
  clips: readonly ErasedClip[],
  { memberships = 'orphaned' }: Erasure = {},
): string[] {
  if (clips.length === 0) return []
  const ids = clips.map(({ id }) => id)
  store.transaction(() => {
    // Only a picture's row knows where its file lies.
    const erased = store.all<{ id: string; type: ClipType; metadata: string }>(
      `DELETE FROM clipboard_items WHERE id IN (SELECT value FROM json_each(?))
       RETURNING id, type, iif(type = 'image', metadata, '') AS metadata`,
      JSON.stringify(ids),
    )
    if (memberships !== 'none')
      store.run(
        `DELETE FROM collection_items WHERE item_hash IN (SELECT value FROM json_each(?))
         AND (? OR NOT EXISTS (SELECT 1 FROM clipboard_items WHERE hash = item_hash AND deleted_at IS NULL))`,
        JSON.stringify([...new Set(clips.map(({ hash }) => hash))]),
        memberships === 'all' ? 1 : 0,
      )
    const pictures = erased.filter(({ type }) => type === 'image')
    const paths = pictures.map(({ metadata }) => parseMetadata(store, metadata).imagePath)
    const files = erased.filter(({ type }) => type === 'file' || type === 'html').map(({ id }) => id)
    store.onceStored(() => {
      for (const path of paths) removeImageFile(store, path)
      if (files.length > 0) for (const listener of fileListeners(store)) listener(files)
    })
  })
  return ids
}

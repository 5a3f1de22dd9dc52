import { parseImageDhash } from '../../../packages/shared/image-identity.ts'
import { clipShelfRecency } from '../../../packages/shared/shelf-rules.ts'
import { addCrashBreadcrumb, isCrashSafeMode } from '../../core/crash-reporting.ts'
import { dataUrlBytes } from '../../core/pictures.ts'
import { parseMetadata } from '../clips/clip-records.ts'
import { clipRow, updateClip } from '../store/clip-table.ts'
import { mergeItemMetadata } from '../clips/clip-updates.ts'
import { eraseClips, type ErasedClip } from '../deletion/erase-clips.ts'
import { textOf } from '../clips/metadata-values.ts'
import { stableImageHash } from '../clips/prepared-picture.ts'
import { groupSimilarPictures } from '../clips/similar-pictures.ts'
import { eachClip, inSlices } from '../store/slices.ts'
import type { Store } from '../store/store.ts'

interface KeyedPicture extends ErasedClip {
  key: string
  createdAt: number
}

/**
 * Joins near-identical pictures into the oldest of them. `onDone` gets the clips that went, so that they go
 * elsewhere too; in crash-safe mode nothing runs and nothing is answered. Resolves when the pass is over, however it ended.
 */
export async function dedupImages(store: Store, onDone: (deleted: ErasedClip[]) => void): Promise<void> {
  if (isCrashSafeMode()) return
  try {
    const deleted = await inSlices(store, collapseSimilarImages(store))
    if (deleted) onDone(deleted)
  } catch (error) {
    console.warn(`[dedup] paused: ${(error as Error).message}`)
  }
}

function* collapseSimilarImages(store: Store): Generator<void, ErasedClip[]> {
  const pictures: KeyedPicture[] = []
  let images = 0
  for (const row of eachClip(store, "deleted_at IS NULL AND type = 'image'")) {
    const key = row && textOf(parseMetadata(store, row.metadata).dupKey)
    if (row) images++
    if (row && key) pictures.push({ id: row.id, hash: row.hash, key, createdAt: row.created_at })
    yield
  }
  pictures.sort((a, b) => a.createdAt - b.createdAt)
  const deleted: ErasedClip[] = []
  for (const group of groupSimilarPictures(pictures)) {
    if (group.length < 2) continue
    deleted.push(...collapseDuplicateImages(store, group))
    yield
  }
  const outcome = deleted.length > 0 ? `joined ${deleted.length} duplicate pictures` : 'no duplicate pictures to join'
  console.log(`[dedup] ${outcome}: ${pictures.length} of ${images} have a key, ${images - pictures.length} skipped`)
  addCrashBreadcrumb('search', 'image_dedup_complete', String(deleted.length))
  return deleted
}

/** The first clip takes over what the others were: copies, the time of the last one, marks, source and collections. */
export function collapseDuplicateImages(store: Store, group: readonly ErasedClip[]): ErasedClip[] {
  return store.transaction(() => {
    const rows = group.flatMap(({ id }) => clipRow(store, id) ?? []).filter((row) => row.deleted_at === null)
    const [survivor, ...others] = rows
    if (!survivor || others.length === 0) return []
    const copies = rows.map((row) => ({ createdAt: row.created_at, metadata: parseMetadata(store, row.metadata) }))
    mergeItemMetadata(store, survivor.id, { contentEventAt: Math.max(...copies.map(clipShelfRecency)) }, false)
    updateClip(store, survivor.id, {
      updated_at: Math.max(...rows.map((row) => row.updated_at)),
      copy_count: rows.reduce((sum, row) => sum + row.copy_count, 0),
      is_favorite: Math.max(...rows.map((row) => row.is_favorite)),
      is_pinned: Math.max(...rows.map((row) => row.is_pinned)),
      source_app: rows.find((row) => row.source_app)?.source_app ?? null,
    })
    for (const { hash } of others) {
      if (hash === survivor.hash) continue
      store.run('UPDATE OR IGNORE collection_items SET item_hash = ? WHERE item_hash = ?', survivor.hash, hash)
      store.run('DELETE FROM collection_items WHERE item_hash = ?', hash)
    }
    const erased = others.map(({ id, hash }) => ({ id, hash }))
    eraseClips(store, erased)
    return erased
  })
}

/**
 * Gives the newest pictures a key of today's form, made from their thumbnails, so that joining finds them.
 * Answers how many changed.
 */
export async function rehashRecentImageDupKeys(store: Store, limit = 150): Promise<number> {
  if (isCrashSafeMode()) return 0
  const ids = store.all<{ id: string }>(
    "SELECT id FROM clipboard_items WHERE type = 'image' AND deleted_at IS NULL ORDER BY updated_at DESC LIMIT ?",
    limit,
  )
  let changed = 0
  for (const { id } of ids) {
    const { dupKey, thumbnail } = parseMetadata(store, clipRow(store, id)?.metadata)
    if (parseImageDhash(dupKey) !== null || typeof thumbnail !== 'string') continue
    const picture = dataUrlBytes(thumbnail)
    const key = picture && (await stableImageHash(picture))
    if (!store.db.open) break
    if (!key) continue
    mergeItemMetadata(store, id, { dupKey: key }, false)
    changed++
  }
  return changed
}

import { parseImageDhash } from '../../../packages/shared/image-identity.ts'
import { clipShelfRecency } from '../../../packages/shared/shelf-rules.ts'
import { addCrashBreadcrumb, isCrashSafeMode } from '../../core/crash-reporting.ts'
import { dataUrlBytes, pictureGrid } from '../../core/pictures.ts'
import { parseMetadata } from '../clips/clip-records.ts'
import { clipRow, updateClip } from '../store/clip-table.ts'
import { mergeItemMetadata } from '../clips/clip-updates.ts'
import type { ErasedClip } from '../deletion/erase-clips.ts'
import { softDeleteItems } from '../deletion/recently-deleted.ts'
import { textOf } from '../../../packages/shared/metadata-values.ts'
import { giveOwnHashes } from '../clips/picture-hashes.ts'
import { areSeenTheSame, storedPicture } from '../clips/same-picture.ts'
import { stableImageHash } from '../../core/pictures.ts'
import { groupSimilarPictures } from '../clips/similar-pictures.ts'
import { eachClip, inSlices } from '../store/slices.ts'
import type { Store } from '../store/store.ts'

interface KeyedPicture extends ErasedClip {
  key: string
  createdAt: number
}

/**
 * Joins pictures that show the same into the oldest of them; the others go to Recently Deleted. `onDone` gets these, so
 * that they go elsewhere too; in crash-safe mode nothing runs and `onDone` is not called. Resolves when the pass is over,
 * however it ended.
 */
export async function dedupImages(store: Store, onDone: (trashed: ErasedClip[]) => void): Promise<void> {
  if (isCrashSafeMode()) return
  try {
    const groups = await inSlices(store, groupByKey(store))
    if (!groups) return
    const trashed: ErasedClip[] = []
    for (const group of groups) {
      for (const same of await groupByPixels(store, group)) trashed.push(...collapseDuplicateImages(store, same))
      if (!store.db.open) return
    }
    console.log(`[dedup] ${trashed.length || 'no'} duplicate pictures joined`)
    addCrashBreadcrumb('search', 'image_dedup_complete', String(trashed.length))
    onDone(trashed)
  } catch (error) {
    console.warn(`[dedup] paused: ${(error as Error).message}`)
  }
}

function* groupByKey(store: Store): Generator<void, KeyedPicture[][]> {
  yield* giveOwnHashes(store) // What is deleted elsewhere is named by its hash.
  const pictures: KeyedPicture[] = []
  for (const row of eachClip(store, "deleted_at IS NULL AND type = 'image'")) {
    const key = row && textOf(parseMetadata(store, row.metadata).dupKey)
    if (row && key) pictures.push({ id: row.id, hash: row.hash, key, createdAt: row.created_at })
    yield
  }
  pictures.sort((a, b) => a.createdAt - b.createdAt)
  return groupSimilarPictures(pictures).filter(({ length }) => length > 1)
}

/** Hundreds of documents can share a key. Such a small picture of each tells most of them apart at once. */
const GLANCE = { width: 48, height: 48, mostNoise: 16 }

const areAlike = (a: Uint8Array, b: Uint8Array) =>
  a.every((value, place) => Math.abs(value - b[place]!) <= GLANCE.mostNoise)

/** Splits a group of one key into those that show the same; those that are alone in it are left out. */
async function groupByPixels(store: Store, pictures: readonly KeyedPicture[]): Promise<KeyedPicture[][]> {
  const groups: { glance: Uint8Array; pictures: KeyedPicture[] }[] = []
  const seen = ({ id }: KeyedPicture) => {
    const row = store.db.open ? clipRow(store, id) : undefined
    return row && storedPicture(store, row)
  }
  for (const picture of pictures) {
    const shown = seen(picture)
    const small = shown?.thumbnail ?? shown?.bytes
    const glance = small && (await pictureGrid(small, GLANCE.width, GLANCE.height))
    if (!shown || !glance) continue
    let joined = false
    for (const group of groups) {
      const first = areAlike(glance, group.glance) ? seen(group.pictures[0]!) : undefined
      joined = !!first && (await areSeenTheSame(first, shown))
      if (!joined) continue
      group.pictures.push(picture)
      break
    }
    if (!joined) groups.push({ glance, pictures: [picture] })
  }
  return groups.map((group) => group.pictures).filter(({ length }) => length > 1)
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
    softDeleteItems(
      store,
      others.map(({ id }) => id),
    )
    return others.map(({ id, hash }) => ({ id, hash }))
  })
}

/**
 * Gives the newest pictures a key of today's form, made from their thumbnails, so that joining finds them.
 * Returns how many changed.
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

import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { addCrashBreadcrumb, isCrashSafeMode } from '../../core/crash-reporting.ts'
import { dataUrlBytes } from '../../core/pictures.ts'
import { getItem, getListItem } from './clip-reads.ts'
import { updateClip } from '../store/clip-table.ts'
import { mergeItemMetadata } from './clip-updates.ts'
import { makeCardThumbnail } from './prepared-picture.ts'
import { openTexts, sealTexts } from '../store/sensitive-texts.ts'
import { reopenRepair, repairOnce } from '../store/repairs.ts'
import { eachClip, inSlices } from '../store/slices.ts'
import { memoryOf, type Store } from '../store/store.ts'

const MOST_PER_LIST = 50
const FIRST_AFTER_MS = 1000
const EVERY_MS = 500

/** Image clips whose missing thumbnail is about to be made, and the listener that is told of it. */
const thumbnailWork = memoryOf(() => ({
  queued: new Set<string>(),
  onMade: null as ((card: ClipboardListItem) => void) | null,
}))

/** Registers the listener for a card that changed without a capture. */
export function setOnListItemUpdated(store: Store, callback: (card: ClipboardListItem) => void): void {
  thumbnailWork(store).onMade = callback
}

/** Makes the thumbnails that a list just shown lacks, slowly: nobody waits for them. */
export function scheduleThumbnailBackfill(store: Store, items: readonly ClipboardListItem[]): void {
  if (isCrashSafeMode()) return
  const { queued } = thumbnailWork(store)
  const missing = items.filter(
    ({ id, type, metadata }) => type === 'image' && !metadata.thumbnail && !metadata.thumbnailError && !queued.has(id),
  )
  for (const [position, { id }] of missing.slice(0, MOST_PER_LIST).entries()) {
    queued.add(id)
    setTimeout(() => void addThumbnail(store, id), FIRST_AFTER_MS + EVERY_MS * position).unref()
  }
}

async function addThumbnail(store: Store, id: string): Promise<void> {
  addCrashBreadcrumb('capture', 'legacy_thumbnail_decode')
  try {
    const picture = store.db.open ? dataUrlBytes(getItem(store, id)?.content ?? '') : null
    const thumbnail = picture && (await makeCardThumbnail(picture))
    if (!store.db.open) return
    // A failure is remembered, so that the next list does not try again; the next start does.
    mergeItemMetadata(store, id, thumbnail ? { thumbnail } : { thumbnailError: true }, false)
    if (!thumbnail) reopenRepair(store, 'thumbnails')
    const card = getListItem(store, id)
    if (card) thumbnailWork(store).onMade?.(card)
  } catch (error) {
    console.warn(`[thumbnails] ${(error as Error).message}`)
  } finally {
    thumbnailWork(store).queued.delete(id)
  }
}

/** Gives every picture whose thumbnail failed since the last start one more try; returns how many. */
export async function retryFailedThumbnails(store: Store): Promise<number> {
  const pass = repairOnce(store, 'thumbnails', () => clearThumbnailErrors(store))
  const cleared = (await inSlices(store, pass)) ?? 0
  if (cleared > 0) console.log(`[thumbnails] ${cleared} pictures get another try`)
  return cleared
}

function* clearThumbnailErrors(store: Store) {
  let cleared = 0
  for (const row of eachClip(store, "deleted_at IS NULL AND type = 'image'")) {
    const clip = row && openTexts(store, row)
    if (clip && (clip.metadata.thumbnailError || !('thumbnail' in clip.metadata))) {
      const { thumbnailError: _failed, thumbnail, ...metadata } = clip.metadata
      if (typeof thumbnail === 'string') metadata.thumbnail = thumbnail
      updateClip(store, row.id, sealTexts(store, clip, metadata))
      cleared++
    }
    yield
  }
  return cleared
}

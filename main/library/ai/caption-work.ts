import type { ClipType } from '../../../packages/shared/clip.ts'
import { isUncaptionedVisualForSearch } from '../../../packages/shared/clip-media.ts'
import type { ImageCaptionStats } from '../../../packages/shared/search-filters.ts'
import { readableMetadata } from '../clips/clip-records.ts'
import { metadataFacts } from '../clips/metadata-facts.ts'
import { inSlices } from '../store/slices.ts'
import type { Store } from '../store/store.ts'

const MOST_ATTEMPTS = 3

/**
 * Clips whose picture still needs a caption, newest first; those that failed three times only with `retryPoison`.
 * In a library where most have one, nearly all metadata is read: that takes seconds, so it is done bit by bit.
 */
export async function getUncaptionedImageIds(
  store: Store,
  limit: number,
  { retryPoison = false } = {},
): Promise<string[]> {
  return (await inSlices(store, findUncaptioned(store, limit, retryPoison))) ?? []
}

function* findUncaptioned(store: Store, limit: number, retryPoison: boolean): Generator<void, string[]> {
  const ids: string[] = []
  for (const rowid of rowidsOf(store, ['image', 'file', 'url'])) {
    if (ids.length >= limit) break
    const row = store.get<{ id: string; type: ClipType; metadata: string }>(
      'SELECT id, type, metadata FROM clipboard_items WHERE rowid = ?',
      rowid,
    )
    if (row && needsCaption(store, row, retryPoison)) ids.push(row.id)
    yield
  }
  return ids
}

function needsCaption(store: Store, row: { type: ClipType; metadata: string }, retryPoison: boolean): boolean {
  const metadata = readableMetadata(store, row.metadata)
  if (!metadata || metadata.captioned === true || metadata.captionError === 'no-image') return false
  if (!retryPoison && (metadata.captionAttempts ?? 0) >= MOST_ATTEMPTS) return false
  return isUncaptionedVisualForSearch({ type: row.type, content: '', title: '', preview: '', metadata })
}

/** Live clips only: the cloud is asked nothing about deleted ones, which would wait for a caption for ever. */
const rowidsOf = (store: Store, types: readonly ClipType[]) =>
  store
    .statement(
      `SELECT rowid FROM clipboard_items WHERE type IN (SELECT value FROM json_each(?))
         AND rowid NOT IN (SELECT rowid FROM clipboard_items WHERE deleted_at IS NOT NULL) ORDER BY updated_at DESC`,
    )
    .pluck()
    .all(JSON.stringify(types)) as number[]

export async function imageCaptionStats(store: Store): Promise<ImageCaptionStats> {
  const counts = { there: 0, failed: 0, missing: 0 }
  await inSlices(store, countCaptions(store, counts))
  const { there: captioned, failed, missing } = counts
  return { total: captioned + failed + missing, captioned, pending: failed + missing, failed }
}

function* countCaptions(store: Store, counts: Record<'there' | 'failed' | 'missing', number>): Generator<void, void> {
  for (const rowid of rowidsOf(store, ['image'])) {
    counts[metadataFacts(store, rowid).caption]++
    yield
  }
}

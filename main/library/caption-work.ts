import type { ClipType } from '../../packages/shared/clip.ts'
import { isUncaptionedVisualForSearch } from '../../packages/shared/clip-media.ts'
import type { ImageCaptionStats } from '../../packages/shared/search-filters.ts'
import { readableMetadata } from './clip-records.ts'
import { metadataFacts } from './metadata-facts.ts'
import type { Store } from './store.ts'

const MOST_ATTEMPTS = 3
const BATCH = 200

/** Clips whose picture still needs a caption, newest first; those that failed three times only with `retryPoison`. */
export function getUncaptionedImageIds(store: Store, limit: number, { retryPoison = false } = {}): string[] {
  const ids: string[] = []
  for (let offset = 0; ids.length < limit; offset += BATCH) {
    const rows = store.all<{ id: string; type: ClipType; metadata: string }>(
      `SELECT id, type, metadata FROM clipboard_items INDEXED BY idx_items_updated
       WHERE type IN ('image', 'file', 'url') ORDER BY updated_at DESC LIMIT ${BATCH} OFFSET ?`,
      offset,
    )
    for (const { id, type, metadata: stored } of rows) {
      const metadata = readableMetadata(store, stored)
      if (!metadata || metadata.captioned === true || metadata.captionError === 'no-image') continue
      if (!retryPoison && (metadata.captionAttempts ?? 0) >= MOST_ATTEMPTS) continue
      if (isUncaptionedVisualForSearch({ type, content: '', title: '', preview: '', metadata })) ids.push(id)
    }
    if (rows.length < BATCH) break
  }
  return ids.slice(0, limit)
}

export function imageCaptionStats(store: Store): ImageCaptionStats {
  const captions = store
    .all<{ rowid: number }>("SELECT rowid FROM clipboard_items WHERE type = 'image'")
    .map(({ rowid }) => metadataFacts(store, rowid).caption)
  const total = captions.length
  const captioned = captions.filter((caption) => caption === 'there').length
  return {
    total,
    captioned,
    pending: total - captioned,
    failed: captions.filter((caption) => caption === 'failed').length,
  }
}

import { normalizeRetentionPolicy } from '../../packages/shared/retention.ts'
import type { RetentionPolicy } from '../../packages/shared/search-filters.ts'
import { eraseClips, type ErasedClip } from './erase-clips.ts'
import { purgeExpiredDeletedLocal } from './recently-deleted.ts'
import type { Store } from './store.ts'

const DAY_MS = 24 * 60 * 60 * 1000
export const RECENTLY_DELETED_DAYS = 30

const AGEING =
  'clipboard_items INDEXED BY idx_items_live WHERE deleted_at IS NULL AND is_pinned = 0 AND is_favorite = 0'

/** Clips past the policy's age, except those among the newest `maxCount`. Kept clips neither go nor count. */
function pastRetention<Row>(store: Store, columns: string, opts: Partial<RetentionPolicy>, now: number): Row[] {
  const { maxDays, maxCount } = normalizeRetentionPolicy(opts)
  if (maxDays <= 0) return []
  const oldest = now - maxDays * DAY_MS
  const { newer } = store.get<{ newer: number }>(
    `SELECT count(*) AS newer FROM (SELECT 1 FROM ${AGEING} AND updated_at >= ? LIMIT ?)`,
    oldest,
    maxCount,
  )!
  return store.all<Row>(
    `SELECT ${columns} FROM ${AGEING} AND updated_at < ? ORDER BY updated_at DESC LIMIT -1 OFFSET ?`,
    oldest,
    maxCount - newer,
  )
}

/** Erases what the policy no longer keeps, on this device only, and what lay in the bin for its 30 days. */
export function enforceRetention(store: Store, opts: Partial<RetentionPolicy>, now = Date.now()): ErasedClip[] {
  const clips = pastRetention<ErasedClip>(store, 'id, hash', opts, now)
  eraseClips(store, clips)
  purgeExpiredDeletedLocal(store, RECENTLY_DELETED_DAYS, now)
  return clips
}

export const countRetentionCandidates = (store: Store, opts: Partial<RetentionPolicy>, now = Date.now()): number =>
  pastRetention(store, '1', opts, now).length

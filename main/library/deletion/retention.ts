import { normalizeRetentionPolicy } from '../../../packages/shared/retention.ts'
import type { RetentionPolicy } from '../../../packages/shared/search-filters.ts'
import { isUnproven, UNPROVEN } from '../../../packages/shared/unproven-clips.ts'
import { changeInBulk, UNPROTECTED } from './bulk-changes.ts'
import { mayErase } from './clock-leap.ts'
import type { ErasedClip } from './erase-clips.ts'
import { purgeExpiredDeletedLocal, RECENTLY_DELETED_DAYS, readLiveClipFlags } from './recently-deleted.ts'
import { inSlices } from '../store/slices.ts'
import type { Store } from '../store/store.ts'

const DAY_MS = 24 * 60 * 60 * 1000

const AGEING = `clipboard_items INDEXED BY idx_items_live WHERE deleted_at IS NULL AND ${UNPROTECTED}`
const PROVEN = `hash NOT GLOB '${UNPROVEN}*'`
/**
 * Clips used before a time, except those among the newest `maxCount`. Kept clips neither go nor count. Unproven ones don't
 * count either: enough of them would push all others out.
 */
function* pastRetention(store: Store, oldest: number, maxCount: number): Generator<void, string[]> {
  const { newer } = store.get<{ newer: number }>(
    `SELECT count(*) AS newer FROM (SELECT 1 FROM ${AGEING} AND ${PROVEN} AND updated_at >= ? LIMIT ?)`,
    oldest,
    maxCount,
  )!
  const spared = maxCount - newer
  const firstDue = `SELECT 1 FROM ${AGEING} AND updated_at < ? ORDER BY updated_at DESC LIMIT 1 OFFSET ?`
  if (!store.get(firstDue, oldest, spared)) return []
  const clips = yield* readLiveClipFlags(store, oldest)
  const ageing = clips.filter(({ isPinned, isFavorite }) => !isPinned && !isFavorite)
  const proven = ageing.filter(({ hash }) => !isUnproven(hash))
  const sparedIds = new Set(proven.slice(Math.max(0, proven.length - spared)).map(({ id }) => id))
  return ageing.flatMap(({ id }) => (sparedIds.has(id) ? [] : id))
}

/** Erases what the policy no longer keeps, on this device only, and what lay in the bin for its 30 days. */
export async function enforceRetention(
  store: Store,
  opts: Partial<RetentionPolicy>,
  now = Date.now(),
): Promise<ErasedClip[]> {
  if (!mayErase(store, now)) return []
  const { maxDays, maxCount } = normalizeRetentionPolicy(opts)
  const oldest = now - maxDays * DAY_MS
  const erased =
    maxDays > 0 ? await changeInBulk(store, 'age', { until: oldest - 1 }, pastRetention(store, oldest, maxCount)) : []
  await purgeExpiredDeletedLocal(store, RECENTLY_DELETED_DAYS, now)
  return erased
}

export async function countRetentionCandidates(
  store: Store,
  opts: Partial<RetentionPolicy>,
  now = Date.now(),
): Promise<number> {
  const { maxDays, maxCount } = normalizeRetentionPolicy(opts)
  if (maxDays <= 0) return 0
  return (await inSlices(store, pastRetention(store, now - maxDays * DAY_MS, maxCount)))?.length ?? 0
}

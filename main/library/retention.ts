import { normalizeRetentionPolicy } from '../../packages/shared/retention.ts'
import type { RetentionPolicy } from '../../packages/shared/search-filters.ts'
import { CLIPS_A_STEP, clipsWhere, inTurn, LISTED, UNPROTECTED } from './bulk-changes.ts'
import { eraseClips, type ErasedClip } from './erase-clips.ts'
import { eraseExpired } from './recently-deleted.ts'
import type { Store } from './store.ts'

const DAY_MS = 24 * 60 * 60 * 1000
export const RECENTLY_DELETED_DAYS = 30

const AGEING = `clipboard_items INDEXED BY idx_items_live WHERE deleted_at IS NULL AND ${UNPROTECTED}`

/** Clips past the policy's age, except those among the newest `maxCount`. Kept clips neither go nor count. */
function pastRetention<Row>(
  store: Store,
  columns: string,
  { maxDays, maxCount }: RetentionPolicy,
  now: number,
  limit = -1,
): Row[] {
  const oldest = now - maxDays * DAY_MS
  const { newer } = store.get<{ newer: number }>(
    `SELECT count(*) AS newer FROM (SELECT 1 FROM ${AGEING} AND updated_at >= ? LIMIT ?)`,
    oldest,
    maxCount,
  )!
  return store.all<Row>(
    `SELECT ${columns} FROM (
       SELECT id FROM ${AGEING} AND updated_at < ? ORDER BY updated_at DESC LIMIT ? OFFSET ?)`,
    oldest,
    limit,
    maxCount - newer,
  )
}

const PAGE = 500

function* erasePastRetention(store: Store, policy: RetentionPolicy, now: number): Generator<void, ErasedClip[]> {
  const erased: ErasedClip[] = []
  while (policy.maxDays > 0) {
    const due = pastRetention<{ id: string }>(store, 'id', policy, now, PAGE).map(({ id }) => id)
    if (due.length === 0) break
    for (let from = 0; from < due.length; from += CLIPS_A_STEP) {
      // Any of them may have been copied or pinned since they were listed.
      const clips = clipsWhere(
        store,
        `${LISTED} AND deleted_at IS NULL AND ${UNPROTECTED} AND +updated_at < ?`,
        JSON.stringify(due.slice(from, from + CLIPS_A_STEP)),
        now - policy.maxDays * DAY_MS,
      )
      eraseClips(store, clips)
      erased.push(...clips)
      yield
    }
  }
  yield* eraseExpired(store, now - RECENTLY_DELETED_DAYS * DAY_MS)
  return erased
}

/**
 * Erases what the policy no longer keeps, on this device only, and what lay in the bin for its 30 days. What a quit
 * cuts short, the next run does.
 */
export const enforceRetention = async (
  store: Store,
  opts: Partial<RetentionPolicy>,
  now = Date.now(),
): Promise<ErasedClip[]> => (await inTurn(store, erasePastRetention(store, normalizeRetentionPolicy(opts), now))) ?? []

export function countRetentionCandidates(store: Store, opts: Partial<RetentionPolicy>, now = Date.now()): number {
  const policy = normalizeRetentionPolicy(opts)
  return policy.maxDays > 0 ? pastRetention<{ count: number }>(store, 'count(*) AS count', policy, now)[0]!.count : 0
}

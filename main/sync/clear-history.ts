/** Clear history in two steps: a plan that the user confirms, then the plan carried out here and in the account. */
import type { ClearHistoryResult } from '../../packages/shared/sync-records.ts'

/** One live clip of this device, as far as clearing needs it. */
export interface LocalClipFlags {
  id: string
  hash: string
  isPinned: boolean
  isFavorite: boolean
}

/** One clip of the account. */
export interface ClearableClip {
  id: string
  hash: string | null
  deletedAt: number | null
  isPinned: boolean
  isFavorite: boolean
  updatedAt: number | null
}

export interface ClearHistoryPlan {
  cloudIds: string[]
  cloudHashes: Record<string, string>
  localIds: string[]
  localHashes: Record<string, string>
  /** Distinct clips that will move, both sides together. */
  count: number
  /** The clear stays on this computer. */
  localOnly: boolean
  /** The account could not be reached; its part follows later. */
  cloudUnavailable: boolean
}

export interface ClearableLibrary {
  listLiveClipFlags(): LocalClipFlags[]
  /** Moves the rows that are still live, unpinned and no favourites; answers the ids moved. */
  trashRowsForClear(ids: readonly string[], now: number): string[]
}

export interface ClearHistoryCloud {
  isActive(): boolean
  listClips(): Promise<ClearableClip[]>
  tombstone(ids: readonly string[], at: number): Promise<{ failedIds: string[] }>
  queue(at: number): void
  unqueue(at: number): void
  isRetryable(error: unknown): boolean
}

const countingKey = (id: string, hash: string | null | undefined) => hash || `id:${id}`

/** What a clear would move. Content that is pinned or a favourite anywhere protects every clip of that content. */
export function planClearHistory(
  cloud: readonly ClearableClip[] | null,
  local: readonly LocalClipFlags[],
  { cloudUnavailable = false } = {},
): ClearHistoryPlan {
  const liveCloud = (cloud ?? []).filter((clip) => clip.deletedAt === null)
  const isKept = (clip: { isPinned: boolean; isFavorite: boolean }) => clip.isPinned || clip.isFavorite
  const protectedHashes = new Set([...liveCloud, ...local].filter(isKept).map((clip) => clip.hash || null))
  protectedHashes.delete(null)
  const moves = (clip: ClearableClip | LocalClipFlags) => !isKept(clip) && !protectedHashes.has(clip.hash || null)

  const movingCloud = liveCloud.filter(moves)
  const movingLocal = local.filter(moves)
  return {
    cloudIds: movingCloud.map(({ id }) => id),
    cloudHashes: Object.fromEntries(movingCloud.flatMap(({ id, hash }) => (hash ? [[id, hash]] : []))),
    localIds: movingLocal.map(({ id }) => id),
    localHashes: Object.fromEntries(movingLocal.map(({ id, hash }) => [id, hash])),
    count: new Set([...movingCloud, ...movingLocal].map(({ id, hash }) => countingKey(id, hash))).size,
    localOnly: cloud === null && !cloudUnavailable,
    cloudUnavailable,
  }
}

export async function previewClearHistory(
  library: ClearableLibrary,
  cloud: ClearHistoryCloud,
): Promise<ClearHistoryPlan> {
  if (!cloud.isActive()) return planClearHistory(null, library.listLiveClipFlags())
  try {
    return planClearHistory(await cloud.listClips(), library.listLiveClipFlags())
  } catch (error) {
    if (!cloud.isRetryable(error)) throw error
    return planClearHistory(null, library.listLiveClipFlags(), { cloudUnavailable: true })
  }
}

/** Carries a plan out; never rejects. */
export async function applyClearHistory(
  plan: ClearHistoryPlan,
  library: ClearableLibrary,
  cloud: ClearHistoryCloud,
  now = Date.now(),
): Promise<ClearHistoryResult> {
  const move = (refused: ReadonlySet<string> = new Set()): number => {
    const refusedHashes = new Set([...refused].flatMap((id) => plan.cloudHashes[id] ?? []))
    const wanted = plan.localIds.filter((id) => !refusedHashes.has(plan.localHashes[id] ?? ''))
    const moved = library.trashRowsForClear(wanted, now).map((id) => countingKey(id, plan.localHashes[id]))
    const inAccount = plan.cloudIds.filter((id) => !refused.has(id)).map((id) => countingKey(id, plan.cloudHashes[id]))
    return new Set([...moved, ...inAccount]).size
  }

  try {
    if (plan.cloudUnavailable) {
      cloud.queue(now)
      return { ok: true, moved: move(), scope: 'pending' }
    }
    if (plan.cloudIds.length === 0)
      return { ok: true, moved: move(), scope: plan.localOnly ? 'this-device' : 'all-devices' }

    // Queued first, so that a quit half-way leaves the rest for later.
    cloud.queue(now)
    let failedIds: string[]
    try {
      failedIds = (await cloud.tombstone(plan.cloudIds, now)).failedIds
    } catch (error) {
      if (cloud.isRetryable(error)) return { ok: true, moved: move(), scope: 'pending' }
      cloud.unqueue(now)
      throw error
    }
    cloud.unqueue(now)
    const moved = move(new Set(failedIds))
    const scope = failedIds.length === plan.cloudIds.length ? 'this-device' : 'all-devices'
    return { ok: true, moved, scope, ...(failedIds.length ? { failed: failedIds.length } : {}) }
  } catch (error) {
    const message = error instanceof Error && error.message
    return { ok: false, moved: 0, scope: 'this-device', error: message || 'Could not clear your synced history' }
  }
}

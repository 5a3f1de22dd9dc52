/** Clear history in two steps: a plan that the user confirms, then the plan carried out here and in the account. */
import type { ClearHistoryResult } from '../../../packages/shared/sync-records.ts'
import type { CloudClipboardDocument } from '../../../packages/shared/cloud-clip-document.ts'
import { runInSlices } from '../../core/run-in-slices.ts'
import { shownText } from '../../core/shown-text.ts'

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
  /** What the account knows of its uses. */
  uses?: CloudClipboardDocument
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
  listLiveClipFlags(): Promise<LocalClipFlags[]>
  /** Moves the rows that are still live, unpinned and no favourites; returns the ids moved. */
  trashRowsForClear(ids: readonly string[], now: number): Promise<string[]>
}

export interface ClearHistoryCloud {
  isActive(): boolean
  listClips(): Promise<ClearableClip[]>
  /** What has changed in the account since its clips were listed. */
  listNews(): Promise<ClearableClip[]>
  tombstone(ids: readonly string[], at: number): Promise<{ failedIds: string[] }>
  /** Hashes of contents that are on their way to the account. */
  underWay(): ReadonlySet<string>
  /** Deletes single clips there, each once it has arrived. */
  deleteLate(clips: { id: string; hash: string }[]): void
  queue(at: number): void
  unqueue(at: number): void
  isRetryable(error: unknown): boolean
}

/** The history can hold a hundred thousand clips, and looking at some hundred takes a moment already. */
const PAUSE_AFTER = 100

const isKept = (clip: { isPinned: boolean; isFavorite: boolean }) => clip.isPinned || clip.isFavorite

const countingKey = (id: string, hash: string | null | undefined) => hash || `id:${id}`

/** What a clear would move. Content that is pinned or a favourite anywhere protects every clip of that content. */
export const planClearHistory = (
  cloud: readonly ClearableClip[] | null,
  local: readonly LocalClipFlags[],
  { cloudUnavailable = false } = {},
): Promise<ClearHistoryPlan> => runInSlices(plan(cloud, local, cloudUnavailable))

function* plan(
  cloud: readonly ClearableClip[] | null,
  local: readonly LocalClipFlags[],
  cloudUnavailable: boolean,
): Generator<void, ClearHistoryPlan> {
  const liveCloud = (cloud ?? []).filter((clip) => clip.deletedAt === null)
  const protectedHashes = new Set([...liveCloud.filter(isKept), ...local.filter(isKept)].map((clip) => clip.hash))
  const counted = new Set<string>()

  function* choose(clips: readonly (ClearableClip | LocalClipFlags)[]) {
    const ids: string[] = []
    const hashes: Record<string, string> = {}
    for (const [place, clip] of clips.entries()) {
      if (place % PAUSE_AFTER === 0) yield
      if (isKept(clip) || (clip.hash && protectedHashes.has(clip.hash))) continue
      ids.push(clip.id)
      if (clip.hash) hashes[clip.id] = clip.hash
      counted.add(countingKey(clip.id, clip.hash))
    }
    return { ids, hashes }
  }
  const movingCloud = yield* choose(liveCloud)
  const movingLocal = yield* choose(local)
  return {
    cloudIds: movingCloud.ids,
    cloudHashes: movingCloud.hashes,
    localIds: movingLocal.ids,
    localHashes: movingLocal.hashes,
    count: counted.size,
    localOnly: cloud === null && !cloudUnavailable,
    cloudUnavailable,
  }
}

export async function previewClearHistory(
  library: ClearableLibrary,
  cloud: ClearHistoryCloud,
): Promise<ClearHistoryPlan> {
  if (!cloud.isActive()) return planClearHistory(null, await library.listLiveClipFlags())
  try {
    return planClearHistory(await cloud.listClips(), await library.listLiveClipFlags())
  } catch (error) {
    if (!cloud.isRetryable(error)) throw error
    return planClearHistory(null, await library.listLiveClipFlags(), { cloudUnavailable: true })
  }
}

function* countContents(plan: ClearHistoryPlan, localIds: readonly string[], cloudIds: readonly string[]) {
  const counted = new Set<string>()
  for (const [place, id] of localIds.entries()) {
    if (place % PAUSE_AFTER === 0) yield
    counted.add(countingKey(id, plan.localHashes[id]))
  }
  for (const id of cloudIds) counted.add(countingKey(id, plan.cloudHashes[id]))
  return counted.size
}

/** Clips of the plan that have reached the account only since it was made, from this device or another one. */
function lateClips({ localHashes, cloudIds }: ClearHistoryPlan, news: readonly ClearableClip[]): string[] {
  const live = news.filter((clip) => clip.deletedAt === null && !isKept(clip) && !cloudIds.includes(clip.id))
  const hashes = new Set(live.map(({ hash }) => hash))
  const planned = new Set<string | null>(Object.values(localHashes).filter((hash) => hashes.has(hash)))
  return live.filter(({ hash }) => planned.has(hash)).map(({ id }) => id)
}

/** Carries a plan out; never rejects. */
export async function applyClearHistory(
  plan: ClearHistoryPlan,
  library: ClearableLibrary,
  cloud: ClearHistoryCloud,
  now = Date.now(),
): Promise<ClearHistoryResult> {
  const late = cloud.underWay()
  const move = async (refused: ReadonlySet<string> = new Set()): Promise<number> => {
    const refusedHashes = new Set([...refused].flatMap((id) => plan.cloudHashes[id] ?? []))
    const isWanted = (id: string) => !refusedHashes.has(plan.localHashes[id] ?? '')
    const wanted = refusedHashes.size > 0 ? plan.localIds.filter(isWanted) : plan.localIds
    const moved = await library.trashRowsForClear(wanted, now)
    // A copy of just now can reach the account behind the look for late clips, and would come back from there.
    const lateOnes = moved.flatMap((id) => (late.has(plan.localHashes[id]!) ? { id, hash: plan.localHashes[id]! } : []))
    if (lateOnes.length > 0) cloud.deleteLate(lateOnes)
    const inAccount = plan.cloudIds.filter((id) => !refused.has(id))
    return runInSlices(countContents(plan, moved, inAccount))
  }

  const followLater = async (): Promise<ClearHistoryResult> => {
    cloud.queue(now)
    const moved = await move()
    // A flush in between has spared in the account what was still here: for the queue this is another clear.
    cloud.queue(now + 1)
    return { ok: true, moved, scope: 'pending' }
  }

  try {
    if (plan.cloudUnavailable) return await followLater()
    if (plan.localOnly) return { ok: true, moved: await move(), scope: 'this-device' }

    // Queued first, so that a quit half-way leaves the rest for later.
    cloud.queue(now)
    let cloudIds = plan.cloudIds
    let failedIds: string[] = []
    try {
      cloudIds = [...cloudIds, ...lateClips(plan, await cloud.listNews())]
      if (cloudIds.length > 0) failedIds = (await cloud.tombstone(cloudIds, now)).failedIds
    } catch (error) {
      if (cloud.isRetryable(error)) return await followLater()
      cloud.unqueue(now)
      throw error
    }
    cloud.unqueue(now)
    const moved = await move(new Set(failedIds))
    if (failedIds.length === 0) return { ok: true, moved, scope: 'all-devices' }
    const scope = failedIds.length === cloudIds.length ? 'this-device' : 'all-devices'
    return { ok: true, moved, scope, failed: failedIds.length }
  } catch (error) {
    const reason = shownText(error, 'Could not clear your synced history')
    return { ok: false, moved: 0, scope: 'this-device', error: reason }
  }
}

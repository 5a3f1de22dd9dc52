import { AccountValues, PersistedStore } from './persisted-store.ts'

/** Changes of the library that still have to reach the cloud, for each account. */

/** What the cloud needs to forget a clip. Never its text: the user deleted that. */
export interface PendingDelete {
  id: string
  hash: string
  /** When the user deleted it, epoch ms: what was copied later stays. Missing in entries of older versions. */
  at?: number
}

const store = new PersistedStore<{
  pushes: Record<string, string[]>
  restored: Record<string, string[]>
  flagged: Record<string, Record<string, number>>
  deletes: Record<string, PendingDelete[]>
  historyClears: Record<string, number>
  historyClearCursors: Record<string, string>
}>('sync-pending', { pushes: {}, restored: {}, flagged: {}, deletes: {}, historyClears: {}, historyClearCursors: {} })

const pushes = new AccountValues(store, 'pushes')
const flagged = new AccountValues(store, 'flagged')
const restored = new AccountValues(store, 'restored')
const deletes = new AccountValues(store, 'deletes')
const historyClears = new AccountValues(store, 'historyClears')
const historyClearCursors = new AccountValues(store, 'historyClearCursors')

/** Ids of clips, oldest first. */
export function getPendingPushes(userId: string): string[] {
  return pushes.get(userId) ?? []
}

export function addPendingPush(userId: string, itemId: string): void {
  const ids = getPendingPushes(userId)
  if (!ids.includes(itemId)) pushes.set(userId, [...ids, itemId])
}

/** Clips that the user took back from the bin: pushed like others, and even though the account knows them as deleted. */
export function addPendingRestores(userId: string, itemIds: readonly string[]): void {
  restored.set(userId, [...new Set([...(restored.get(userId) ?? []), ...itemIds])])
  pushes.set(userId, [...new Set([...getPendingPushes(userId), ...itemIds])])
}

export const isPendingRestore = (userId: string, itemId: string): boolean =>
  restored.get(userId)?.includes(itemId) ?? false

/** For clips that have reached the account, or were deleted again. */
export function removePendingRestores(userId: string, itemIds: readonly string[]): void {
  const ids = restored.get(userId) ?? []
  const others = ids.filter((id) => !itemIds.includes(id))
  if (others.length < ids.length) restored.set(userId, others)
}

/** The user has pinned a content or made it a favourite, or no longer, at that time; the account does not know it yet. */
export const setPendingFlags = (userId: string, hash: string, at = Date.now()): void =>
  flagged.set(userId, { ...flagged.get(userId), [hash]: at })

export const getPendingFlags = (userId: string, hash: string): number | null => flagged.get(userId)?.[hash] ?? null

/** Only if the pending change is still the one made at `at`, and not a later one. */
export function removePendingFlags(userId: string, hash: string, at: number): void {
  if (getPendingFlags(userId, hash) === at) forgetPendingFlags(userId, [hash])
}

/** Their clips are gone. */
export function forgetPendingFlags(userId: string, hashes: readonly string[]): void {
  const known = Object.entries(flagged.get(userId) ?? {})
  const others = known.filter(([hash]) => !hashes.includes(hash))
  if (others.length < known.length) flagged.set(userId, Object.fromEntries(others))
}

export function removePendingPush(userId: string, itemId: string): void {
  const ids = getPendingPushes(userId)
  if (ids.includes(itemId))
    pushes.set(
      userId,
      ids.filter((id) => id !== itemId),
    )
}

/** Lets the others go before a clip that fails. */
export function rotatePendingPush(userId: string, itemId: string): void {
  const ids = getPendingPushes(userId)
  if (ids.includes(itemId)) pushes.set(userId, [...ids.filter((id) => id !== itemId), itemId])
}

export function getPendingDeletes(userId: string): PendingDelete[] {
  return deletes.get(userId) ?? []
}

/** Many are written at once: the user can delete thousands. */
export function addPendingDeletes(userId: string, clips: readonly PendingDelete[]): void {
  const pending = getPendingDeletes(userId)
  const known = new Set(pending.map(({ id }) => id))
  const added = clips.filter((clip) => !known.has(clip.id)).map(({ id, hash, at }) => ({ id, hash, at }))
  if (added.length > 0) deletes.set(userId, [...pending, ...added])
}

export function removePendingDeletes(userId: string, ids: readonly string[]): void {
  const pending = getPendingDeletes(userId)
  const others = pending.filter(({ id }) => !ids.includes(id))
  if (others.length < pending.length) deletes.set(userId, others)
}

/** When the history was cleared that the cloud still shows, epoch ms. */
export function getPendingHistoryClear(userId: string): number | null {
  const clearedAt = historyClears.get(userId)
  return Number.isFinite(clearedAt) ? clearedAt! : null
}

export function setPendingHistoryClear(userId: string, clearedAt: number): void {
  if ((getPendingHistoryClear(userId) ?? -Infinity) >= clearedAt) return
  historyClears.set(userId, clearedAt)
  historyClearCursors.delete(userId)
}

/** `upTo` spares a later clear that came while this one was under way. */
export function clearPendingHistoryClear(userId: string, upTo = Infinity): void {
  const clearedAt = getPendingHistoryClear(userId)
  if (clearedAt === null || clearedAt > upTo) return
  historyClears.delete(userId)
  historyClearCursors.delete(userId)
}

/** The last cloud document that the clear has been through. */
export function getPendingHistoryClearCursor(userId: string): string | null {
  return historyClearCursors.get(userId) ?? null
}

export function setPendingHistoryClearCursor(userId: string, docId: string | null): void {
  if (docId) historyClearCursors.set(userId, docId)
  else historyClearCursors.delete(userId)
}

export function hasPendingOps(userId: string): boolean {
  return (
    getPendingPushes(userId).length > 0 ||
    getPendingDeletes(userId).length > 0 ||
    getPendingHistoryClear(userId) !== null
  )
}

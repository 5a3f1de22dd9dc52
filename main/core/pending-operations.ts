import type { ClipFlag } from '../../packages/shared/clip.ts'
import type { FlagChanges } from '../../packages/shared/cloud-clip-document.ts'
import { AccountValues, PersistedStore } from './persisted-store.ts'

/** Changes of the library that still have to reach the cloud, for each account. */

/** What the cloud needs to forget a clip. Never its text: the user deleted that. */
export interface PendingDelete {
  id: string
  hash: string
  /** When the user deleted it, epoch ms: what was copied later stays. Missing in entries of older versions. */
  at?: number
  /** The server's time up to which this device knew the account then. */
  seen?: number
  /** The clip was pinned or a favourite here. */
  wasKept?: boolean
}

const store = new PersistedStore<{
  pushes: Record<string, string[]>
  restored: Record<string, string[]>
  flagged: Record<string, Record<string, FlagChanges>>
  deletes: Record<string, PendingDelete[]>
  historyClears: Record<string, number>
  historyClearsSeen: Record<string, number>
  historyClearCursors: Record<string, string>
}>('sync-pending', {
  pushes: {},
  restored: {},
  flagged: {},
  deletes: {},
  historyClears: {},
  historyClearsSeen: {},
  historyClearCursors: {},
})

const pushes = new AccountValues(store, 'pushes')
const flagged = new AccountValues(store, 'flagged')
const restored = new AccountValues(store, 'restored')
const deletes = new AccountValues(store, 'deletes')
const historyClears = new AccountValues(store, 'historyClears')
const historyClearsSeen = new AccountValues(store, 'historyClearsSeen')
const historyClearCursors = new AccountValues(store, 'historyClearCursors')

/** It changes with every copy, and what a power cut loses of it is judged by the clocks. */
const copyStore = new PersistedStore<{ copies: Record<string, Record<string, number>> }>(
  'sync-copies',
  { copies: {} },
  { isLasting: false },
)
const copies = new AccountValues(copyStore, 'copies')

/** The user has copied a content at that time, and the account has not had this copy yet. */
export const setUnsentCopy = (userId: string, hash: string, at = Date.now()): void =>
  copies.set(userId, { ...copies.get(userId), [hash]: at })

export const getUnsentCopy = (userId: string, hash: string): number | null => copies.get(userId)?.[hash] ?? null

/** The contents of such copies. */
export const getUnsentCopies = (userId: string): string[] => Object.keys(copies.get(userId) ?? {})

/** Only if it is still the copy made at `at`, and not a later one. */
export function removeUnsentCopy(userId: string, hash: string, at: number): void {
  if (getUnsentCopy(userId, hash) !== at) return
  const { [hash]: _sent, ...others } = copies.get(userId)!
  copies.set(userId, others)
}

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

/** The user has pinned contents or made them favourites, or no longer, and the account does not know it yet. */
export function setPendingFlags(
  userId: string,
  clips: readonly { hash: string; flags: readonly ClipFlag[] }[],
  change: string,
): void {
  const known = { ...flagged.get(userId) }
  for (const { hash, flags } of clips)
    known[hash] = { ...known[hash], ...Object.fromEntries(flags.map((flag) => [flag, change])) }
  flagged.set(userId, known)
}

export function getPendingFlags(userId: string, hash: string): FlagChanges {
  const changes: FlagChanges | number = flagged.get(userId)?.[hash] ?? {}
  // An older version has noted only when either of them was changed.
  return typeof changes === 'number' ? { isPinned: `${changes}`, isFavorite: `${changes}` } : changes
}

/** The contents of such changes. */
export const getFlaggedContents = (userId: string): string[] => Object.keys(flagged.get(userId) ?? {})

/** Only the changes that were sent, and not later ones. */
export function removePendingFlags(userId: string, hash: string, sent: FlagChanges): void {
  const later = Object.entries(getPendingFlags(userId, hash)).filter(
    ([flag, change]) => sent[flag as ClipFlag] !== change,
  )
  forgetPendingFlags(userId, [hash])
  if (later.length > 0) flagged.set(userId, { ...flagged.get(userId), [hash]: Object.fromEntries(later) })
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
  const added = clips
    .filter((clip) => !known.has(clip.id))
    .map(({ id, hash, at, seen, wasKept }) => ({ id, hash, at, seen, wasKept }))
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

/** `seen` is the server's time up to which this device knows the account: what is used there later is not meant. */
export function setPendingHistoryClear(userId: string, clearedAt: number, seen?: number): void {
  const pending = getPendingHistoryClear(userId)
  if ((pending ?? -Infinity) >= clearedAt) return
  if (pending === null && seen !== undefined) historyClearsSeen.set(userId, seen)
  historyClears.set(userId, clearedAt)
  historyClearCursors.delete(userId)
}

/** `upTo` spares a later clear that came while this one was under way. */
export function clearPendingHistoryClear(userId: string, upTo = Infinity): void {
  const clearedAt = getPendingHistoryClear(userId)
  if (clearedAt === null || clearedAt > upTo) return
  historyClears.delete(userId)
  historyClearsSeen.delete(userId)
  historyClearCursors.delete(userId)
}

export const getHistoryClearSeen = (userId: string): number | undefined => historyClearsSeen.get(userId)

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

import type { HandoffWatermark } from '../../packages/shared/live-handoff.ts'
import { AccountValues, PersistedStore } from './persisted-store.ts'

/** How far each account's library has been exchanged with the cloud, so that the next start goes on from there. */

type Times = Record<string, number>

/** A device that never caught up looks this far back. */
export const CATCH_UP_LOOKBACK_MS = 30 * 24 * 3_600_000

/** Without it everything is compared with the cloud once more. */
const isLasting = false

const handoffStore = new PersistedStore<{ watermarks: Record<string, HandoffWatermark>; proven: Times }>(
  'sync-handoff',
  { watermarks: {}, proven: {} },
  { isLasting },
)
const watermarks = new AccountValues(handoffStore, 'watermarks')
const provenHandoffs = new AccountValues(handoffStore, 'proven')

const backfillStore = new PersistedStore<{ done: Times; wiped: Times; cursor: Times; catchUp: Times }>(
  'sync-backfill',
  { done: {}, wiped: {}, cursor: {}, catchUp: {} },
  { isLasting },
)
const done = new AccountValues(backfillStore, 'done')
const wiped = new AccountValues(backfillStore, 'wiped')
const backfillCursors = new AccountValues(backfillStore, 'cursor')
const catchUpTimes = new AccountValues(backfillStore, 'catchUp')

const pullStore = new PersistedStore<{ cursor: Times; clearSeen: Times; backupRestoredAt: number }>(
  'sync-pull',
  { cursor: {}, clearSeen: {}, backupRestoredAt: 0 },
  { isLasting },
)
const pullCursors = new AccountValues(pullStore, 'cursor')
const clearsSeen = new AccountValues(pullStore, 'clearSeen')

interface TimeOfAccounts {
  get(userId: string): number | undefined
  set(userId: string, at: number): void
}

function moveForward(times: TimeOfAccounts, userId: string, at: number): void {
  if ((times.get(userId) ?? -Infinity) < at) times.set(userId, at)
}

export function getHandoffWatermark(userId: string): HandoffWatermark | null {
  return watermarks.get(userId) ?? null
}

export function setHandoffWatermark(userId: string, { seq, eventId }: HandoffWatermark): void {
  watermarks.set(userId, { seq, eventId })
}

/** The highest `seq` that came with a proof of the account's key. */
export const getProvenHandoff = (userId: string): number => provenHandoffs.get(userId) ?? 0
export const setProvenHandoff = (userId: string, seq: number): void => moveForward(provenHandoffs, userId, seq)

/** Up to when the local history is known to be in the cloud. */
export function getCatchUpWatermark(userId: string): number | null {
  return catchUpTimes.get(userId) ?? null
}

export function setCatchUpWatermark(userId: string, at: number): void {
  moveForward(catchUpTimes, userId, at)
}

/** Everything that is here is to be compared with the cloud once more. */
export function catchUpFromBeginning(userId: string): void {
  catchUpTimes.set(userId, 0)
}

export function catchUpSince(userId: string, now = Date.now()): number {
  return getCatchUpWatermark(userId) ?? now - CATCH_UP_LOOKBACK_MS
}

export function isBackfillDone(userId: string): boolean {
  return done.get(userId) !== undefined && wiped.get(userId) === undefined
}

/**
 * Whether this device has never given the account its whole library since the user signed in. Afterwards it knows what the
 * account has yet to hear, also while a wiped history goes up again.
 */
export const isJoining = (userId: string | undefined): boolean => !userId || done.get(userId) === undefined

/** `updatedAt` of the last clip that the upload of the history has queued. */
export function getBackfillCursor(userId: string): number {
  return backfillCursors.get(userId) ?? 0
}

export function setBackfillCursor(userId: string, cursor: number): void {
  backfillCursors.set(userId, cursor)
}

export function markBackfillDone(userId: string, now = Date.now()): void {
  done.set(userId, now)
  wiped.delete(userId)
  backfillCursors.delete(userId)
  setCatchUpWatermark(userId, now)
}

/** What the account has of this device was wiped there: all of it goes up again. */
export function resetBackfill(userId: string, now = Date.now()): void {
  wiped.set(userId, now)
  backfillCursors.delete(userId)
}

/** At sign-out, for every account. */
export function clearBackfill(): void {
  backfillStore.update({ done: {}, wiped: {}, cursor: {}, catchUp: {} })
}

/** The cloud's time up to which remote changes have arrived. */
export function getPullCursor(userId: string): number | null {
  return pullCursors.get(userId) ?? null
}

export function setPullCursor(userId: string, cursor: number): void {
  moveForward(pullCursors, userId, cursor)
}

/** Makes the next pull fetch everything again. */
export function clearPullCursor(userId: string): void {
  pullCursors.delete(userId)
}

/** For every account: the library has lost clips, or is another one. */
export function forgetPullCursors(): void {
  pullStore.update({ cursor: {} })
}

/**
 * The user has put a backup in the place of the library. What the account has got since comes again, but what it deleted
 * until now stays: for that the backup may have been brought back.
 */
export function noteRestoredBackup(now = Date.now()): void {
  pullStore.update({ cursor: {}, backupRestoredAt: now })
}

/** Epoch ms; 0 when there was none. */
export const getBackupRestoredAt = (): number => pullStore.read().backupRestoredAt

/** When the newest cleared history was cleared that this device has followed. */
export function getWipeSeen(userId: string): number {
  return clearsSeen.get(userId) ?? 0
}

export function setWipeSeen(userId: string, at: number): void {
  moveForward(clearsSeen, userId, at)
}

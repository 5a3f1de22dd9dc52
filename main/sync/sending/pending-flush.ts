import {
  clearPendingHistoryClear,
  getPendingHistoryClear,
  getPendingPushes,
  hasPendingOps,
  removePendingPush,
  rotatePendingPush,
} from '../../core/pending-operations.ts'
import { shownText } from '../../core/shown-text.ts'
import { isBackfillDone } from '../../core/sync-progress.ts'
import { isBlockedWriteError, isPermissionDeniedError } from '../../crypto/blocked-writes.ts'
import { type PendingFlush, runningSync, type SyncContext } from '../sync-context.ts'
import {
  isConnectionLoss,
  isSyncTimeoutError,
  StorageRetryableError,
  StorageSkippedError,
  withSyncTimeout,
} from '../../cloud/sync-errors.ts'

/** What could not be sent is tried again this often, and at once when the cloud can be reached again. */
const EVERY_MS = 10_000
const PUSH_LIMIT_MS = 45_000
/** So many pushes in a row without an answer: the connection is dead. */
const TIMEOUTS_IN_A_ROW = 3
const UPLOAD_ATTEMPTS = 20
/** A refusal can be a passing state of the account: only many of them over some time mean this clip. */
const REFUSALS = 10
const REFUSED_FOR_MS = 10 * 60_000

/** What a failed push means for the queue. */
type PushFailure = 'dropped' | 'later' | 'timed out' | 'blocked' | 'offline'

export function createPendingFlush(context: SyncContext): PendingFlush {
  const { library, published, session, encryption, callbacks } = context
  let timer: NodeJS.Timeout | undefined
  let isFlushing = false
  /** A flush whose connection was dropped is still ending: what waits goes over the new one. */
  let isToFlushAgain = false
  const failedUploads = new Map<string, number>()
  const refusals = new Map<string, { count: number; first: number }>()
  /** Why a change was given up in this flush. */
  let givenUp: string | null = null

  function forget(userId: string, clipId: string): void {
    removePendingPush(userId, clipId)
    failedUploads.delete(clipId)
    refusals.delete(clipId)
  }

  function drop(userId: string, clipId: string, reason: string): PushFailure {
    forget(userId, clipId)
    callbacks().skipped({ id: clipId, reason })
    return 'dropped'
  }

  function blocked(userId: string, clipId: string, error: unknown): PushFailure {
    if (isPermissionDeniedError(error)) {
      const { count, first } = refusals.get(clipId) ?? { count: 0, first: Date.now() }
      refusals.set(clipId, { count: count + 1, first })
      if (count + 1 >= REFUSALS && Date.now() - first >= REFUSED_FOR_MS) {
        console.warn(`[sync] dropping pending push ${clipId} after ${count + 1} denied writes:`, shownText(error, ''))
        return drop(userId, clipId, 'the cloud kept refusing it')
      }
      rotatePendingPush(userId, clipId)
    }
    encryption.recoverFromBlockedWrite(userId, error)
    return 'blocked'
  }

  function uploadFailed(userId: string, clipId: string, error: StorageRetryableError): PushFailure {
    const attempts = (failedUploads.get(clipId) ?? 0) + 1
    failedUploads.set(clipId, attempts)
    if (attempts >= UPLOAD_ATTEMPTS) {
      console.warn(`[sync] giving up on pending push ${clipId} after ${attempts} storage failures:`, error.message)
      return drop(userId, clipId, error.message)
    }
    console.warn(`[sync] pending push storage upload failed transiently for ${clipId}; will retry`)
    rotatePendingPush(userId, clipId)
    return 'later'
  }

  function pushFailed(userId: string, clipId: string, error: unknown): PushFailure {
    if (isBlockedWriteError(error)) return blocked(userId, clipId, error)
    if (isSyncTimeoutError(error)) {
      console.warn(`[sync] pending push timed out for ${clipId}; rotating to end of queue`)
      rotatePendingPush(userId, clipId)
      return 'timed out'
    }
    if (error instanceof StorageRetryableError) return uploadFailed(userId, clipId, error)
    if (isConnectionLoss(error)) return 'offline'
    const reason = shownText(error, 'Sync failed')
    console.warn(`[sync] dropping unpushable pending item ${clipId}:`, reason)
    if (error instanceof StorageSkippedError) return drop(userId, clipId, reason)
    forget(userId, clipId)
    givenUp = reason
    return 'dropped'
  }

  async function push(userId: string, clipId: string): Promise<PushFailure | 'done'> {
    const clip = library.isLive(clipId) ? library.getItem(clipId) : null
    try {
      if (clip) await withSyncTimeout(context.push.writeItemToCloud(clip), PUSH_LIMIT_MS, `pending-push ${clipId}`)
      forget(userId, clipId)
      return 'done'
    } catch (error) {
      const failure = pushFailed(userId, clipId, error)
      // Large files take their time: the next flush joins their upload.
      return failure === 'timed out' && clip?.type === 'file' ? 'later' : failure
    }
  }

  /** Resolves to what ended it early, if anything did. */
  async function flushPushes(userId: string): Promise<'blocked' | 'offline' | 'stopped' | null> {
    let timeouts = 0
    for (const clipId of getPendingPushes(userId)) {
      if (runningSync(context)?.userId !== userId) return 'stopped'
      const outcome = await push(userId, clipId)
      if (outcome === 'blocked' || outcome === 'offline') return outcome
      timeouts = outcome === 'timed out' ? timeouts + 1 : outcome === 'done' ? 0 : timeouts
      if (timeouts === TIMEOUTS_IN_A_ROW) return 'offline'
    }
    return null
  }

  async function flushHistoryClear(userId: string): Promise<void> {
    const clearedAt = getPendingHistoryClear(userId)
    if (clearedAt === null) return
    try {
      await context.historyClear.retryPendingHistoryClear(userId, clearedAt)
    } catch (error) {
      if (isConnectionLoss(error)) throw error
      const reason = shownText(error, 'unknown error')
      console.warn('[sync] dropping the queued history clear:', reason)
      givenUp = `Clear history didn't reach your other devices: ${reason}`
    }
    clearPendingHistoryClear(userId, clearedAt)
  }

  function catchUp(userId: string): void {
    if (isBackfillDone(userId)) void context.historyUpload.catchUpLocalHistory(userId)
    else void context.historyUpload.backfillLocalHistory(userId)
  }

  async function flush(userId: string): Promise<void> {
    givenUp = null
    try {
      await context.deletion.flushDeletes(userId)
      await flushHistoryClear(userId)
      const ended = await flushPushes(userId)
      if (ended === 'offline') published.emitState({ status: 'offline', error: null })
      if (ended) return
    } catch (error) {
      // Everything is still in the store.
      if (isConnectionLoss(error)) return published.emitState({ status: 'offline', error: null })
      if (isBlockedWriteError(error)) return encryption.recoverFromBlockedWrite(userId, error)
      givenUp = shownText(error, 'Sync failed')
    }
    if (runningSync(context)?.userId !== userId) return
    published.emitState({
      lastSyncedAt: Date.now(),
      status: givenUp === null ? 'synced' : 'error',
      error: givenUp,
    })
    console.log('[sync] pending offline ops flushed')
    catchUp(userId)
  }

  async function flushPendingOps(): Promise<void> {
    const running = runningSync(context)
    if (isFlushing || !running || !hasPendingOps(running.userId) || Date.now() < context.blockedWritesUntil) return
    isFlushing = true
    try {
      await flush(running.userId)
    } finally {
      isFlushing = false
    }
    if (!isToFlushAgain) return
    isToFlushAgain = false
    await flushPendingOps()
  }

  function tick(): void {
    const running = runningSync(context)
    if (!running) return
    const { userId } = running
    void session.registerDevice(userId)
    const isOwed = context.historyUpload.isCatchUpOwed() && Date.now() >= context.blockedWritesUntil
    if (hasPendingOps(userId)) void flushPendingOps()
    else if (isOwed || published.get().status === 'offline') catchUp(userId)
  }

  return {
    flushPendingOps,
    tick,
    startPendingFlushLoop() {
      if (timer) return
      isToFlushAgain = isFlushing
      void flushPendingOps()
      timer = setInterval(tick, EVERY_MS)
    },
    stopPendingFlushLoop() {
      clearInterval(timer)
      timer = undefined
    },
    forgetAccount() {
      refusals.clear()
    },
  }
}

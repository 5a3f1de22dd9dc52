import { setImmediate as nextTurn } from 'node:timers/promises'
import { CLIP_FLAGS, type ClipboardItem } from '../../../packages/shared/clip.ts'
import { readClipDocument } from '../../../packages/shared/cloud-clip-document.ts'
import { clipContentEventAt, clipShelfRecency } from '../../../packages/shared/shelf-rules.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import {
  addPendingPush,
  forgetPendingFlags,
  getFlaggedContents,
  getUnsentCopies,
  getUnsentCopy,
  removeUnsentCopy,
  setPendingFlags,
} from '../../core/pending-operations.ts'
import {
  catchUpFromBeginning,
  catchUpSince,
  getBackfillCursor,
  isBackfillDone,
  markBackfillDone,
  setBackfillCursor,
  setCatchUpWatermark,
} from '../../core/sync-progress.ts'
import { isBlockedWriteError, isPermissionDeniedError } from '../../crypto/blocked-writes.ts'
import type { PlaceInHistory } from '../../library/clips/clip-reads.ts'
import type { Cloud } from '../../cloud/cloud.ts'
import { publishFailure } from '../account/published-state.ts'
import { type HistoryUpload, runningSync, type SyncContext } from '../sync-context.ts'
import { hasNews } from '../unsent-news.ts'
import { nameOfUse } from '../which-change-wins.ts'
import { errorCode, isConnectionLoss, StorageRetryableError, StorageSkippedError } from '../../cloud/sync-errors.ts'

/** Clips are read and opened so many at a time: pictures can make a library huge. */
const PAGE = 40
const AT_ONCE = 4

const PERMANENT_CODES = new Set(['invalid-argument', 'out-of-range', 'failed-precondition'])
/** The cloud will never take this clip as it is; others go on. */
const isPermanent = (error: unknown) => error instanceof StorageSkippedError || PERMANENT_CODES.has(errorCode(error))

const groupsOf = <Item>(items: readonly Item[], size: number): Item[][] =>
  Array.from({ length: Math.ceil(items.length / size) }, (_, at) => items.slice(at * size, (at + 1) * size))

export function createHistoryUpload(context: SyncContext): HistoryUpload {
  const { library, published, callbacks } = context
  let isBackfillRunning = false
  let isCatchUpRunning = false
  let isToCatchUpAgain = false
  /** Copies that go up meanwhile say nothing of earlier ones. */
  let isOwed = false
  /** A copy was left to its own push. That may never come, as when the user signs out: then the next run sends it. */
  let isPushAwaited = false
  /** Contents that came from the cloud while the history goes up: sending them back would tell nobody anything. */
  const received = new Set<string>()

  function isLeftToItsPush(clip: ClipboardItem): boolean {
    const isOnItsWay = context.push.isOnItsWay(clip)
    isPushAwaited ||= isOnItsWay
    return isOnItsWay
  }
  const isStillRunning = (userId: string) => runningSync(context)?.userId === userId
  const publishSynced = () => published.emitState({ lastSyncedAt: Date.now(), status: 'synced', error: null })

  async function uploadForBackfill(userId: string, clip: ClipboardItem): Promise<void> {
    if (isLeftToItsPush(clip)) return
    try {
      await context.push.writeItemToCloud(clip)
    } catch (error) {
      const { message } = error as Error
      if (error instanceof StorageRetryableError) {
        addPendingPush(userId, clip.id)
        console.warn(`[sync] deferred item ${clip.id} during backfill:`, message)
      } else if (isPermanent(error)) {
        console.warn(`[sync] skipped item ${clip.id} during backfill:`, message)
        callbacks().skipped({ id: clip.id, reason: message })
      } else throw error
    }
  }

  /** Newest first; resolves false when sync was turned off on the way. */
  async function uploadHistory(userId: string): Promise<boolean> {
    let isFirst = true
    let place: PlaceInHistory = { at: getBackfillCursor(userId) || Number.MAX_SAFE_INTEGER }
    for (;;) {
      if (!isStillRunning(userId)) return false
      const page = library.getItemsBefore(place, PAGE)
      if (page.length === 0) return true
      const missing = page.filter(({ id, hash }) => !received.has(hash) && !library.staysHere(id, userId))
      for (const group of groupsOf(missing, AT_ONCE)) {
        await Promise.all(group.map((clip) => uploadForBackfill(userId, clip)))
        if (!isStillRunning(userId)) return false
        setBackfillCursor(userId, group.at(-1)!.updatedAt)
        if (isFirst) {
          isFirst = false
          callbacks().remoteRefresh()
          publishSynced()
        }
      }
      place = { at: page.at(-1)!.updatedAt, id: page.at(-1)!.id }
      // Thousands that need not go up must not hold up everything else.
      if (missing.length === 0) await nextTurn()
    }
  }

  /** Pins and favourites that were here before are news to the account: it adds them to its own. */
  function bringFlags(userId: string): void {
    const clips = library.getFlaggedClips().filter(({ id }) => !library.staysHere(id, userId))
    const flagged = clips.map((clip) => ({ hash: clip.hash, flags: CLIP_FLAGS.filter((flag) => clip[flag]) }))
    setPendingFlags(userId, flagged, nameOfUse(getDeviceId(), Date.now()))
  }

  async function backfillLocalHistory(userId: string): Promise<void> {
    if (isBackfillRunning) {
      isToCatchUpAgain = true
      return
    }
    if (!isStillRunning(userId) || isBackfillDone(userId)) return
    isBackfillRunning = true
    isOwed = true
    if (getBackfillCursor(userId) === 0) {
      setCatchUpWatermark(userId, Date.now())
      bringFlags(userId)
    }
    published.emitState({ status: 'syncing' })
    try {
      if (await uploadHistory(userId)) {
        void context.session.registerDevice(userId)
        // What was copied since it began may have been copied while sync could not run: the catch-up looks at that.
        markBackfillDone(userId, catchUpSince(userId))
        publishSynced()
      }
    } catch (error) {
      if (isStillRunning(userId)) {
        if (isBlockedWriteError(error)) context.encryption.recoverFromBlockedWrite(userId, error)
        else publishFailure(published, error, 'Backfill failed')
      }
    }
    isBackfillRunning = false
    received.clear()
    await catchUpAgain()
  }

  /** Another run was asked for while one was under way, perhaps for another account. */
  async function catchUpAgain(): Promise<void> {
    const userId = runningSync(context)?.userId
    if (!isToCatchUpAgain || !userId) return
    isToCatchUpAgain = false
    await (isBackfillDone(userId) ? catchUpLocalHistory(userId) : backfillLocalHistory(userId))
  }

  /**
   * Whether the cloud lacks a clip: nobody has ever sent its content, or this device was about to and the write was
   * refused. Another device's clip that is gone from the cloud was deleted there. It may also lack only the latest copy
   * of an old clip, when the program was killed before that went up.
   */
  async function isMissingInCloud({ documents }: Cloud, userId: string, clip: ClipboardItem): Promise<boolean> {
    if (hasNews(userId, clip)) return true
    const reservation = await documents.read(`users/${userId}/clip_hashes/${clip.hash}`)
    if (!reservation) return true
    const { clipId } = reservation.fields
    const copiedAt = clipShelfRecency(clip)
    const isOwn = clip.metadata.deviceId === getDeviceId()
    const wasCopiedAgain = copiedAt > clip.createdAt
    if (typeof clipId !== 'string' || !clipId || !(isOwn || wasCopiedAgain)) return false
    const document = await documents.read(`users/${userId}/clipboard/${clipId}`)
    if (!document) return isOwn
    const { deletedAt, createdAt, contentEventAt } = readClipDocument(document)
    return wasCopiedAgain && deletedAt === null && copiedAt > clipContentEventAt(createdAt, contentEventAt)
  }

  /** Returns whether the clip went up. */
  async function uploadForCatchUp(cloud: Cloud, userId: string, clip: ClipboardItem): Promise<boolean> {
    if (!clip.hash || isLeftToItsPush(clip) || library.staysHere(clip.id, userId)) return false
    if (!(await isMissingInCloud(cloud, userId, clip))) return false
    try {
      await context.push.writeItemToCloud(clip)
      return true
    } catch (error) {
      const { message } = error as Error
      if (error instanceof StorageRetryableError) {
        addPendingPush(userId, clip.id)
        console.warn(`[sync] deferred item ${clip.id} during catch-up:`, message)
      } else if (isPermissionDeniedError(error)) {
        addPendingPush(userId, clip.id)
        console.warn(`[sync] queued item ${clip.id} refused during catch-up`)
      } else if (isPermanent(error)) console.warn(`[sync] skipped item ${clip.id} during catch-up:`, message)
      else throw error
      return false
    }
  }

  /** Resolves to how many clips went up; undefined when sync was turned off on the way. */
  async function uploadMissed(userId: string, since: number): Promise<number | undefined> {
    let uploaded = 0
    // A clip of the account has taken the place of some copies: their times say nothing of them. A pin loses its push when
    // its clip is cleared, and comes back with the clip: left unsent, it would stand against the account's for good.
    for (const hash of new Set([...getUnsentCopies(userId), ...getFlaggedContents(userId)])) {
      const running = runningSync(context)
      if (running?.userId !== userId) return undefined
      const clip = library.hasItemWithHash(hash) ? library.getItemByHash(hash) : null
      if (!clip) {
        removeUnsentCopy(userId, hash, getUnsentCopy(userId, hash) ?? 0)
        forgetPendingFlags(userId, [hash])
      } else if (await uploadForCatchUp(running.cloud, userId, clip)) uploaded++
    }
    for (let place: PlaceInHistory = { at: Number.MAX_SAFE_INTEGER }; ;) {
      const page = library.getItemsUsedSince(since, place, PAGE)
      for (const clip of page) {
        const running = runningSync(context)
        if (running?.userId !== userId) return undefined
        if (await uploadForCatchUp(running.cloud, userId, clip)) uploaded++
      }
      const last = page.at(-1)
      if (!last) return uploaded
      await nextTurn()
      place = { at: last.updatedAt, id: last.id }
    }
  }

  async function catchUpLocalHistory(userId: string): Promise<void> {
    if (isCatchUpRunning || isBackfillRunning) {
      // What was copied since that began, with sync turned off and on again, is for another run.
      isToCatchUpAgain = true
      return
    }
    if (!isStillRunning(userId) || !isBackfillDone(userId)) return
    if (Date.now() < context.blockedWritesUntil) {
      isOwed = true
      return
    }
    isCatchUpRunning = true
    isOwed = true
    const startedAt = Date.now()
    const since = catchUpSince(userId)
    try {
      await catchUp(userId, since, startedAt)
    } catch (error) {
      if (isStillRunning(userId)) catchUpFailed(userId, error)
    }
    isCatchUpRunning = false
    await catchUpAgain()
  }

  async function catchUp(userId: string, since: number, startedAt: number): Promise<void> {
    isPushAwaited = false
    const uploaded = await uploadMissed(userId, since)
    const running = runningSync(context)
    if (uploaded === undefined || !running) return
    // There may have been nothing to ask the cloud about: whether it can be reached is still to be seen.
    if (published.get().status === 'offline') await running.cloud.documents.read(`users/${userId}/handoff/active`)
    const hasMore = catchUpSince(userId) < since
    if (!hasMore) setCatchUpWatermark(userId, startedAt)
    isOwed = hasMore || isPushAwaited
    if (uploaded > 0) {
      callbacks().remoteRefresh()
      console.log(`[sync] catch-up uploaded ${uploaded} local clip(s) copied after ${new Date(since).toISOString()}`)
    }
    if (uploaded > 0 || published.get().status === 'offline') publishSynced()
  }

  function catchUpFailed(userId: string, error: unknown): void {
    if (isConnectionLoss(error)) published.emitState({ status: 'offline', error: null })
    else if (isBlockedWriteError(error)) {
      isOwed = true
      context.encryption.recoverFromBlockedWrite(userId, error)
    } else {
      isOwed = false
      console.warn('[sync] catch-up failed:', (error as Error).message)
    }
  }

  return {
    backfillLocalHistory,
    catchUpLocalHistory,
    async uploadImported(userId) {
      catchUpFromBeginning(userId)
      // Until it is done, no copy that goes up may count as having caught up.
      isOwed = true
      await catchUpLocalHistory(userId)
    },
    isCatchUpOwed: () => isOwed,
    noteReceived(clip) {
      if (isBackfillRunning && !hasNews(context.session.user?.uid, clip)) received.add(clip.hash)
    },
    forgetAccount: () => void (isOwed = false),
  }
}

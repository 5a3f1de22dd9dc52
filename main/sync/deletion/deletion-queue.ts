import type { CloudClipboardDocument } from '../../../packages/shared/cloud-clip-document.ts'
import { clipContentEventAt } from '../../../packages/shared/shelf-rules.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import {
  addPendingDeletes,
  forgetPendingFlags,
  getPendingDeletes,
  removePendingDeletes,
  removePendingRestores,
  type PendingDelete,
} from '../../core/pending-operations.ts'
import { shownText } from '../../core/shown-text.ts'
import { isBlockedWriteError } from '../../crypto/blocked-writes.ts'
import { clipsOf } from '../documents/clip-documents.ts'
import { CloudError, SERVER_TIME } from '../../cloud/cloud.ts'
import { documentsOf, isDeleted } from '../documents/deleted-documents.ts'
import { createReservations } from '../documents/reservations.ts'
import { runningSync, type SyncContext } from '../sync-context.ts'
import { errorCode, isConnectionLoss } from '../../cloud/sync-errors.ts'
import { waitingAccount } from '../account/waiting-account.ts'

/** Clips that are deleted in the cloud side by side. */
const DELETES_AT_ONCE = 25
/** A deletion this fresh is for every copy of the content, however another device's clock goes. */
const JUST_NOW_MS = 5_000
/** The cloud tells of them again within seconds. */
const OWN_TOMBSTONES = 5000

/** Deletions on their way to the account: each is written down first, and goes when the cloud can be reached. */
export function createDeletionQueue(context: SyncContext) {
  const { library, session, published } = context
  const reservations = createReservations()
  const ownTombstones = new Set<string>()
  const ownClears = new Set<number>()
  const underWay = new Map<string, Promise<void>>()
  let flush: Promise<void> | null = null

  async function deleteItemFromCloud(userId: string, { id, hash, at = Date.now() }: PendingDelete): Promise<void> {
    const documents = session.cloud?.documents
    if (!documents) throw new CloudError('unavailable', 'Nobody is signed in.')
    const found = await documentsOf(documents, userId, id, hash)
    const live = found.filter((clip) => !isDeleted(clip))
    // What this device wrote last was on its way when the user deleted the clip.
    const backAt = ({ deviceId, restoredAt }: CloudClipboardDocument) => (deviceId === getDeviceId() ? 0 : restoredAt)
    const usedAt = Math.max(
      ...live.map((clip) => Math.max(clipContentEventAt(clip.createdAt, clip.contentEventAt), backAt(clip))),
    )
    // Copied or restored on another device since: then it is back here as well.
    if (usedAt > at && Date.now() - at >= JUST_NOW_MS) {
      if (library.reviveTrashedByHash(hash, usedAt).length > 0) context.callbacks().remoteRefresh()
      return
    }
    const tombstone = { deletedAt: at, updatedAt: at, syncedAt: SERVER_TIME }
    if (ownTombstones.size >= OWN_TOMBSTONES) ownTombstones.delete(ownTombstones.keys().next().value!)
    ownTombstones.add(`${hash} ${at}`)
    if (found.length > 0)
      await documents.writeAll(
        live.map((clip) => ({ kind: 'merge', path: `${clipsOf(userId)}/${clip.id}`, fields: tombstone })),
      )
    // The other devices learn of it also when the cloud never had the clip.
    else {
      const clipId = await reservations.reserve(documents, userId, hash, id)
      const fields = { id: clipId, hash, deviceId: getDeviceId(), ...tombstone }
      await documents.merge(`${clipsOf(userId)}/${clipId}`, fields)
    }
  }

  /** Returns whether the deletion is done with; otherwise it stays in the queue. Rejects where no other would fare better. */
  async function carryOut(userId: string, clip: PendingDelete): Promise<boolean> {
    try {
      await context.push.whenWritten(clip.id)
      if (runningSync(context)?.userId !== userId) return false
      // The content is still here in another clip, or again.
      if (!library.hasItemWithHash(clip.hash)) await deleteItemFromCloud(userId, clip)
      return true
    } catch (error) {
      if (isConnectionLoss(error) || isBlockedWriteError(error)) throw error
      published.emitState({ status: 'error', error: shownText(error, 'Cloud delete failed') })
      return true
    }
  }

  async function workThroughQueue(userId: string): Promise<void> {
    for (;;) {
      const group = getPendingDeletes(userId).slice(0, DELETES_AT_ONCE)
      if (group.length === 0) return
      const done: string[] = []
      const outcomes = await Promise.allSettled(
        group.map((clip) => {
          const step = carryOut(userId, clip).then((isDone) => void (isDone && done.push(clip.id)))
          underWay.set(clip.hash, step)
          return step.finally(() => underWay.delete(clip.hash))
        }),
      )
      removePendingDeletes(userId, done)
      const failed = outcomes.find((outcome) => outcome.status === 'rejected')
      if (failed) throw failed.reason
      if (done.length === 0) return
    }
  }

  /** Brings the deletions to the cloud that wait for it, one run at a time. */
  async function flushDeletes(userId: string): Promise<void> {
    // What was queued while a run was ending is for the next one.
    while (flush) await flush
    if (getPendingDeletes(userId).length === 0) return
    flush = workThroughQueue(userId).finally(() => (flush = null))
    return flush
  }

  async function deleteItems(deleted: readonly Pick<PendingDelete, 'id' | 'hash'>[]): Promise<void> {
    const userId = waitingAccount(context)
    const clips = userId ? deleted.filter(({ id }) => !library.isOfFormerAccount(id, userId)) : []
    if (!userId || clips.length === 0) return
    const at = Date.now()
    addPendingDeletes(
      userId,
      clips.map(({ id, hash }) => ({ id, hash, at })),
    )
    removePendingRestores(
      userId,
      clips.map(({ id }) => id),
    )
    forgetPendingFlags(
      userId,
      clips.map(({ hash }) => hash),
    )
    if (runningSync(context)?.userId !== userId) return
    try {
      await flushDeletes(userId)
    } catch (error) {
      if (isBlockedWriteError(error)) context.encryption.recoverFromBlockedWrite(userId, error)
      else published.emitState({ status: 'offline', error: null })
    }
  }

  /**
   * The user wants clips back before their deletion has reached the cloud: it must not come after them. It waits again
   * when they cannot be restored.
   */
  async function withoutDeletions<Answer>(
    userId: string,
    isMeant: (clip: PendingDelete) => boolean,
    restore: (wasWaiting: boolean) => Promise<Answer>,
  ): Promise<Answer> {
    const meant = getPendingDeletes(userId).filter(isMeant)
    removePendingDeletes(
      userId,
      meant.map(({ id }) => id),
    )
    await Promise.allSettled(meant.map(({ hash }) => underWay.get(hash)))
    try {
      return await restore(meant.length > 0)
    } catch (error) {
      if (errorCode(error) !== 'clip-unavailable') addPendingDeletes(userId, meant)
      throw error
    }
  }

  return {
    deleteItems,
    deleteItemFromCloud,
    flushDeletes,
    withoutDeletions,
    isDeleting(hash: string) {
      const userId = waitingAccount(context)
      return userId !== null && getPendingDeletes(userId).some((clip) => clip.hash === hash)
    },
    whenDeleted: async (hash: string) => underWay.get(hash)?.catch(() => {}),
    isOwnTombstone: (hash: string, deletedAt: number) =>
      ownClears.has(deletedAt) || ownTombstones.has(`${hash} ${deletedAt}`),
    rememberOwnClear: (at: number) => void ownClears.add(at),
  }
}

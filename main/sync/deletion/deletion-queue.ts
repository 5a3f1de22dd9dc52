import { readClipDocument, type CloudClipboardDocument } from '../../../packages/shared/cloud-clip-document.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import {
  addPendingDeletes,
  forgetPendingFlags,
  getPendingDeletes,
  removePendingDeletes,
  removePendingRestores,
  type PendingDelete,
} from '../../core/pending-operations.ts'
import { getPullCursor } from '../../core/sync-progress.ts'
import { shownText } from '../../core/shown-text.ts'
import { isBlockedWriteError } from '../../crypto/blocked-writes.ts'
import { clipsOf } from '../documents/clip-documents.ts'
import { CloudError, SERVER_TIME } from '../../cloud/cloud.ts'
import { certainClockBehind } from '../../cloud/server-clock.ts'
import { documentsOf, isDeleted } from '../documents/deleted-documents.ts'
import { createReservations } from '../documents/reservations.ts'
import { bringBack } from '../receiving/received-clip.ts'
import { runningSync, type SyncContext } from '../sync-context.ts'
import { isConnectionLoss } from '../../cloud/sync-errors.ts'
import { mayDeletionGoUp } from '../which-change-wins.ts'
import { waitingAccount } from '../account/waiting-account.ts'

/** Clips that are deleted in the cloud side by side. */
const DELETES_AT_ONCE = 25
/** The cloud tells of them again within seconds. */
const OWN_TOMBSTONES = 5000

/** Deletions on their way to the account: each is written down first, and goes when the cloud can be reached. */
export function createDeletionQueue(context: SyncContext) {
  const { library, session, published } = context
  const reservations = createReservations()
  const ownTombstones = new Set<string>()
  const ownClears = new Set<number>()
  /** The last use of each content that this device has deleted, so long as its repetition may still come. */
  const deletedUses = new Map<string, string>()
  const underWay = new Map<string, Promise<void>>()
  let flush: Promise<void> | null = null

  function rememberUse(hash: string, use: string): void {
    if (!use) return
    if (deletedUses.size >= OWN_TOMBSTONES) deletedUses.delete(deletedUses.keys().next().value!)
    deletedUses.set(hash, use)
  }

  async function deleteItemFromCloud(
    userId: string,
    { id, hash, at = Date.now(), seen, wasKept }: PendingDelete,
  ): Promise<void> {
    const documents = session.cloud?.documents
    if (!documents) throw new CloudError('unavailable', 'Nobody is signed in.')
    const found = await documentsOf(documents, userId, id, hash)
    // The content is still here in another clip, or again.
    if (library.hasItemWithHash(hash)) return
    const live = found.filter((clip) => !isDeleted(clip))
    // Another device was quicker. What brings the clip back there will bring it back here.
    if (found[0] && live.length === 0) library.trashItemsByHash(hash, found[0].deletedAt!, found[0])
    const deletion = { at, seen, wasKept }
    const wanted = live.find((clip) => !mayDeletionGoUp(deletion, clip, getDeviceId(), Date.now()))
    if (wanted) {
      if (await bringBack(context, wanted, hash)) context.callbacks().remoteRefresh()
      return
    }
    // Whoever deletes a clip has done with its pin as well: the other devices let go of it too.
    const tombstone = { deletedAt: at, updatedAt: at, isPinned: false, isFavorite: false, syncedAt: SERVER_TIME }
    for (const { use } of live) rememberUse(hash, use)
    if (ownTombstones.size >= OWN_TOMBSTONES) ownTombstones.delete(ownTombstones.keys().next().value!)
    ownTombstones.add(`${hash} ${at}`)
    if (live.length > 0) {
      const isDone = await documents.transaction(async (transaction) => {
        const paths = live.map((clip) => `${clipsOf(userId)}/${clip.id}`)
        const now = await Promise.all(paths.map((path) => transaction.read(path)))
        if (now.some((document, at) => !document || readClipDocument(document).use !== live[at]!.use)) return false
        for (const path of paths) transaction.write({ kind: 'merge', path, fields: tombstone })
        return true
      })
      // Another device has used it in this very moment: that use has to be judged as well.
      if (!isDone) await deleteItemFromCloud(userId, { id, hash, at, seen, wasKept })
    }
    // The other devices learn of it also when the cloud never had the clip.
    if (found.length === 0) {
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
      await deleteItemFromCloud(userId, clip)
      return true
    } catch (error) {
      if (isConnectionLoss(error) || isBlockedWriteError(error)) throw error
      published.emitState({ status: 'error', error: shownText(error, 'Cloud delete failed') })
      return true
    }
  }

  /** Until it has fetched the account's history, a device knows by the time alone which uses came before a deletion. */
  async function withServerTime(userId: string, clips: readonly PendingDelete[]): Promise<readonly PendingDelete[]> {
    const documents = session.cloud?.documents
    if (!documents || clips.every(({ seen }) => seen !== undefined)) return clips
    const behind = await certainClockBehind({ documents, userId })
    return clips.map((clip) => ({ ...clip, seen: clip.seen ?? (clip.at && clip.at + behind) }))
  }

  async function workThroughQueue(userId: string): Promise<void> {
    for (;;) {
      const group = getPendingDeletes(userId).slice(0, DELETES_AT_ONCE)
      if (group.length === 0) return
      const done: string[] = []
      const timed = withServerTime(userId, group)
      const outcomes = await Promise.allSettled(
        group.map((clip, at) => {
          const step = timed
            .then((clips) => carryOut(userId, clips[at]!))
            .then((isDone) => void (isDone && done.push(clip.id)))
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

  async function deleteItems(deleted: readonly Pick<PendingDelete, 'id' | 'hash' | 'seen'>[]): Promise<void> {
    const userId = waitingAccount(context)
    const clips = userId ? deleted.filter(({ id }) => !library.staysHere(id, userId)) : []
    if (!userId || clips.length === 0) return
    const at = Date.now()
    const known = getPullCursor(userId) ?? undefined
    addPendingDeletes(
      userId,
      clips.map(({ id, hash, seen = known }) => {
        const clip = library.getItem(id)
        return { id, hash, at, seen, wasKept: !clip || clip.isPinned || clip.isFavorite }
      }),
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
   * The user wants clips back before the account has answered to their deletion: it is not begun any more. Where it is
   * under way, the clips have to go up again after it (`whenDeleted`). Returns what was waiting.
   */
  function takeBack(userId: string, isMeant: (clip: PendingDelete) => boolean): PendingDelete[] {
    const meant = getPendingDeletes(userId).filter(isMeant)
    removePendingDeletes(
      userId,
      meant.map(({ id }) => id),
    )
    return meant
  }

  return {
    deleteItems,
    deleteItemFromCloud,
    flushDeletes,
    takeBack,
    isDeleting(hash: string) {
      const userId = waitingAccount(context)
      return userId !== null && getPendingDeletes(userId).some((clip) => clip.hash === hash)
    },
    /**
     * The write of a use that was deleted here comes once more: its device had no answer when the line broke. The
     * deletion is repeated then.
     */
    isRepetition({ id, hash, use, usedAt }: CloudClipboardDocument) {
      if (!use || deletedUses.get(hash) !== use || library.hasItemWithHash(hash)) return false
      void deleteItems([{ id, hash, seen: usedAt }])
      return true
    },
    deletedUse: (hash: string) => deletedUses.get(hash),
    whenDeleted: async (hash: string) => underWay.get(hash)?.catch(() => {}),
    isOwnTombstone: (hash: string, deletedAt: number) =>
      ownClears.has(deletedAt) || ownTombstones.has(`${hash} ${deletedAt}`),
    rememberOwnClear(at: number, clips: readonly Pick<CloudClipboardDocument, 'hash' | 'use'>[]) {
      ownClears.add(at)
      for (const { hash, use } of clips) rememberUse(hash, use)
    },
  }
}

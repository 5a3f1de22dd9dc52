import { readClipDocument, type CloudClipboardDocument } from '../../packages/shared/cloud-clip-document.ts'
import { isLookAlikeKey } from '../../packages/shared/image-identity.ts'
import type { RecentlyDeletedItem } from '../../packages/shared/search-filters.ts'
import { clipContentEventAt } from '../../packages/shared/shelf-rules.ts'
import { getDeviceId } from '../core/device-identity.ts'
import { Limiter } from '../core/limiter.ts'
import {
  addPendingDeletes,
  addPendingRestores,
  getPendingDeletes,
  removePendingDeletes,
  removePendingRestores,
  type PendingDelete,
} from '../core/pending-operations.ts'
import { isBlockedWriteError } from '../crypto/blocked-writes.ts'
import { decryptCloudRow } from '../crypto/cloud-documents.ts'
import { writeWhatIsAllowed } from './allowed-writes.ts'
import { clipsOf, findClipDocuments, keyFor } from './clip-documents.ts'
import {
  SERVER_TIME,
  type CloudDocument,
  type CloudDocuments,
  type CloudQuery,
  type CloudWrite,
} from './cloud/cloud.ts'
import { createReservations } from './reservations.ts'
import { runningSync, type CloudDeletion, type SyncContext } from './sync-context.ts'
import { isConnectionLoss, shownText } from './sync-errors.ts'
import { waitingAccount } from './waiting-account.ts'

const LIST_MAX = 300
const PAGE = 300
/** Clips that are deleted in the cloud side by side. */
const DELETES_AT_ONCE = 25
const PURGE_BATCH = 50
/** A deletion this fresh is for every copy of the content, however another device's clock goes. */
const JUST_NOW_MS = 5_000
/** Storage lists and deletes one object a request. */
const OBJECT_REQUESTS = 8

/** The cloud tells of them again within seconds. */
const OWN_TOMBSTONES = 5000

class ClipUnavailableError extends Error {
  readonly code = 'clip-unavailable'
  constructor() {
    super('This clip is no longer available.')
  }
}

const isDeleted = ({ deletedAt }: CloudClipboardDocument) => deletedAt !== null

/** False for a document that only tells of the deletion of a clip that the cloud never had. */
const holdsClip = ({ content, storagePath, preview, title, enc }: CloudClipboardDocument) =>
  Boolean(content || storagePath || preview || title || enc?.content || enc?.preview)

const deletedClips = (userId: string, limit: number): CloudQuery => ({
  collection: clipsOf(userId),
  where: [['deletedAt', '>', 0]],
  orderBy: ['deletedAt', 'desc'],
  limit,
})

/** Documents in Recently Deleted, the one deleted last first, some at a time: they can be a whole history. */
async function* deletedPages(documents: CloudDocuments, userId: string): AsyncGenerator<CloudDocument[]> {
  for (let startAfter: CloudDocument | undefined; ;) {
    const page = await documents.query({ ...deletedClips(userId, PAGE), startAfter })
    if (page.length > 0) yield page
    if (page.length < PAGE) return
    startAfter = page.at(-1)
  }
}

/**
 * Recently Deleted of the account. The documents of a deleted clip stay, marked with the time, until the user or the
 * cloud erases them; every step acts on all documents of a content.
 */
export function createCloudDeletion(context: SyncContext): CloudDeletion {
  const { library, session, published } = context
  const reservations = createReservations()
  const objectRequests = new Limiter(OBJECT_REQUESTS)
  const ownTombstones = new Set<string>()
  const ownClears = new Set<number>()
  /** Contents of the documents that the last restore of the whole bin has brought back. */
  const restoredThere = new Set<unknown>()
  const underWay = new Map<string, Promise<void>>()
  let flush: Promise<void> | null = null

  function signedIn(refusal: string) {
    const { cloud, user } = session
    if (!cloud || !user) throw new Error(refusal)
    return { userId: user.uid, documents: cloud.documents, clips: clipsOf(user.uid) }
  }

  /** Different pictures of older versions share a look-alike key: it says nothing of other documents. */
  async function documentsOf(documents: CloudDocuments, userId: string, clipId: string, hash?: string | null) {
    const ofHash = async (wanted: string) =>
      isLookAlikeKey(wanted) ? [] : findClipDocuments(documents, userId, wanted)
    const known = hash ? await ofHash(hash) : []
    if (known.length > 0) return known
    const document = await documents.read(`${clipsOf(userId)}/${clipId}`)
    if (!document) return []
    const itself = readClipDocument(document)
    const others = itself.hash && itself.hash !== hash ? await ofHash(itself.hash) : []
    return others.length > 0 ? others : [itself]
  }

  async function deleteItemFromCloud(userId: string, { id, hash, at = Date.now() }: PendingDelete): Promise<void> {
    const { documents } = signedIn('Sign in to manage deleted clips.')
    const found = await documentsOf(documents, userId, id, hash)
    const isJustDeleted = Date.now() - at < JUST_NOW_MS
    const usedAt = ({ createdAt, contentEventAt, restoredAt }: CloudClipboardDocument) =>
      Math.max(clipContentEventAt(createdAt, contentEventAt), restoredAt)
    const ids = found.filter((clip) => !isDeleted(clip) && (isJustDeleted || usedAt(clip) <= at)).map((clip) => clip.id)
    const tombstone = { deletedAt: at, updatedAt: at, syncedAt: SERVER_TIME }
    if (ownTombstones.size >= OWN_TOMBSTONES) ownTombstones.delete(ownTombstones.keys().next().value!)
    ownTombstones.add(`${hash} ${at}`)
    if (found.length > 0)
      await documents.writeAll(
        ids.map((clipId) => ({ kind: 'merge', path: `${clipsOf(userId)}/${clipId}`, fields: tombstone })),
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

  async function deleteItems(clips: readonly Pick<PendingDelete, 'id' | 'hash'>[]): Promise<void> {
    const userId = waitingAccount(context)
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
    restore: () => Promise<Answer>,
  ): Promise<Answer> {
    const meant = getPendingDeletes(userId).filter(isMeant)
    removePendingDeletes(
      userId,
      meant.map(({ id }) => id),
    )
    await Promise.allSettled(meant.map(({ hash }) => underWay.get(hash)))
    try {
      return await restore()
    } catch (error) {
      if (!(error instanceof ClipUnavailableError)) addPendingDeletes(userId, meant)
      throw error
    }
  }

  async function listRecentlyDeleted(max = LIST_MAX): Promise<RecentlyDeletedItem[]> {
    const { cloud, user } = session
    if (!cloud || !user) return []
    const found = await cloud.documents.query(deletedClips(user.uid, max))
    const listed = new Set<string>()
    return found.flatMap((document) => {
      const sealed = readClipDocument(document)
      const clip = holdsClip(sealed) ? decryptCloudRow(sealed, keyFor(context, user.uid)) : null
      if (!clip || listed.has(clip.hash)) return []
      if (clip.hash && !isLookAlikeKey(clip.hash)) listed.add(clip.hash)
      const { id, type, title, preview, deletedAt, metadata, hash } = clip
      return { id, type, title, preview, deletedAt: deletedAt ?? 0, sensitive: metadata.sensitive === true, hash }
    })
  }

  async function restoreDeletedItem(clipId: string): Promise<void> {
    const { userId } = signedIn('Sign in to restore deleted clips.')
    const hash = library.getHashForId(clipId)
    const isMeant = (clip: PendingDelete) => clip.id === clipId || clip.hash === hash
    return withoutDeletions(userId, isMeant, () => restoreOne(clipId, hash))
  }

  async function restoreOne(clipId: string, hash: string | null): Promise<void> {
    const { userId, documents, clips } = signedIn('Sign in to restore deleted clips.')
    const found = await documentsOf(documents, userId, clipId, hash)
    const clip = found.find(holdsClip)
    if (!clip) throw new ClipUnavailableError()
    const now = Date.now()
    const fields = { deletedAt: null, updatedAt: now, restoredAt: now, syncedAt: SERVER_TIME }
    await documents.writeAll(
      found.map((one) => {
        const path = `${clips}/${one.id}`
        // What only tells of the deletion would delete the clip again on a device that fetches everything.
        return holdsClip(one) ? { kind: 'merge', path, fields } : { kind: 'delete', path }
      }),
    )
    if (clip.hash && !isLookAlikeKey(clip.hash)) library.restoreDeletedByHash(clip.hash)
    // The pull passes over what this device itself has written.
    const restored = await context.pull.storeCloudClip(clip, { updatedAt: now })
    if (restored) context.callbacks().remoteItem(restored)
  }

  async function restoreAll(): Promise<{ restored: number; failed: number }> {
    const { userId, documents } = signedIn('Sign in to restore deleted clips.')
    // Their places in the history stay: `updatedAt` is not touched.
    const fields = { deletedAt: null, restoredAt: Date.now(), syncedAt: SERVER_TIME }
    let restored = 0
    let failed = 0
    restoredThere.clear()
    const marks: CloudDocument[] = []
    for await (const page of deletedPages(documents, userId)) {
      const clips = page.filter((document) => holdsClip(readClipDocument(document)))
      const writes = clips.map(({ path }): CloudWrite => ({ kind: 'update', path, fields }))
      const refused = await writeWhatIsAllowed(documents, writes, 'restore-all batch')
      for (const clip of clips) restoredThere.add(clip.fields.hash)
      marks.push(...page.filter((document) => !clips.includes(document)))
      restored += writes.length - refused.length
      failed += refused.length
    }
    const settled = marks.filter(({ fields: mark }) => restoredThere.has(mark.hash))
    await documents.writeAll(settled.map(({ path }) => ({ kind: 'delete', path })))
    return { restored, failed }
  }

  async function pushRestored(clipIds: readonly string[]): Promise<void> {
    const userId = waitingAccount(context)
    const lost = clipIds.filter((id) => !restoredThere.has(library.getHashForId(id)))
    restoredThere.clear()
    if (!userId || lost.length === 0) return
    addPendingRestores(userId, lost)
    await context.pending.flushPendingOps()
  }

  async function deleteStorageForClip(userId: string, clipId: string): Promise<void> {
    const objects = session.cloud?.objects
    if (!objects) return
    try {
      const paths = await objectRequests.run(() => objects.list(`${clipsOf(userId)}/${clipId}/`))
      await Promise.all(paths.map((path) => objectRequests.run(() => objects.delete(path))))
    } catch (error) {
      console.warn(`[sync] stored files of ${clipId} were not removed:`, error)
    }
  }

  /** Erased for good, a clip has no place in a collection any more: other devices would wait for it there. */
  function forgetMemberships(hashes: ReadonlySet<string>): void {
    for (const hash of hashes)
      if (!library.hasItemWithHash(hash))
        for (const id of library.collectionIdsForHash(hash)) void context.memberships.deleteMembership(id, hash)
  }

  /**
   * Erases clips for good, their files before the documents that name them: what a quit leaves over can be erased again.
   * The mark that a clip was deleted stays for devices that are away just now.
   */
  async function purge(documents: CloudDocuments, userId: string, clips: readonly CloudClipboardDocument[]) {
    await Promise.all(
      clips
        .filter(({ type, storagePath }) => storagePath || type === 'file')
        .map(({ id }) => deleteStorageForClip(userId, id)),
    )
    for (let from = 0; from < clips.length; from += PURGE_BATCH)
      await documents.writeAll(
        clips.slice(from, from + PURGE_BATCH).map(({ id, hash, deletedAt }) => ({
          kind: 'set',
          path: `${clipsOf(userId)}/${id}`,
          fields: { id, hash, deviceId: getDeviceId(), deletedAt, updatedAt: deletedAt, syncedAt: SERVER_TIME },
        })),
      )
    forgetMemberships(new Set(clips.map(({ hash }) => hash)))
  }

  return {
    deleteItem: (clip) => deleteItems([clip]),
    deleteItems,
    deleteItemFromCloud,
    flushDeletes,
    isDeleting(hash) {
      const userId = waitingAccount(context)
      return userId !== null && getPendingDeletes(userId).some((clip) => clip.hash === hash)
    },
    whenDeleted: async (hash) => underWay.get(hash)?.catch(() => {}),
    isOwnTombstone: (hash, deletedAt) => ownClears.has(deletedAt) || ownTombstones.has(`${hash} ${deletedAt}`),
    rememberOwnClear: (at) => void ownClears.add(at),
    listRecentlyDeleted,
    restoreDeletedItem,
    restoreAllDeleted: async () =>
      withoutDeletions(signedIn('Sign in to restore deleted clips.').userId, () => true, restoreAll),
    pushRestored,
    deleteStorageForClip,

    async purgeDeletedItem(clipId) {
      const { userId, documents } = signedIn('Sign in to manage deleted clips.')
      await flushDeletes(userId)
      const found = await documentsOf(documents, userId, clipId, library.getHashForId(clipId))
      await purge(
        documents,
        userId,
        found.filter((clip) => isDeleted(clip) && holdsClip(clip)),
      )
      return found[0]?.hash || null
    },

    async purgeAllDeleted() {
      const { userId, documents } = signedIn('Sign in to manage deleted clips.')
      await flushDeletes(userId)
      let purged = 0
      for await (const page of deletedPages(documents, userId)) {
        const clips = page.map((document) => readClipDocument(document)).filter(holdsClip)
        await purge(documents, userId, clips)
        purged += clips.length
      }
      return purged
    },
  }
}

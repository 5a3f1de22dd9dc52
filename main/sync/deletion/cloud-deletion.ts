import {
  holdsClip,
  isErased,
  readClipDocument,
  type CloudClipboardDocument,
} from '../../../packages/shared/cloud-clip-document.ts'
import { isLookAlikeKey } from '../../../packages/shared/image-identity.ts'
import { clipContentEventAt } from '../../../packages/shared/shelf-rules.ts'
import type { RecentlyDeletedItem } from '../../../packages/shared/search-filters.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import { Limiter } from '../../core/limiter.ts'
import { addPendingDeletes, addPendingRestores, type PendingDelete } from '../../core/pending-operations.ts'
import { decryptCloudRow } from '../../crypto/cloud-documents.ts'
import { sealErasure } from '../../crypto/readable-documents.ts'
import { writeWhatIsAllowed } from '../../cloud/allowed-writes.ts'
import { clipsOf, keyFor } from '../documents/clip-documents.ts'
import {
  SERVER_TIME,
  type CloudDocument,
  type CloudDocuments,
  type CloudFields,
  type CloudWrite,
} from '../../cloud/cloud.ts'
import { deletedClips, deletedPages, documentsOf, isDeleted, markOfDeletion } from '../documents/deleted-documents.ts'
import { createDeletionQueue } from './deletion-queue.ts'
import type { CloudDeletion, SyncContext } from '../sync-context.ts'
import { dateOfReturn, nameOfUse } from '../which-change-wins.ts'
import { waitingAccount } from '../account/waiting-account.ts'
import { storeCloudClip } from '../receiving/received-clip.ts'

const LIST_MAX = 300
const PURGE_BATCH = 50
/** Storage lists and deletes one object a request. */
const OBJECT_REQUESTS = 8

class ClipUnavailableError extends Error {
  readonly code = 'clip-unavailable'
  constructor() {
    super('This clip is no longer available.')
  }
}

/**
 * Recently Deleted of the account. The documents of a deleted clip stay, marked with the time, until the user or the
 * cloud erases them; every step acts on all documents of a content.
 */
export function createCloudDeletion(context: SyncContext): CloudDeletion {
  const { library, session } = context
  const { takeBack, deleteItems, ...queue } = createDeletionQueue(context)
  const objectRequests = new Limiter(OBJECT_REQUESTS)
  /** Contents of the documents that the last restore of the whole bin has brought back. */
  const restoredThere = new Set<unknown>()

  function signedIn(refusal: string) {
    const { cloud, user } = session
    if (!cloud || !user) throw new Error(refusal)
    return { userId: user.uid, documents: cloud.documents, clips: clipsOf(user.uid) }
  }

  /** None for a clip that must not reach the account: asking for it would name its hash there. */
  const knownDocuments = async (documents: CloudDocuments, userId: string, clipId: string, hash: string | null) =>
    library.staysHere(clipId, userId) ? [] : documentsOf(documents, userId, clipId, hash)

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
    // The account may never have heard of the deletion: it is taken back here, and there when it can be reached.
    if (takeBack(userId, isMeant).length > 0 && hash) throw new ClipUnavailableError()
    return restoreOne(clipId, hash)
  }

  async function restoreOne(clipId: string, hash: string | null): Promise<void> {
    const { userId, documents, clips } = signedIn('Sign in to restore deleted clips.')
    const found = await knownDocuments(documents, userId, clipId, hash)
    const clip = found.find(holdsClip)
    if (!clip) throw new ClipUnavailableError()
    const now = Date.now()
    // The deletion has taken them off everywhere else.
    const flags = library.getTrashedFlags(clip.hash)
    const fields = {
      ...flags,
      deletedAt: null,
      updatedAt: now,
      restoredAt: Math.max(...found.map((one) => dateOfReturn(one, now))),
      use: nameOfUse(getDeviceId(), now),
      usedAt: SERVER_TIME,
      deviceId: getDeviceId(),
      syncedAt: SERVER_TIME,
    }
    await documents.writeAll(
      found.map((one) => {
        const path = `${clips}/${one.id}`
        // A document that only records the deletion would delete the clip again on a device that fetches everything.
        return holdsClip(one) ? { kind: 'merge', path, fields } : { kind: 'delete', path }
      }),
    )
    if (clip.hash && !isLookAlikeKey(clip.hash)) library.restoreDeletedByHash(clip.hash)
    // The pull skips what this device itself has written.
    const stored = await storeCloudClip(context, { ...clip, ...flags, deletedAt: null }, { updatedAt: now })
    const restored = stored ?? library.restoreDeletedItemLocal(clipId)
    if (restored) context.callbacks().remoteItem(restored)
  }

  async function restoreAll(): Promise<{ restored: number; failed: number }> {
    const { userId, documents } = signedIn('Sign in to restore deleted clips.')
    const now = Date.now()
    const deviceId = getDeviceId()
    const fields = {
      deletedAt: null,
      deviceId,
      use: nameOfUse(deviceId, now),
      usedAt: SERVER_TIME,
      syncedAt: SERVER_TIME,
    }
    let restored = 0
    let failed = 0
    restoredThere.clear()
    const marks: CloudDocument[] = []
    for await (const page of deletedPages(documents, userId)) {
      const clips = page.filter((document) => holdsClip(readClipDocument(document)))
      const writes = clips.map((document): CloudWrite => {
        const clip = readClipDocument(document)
        const { createdAt, contentEventAt, updatedAt } = clip
        // The deletion has put its own time there: each clip goes back to its place in the history.
        const copiedAt = clipContentEventAt(createdAt, contentEventAt) || updatedAt
        return {
          kind: 'update',
          path: document.path,
          fields: {
            ...fields,
            ...library.getTrashedFlags(clip.hash),
            restoredAt: dateOfReturn(clip, now),
            updatedAt: copiedAt,
          },
        }
      })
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

  /** Of a clip that is only marked as deleted, other devices may still have the content. Copied again, it stays. */
  const isToErase = (clip: CloudClipboardDocument): boolean =>
    holdsClip(clip) || !(isErased(clip) || library.hasItemWithHash(clip.hash))

  /** Erased for good, a clip has no place in a collection any more: other devices would wait for it there. */
  function forgetMemberships(hashes: ReadonlySet<string>): void {
    for (const hash of hashes)
      if (!library.hasItemWithHash(hash))
        for (const id of library.collectionIdsForHash(hash)) {
          library.deleteMembershipFromCloud(id, hash)
          void context.memberships.deleteMembership(id, hash)
        }
  }

  /**
   * Erases clips for good, their files before the documents that name them: what a quit leaves over can be erased again.
   * The mark that a clip was deleted stays, so that the other devices erase it as well.
   */
  async function purge(documents: CloudDocuments, userId: string, clips: readonly CloudClipboardDocument[]) {
    await Promise.all(
      clips
        .filter(({ type, storagePath }) => storagePath || type === 'file')
        .map(({ id }) => deleteStorageForClip(userId, id)),
    )
    const now = Date.now()
    const key = keyFor(context, userId)
    const markOfErasure = (clip: CloudClipboardDocument): CloudFields => {
      const erasedAt = Math.max(now, clip.deletedAt ?? 0)
      const proof = key && { enc: sealErasure(key, clip.hash, erasedAt), e2eeKeyId: context.held.keyId || null }
      return { ...markOfDeletion(clip), erasedAt, ...proof }
    }
    for (let from = 0; from < clips.length; from += PURGE_BATCH)
      await documents.writeAll(
        clips.slice(from, from + PURGE_BATCH).map((clip) => ({
          kind: 'set',
          path: `${clipsOf(userId)}/${clip.id}`,
          fields: markOfErasure(clip),
        })),
      )
    forgetMemberships(new Set(clips.map(({ hash }) => hash)))
  }

  return {
    ...queue,
    deleteItem: (clip) => deleteItems([clip]),
    takeBackItem: async (clip) => {
      if (!context.push.forgetCopy(clip)) await deleteItems([clip])
    },
    deleteItems,
    listRecentlyDeleted,
    restoreDeletedItem,
    async restoreAllDeleted() {
      const { userId } = signedIn('Sign in to restore deleted clips.')
      const waiting = takeBack(userId, () => true)
      try {
        const answer = await restoreAll()
        // Their deletion may still be under way: they go up again after it.
        for (const { hash } of waiting) restoredThere.delete(hash)
        return answer
      } catch (error) {
        addPendingDeletes(userId, waiting)
        throw error
      }
    },
    pushRestored,
    deleteStorageForClip,

    async purgeDeletedItem(clipId) {
      const { userId, documents } = signedIn('Sign in to manage deleted clips.')
      await queue.flushDeletes(userId)
      const found = await knownDocuments(documents, userId, clipId, library.getHashForId(clipId))
      await purge(
        documents,
        userId,
        found.filter((clip) => isDeleted(clip) && isToErase(clip)),
      )
      return found[0]?.hash || null
    },

    async purgeAllDeleted() {
      const { userId, documents } = signedIn('Sign in to manage deleted clips.')
      await queue.flushDeletes(userId)
      let purged = 0
      for await (const page of deletedPages(documents, userId)) {
        const clips = page.map((document) => readClipDocument(document)).filter(isToErase)
        await purge(documents, userId, clips)
        purged += clips.length
      }
      return purged
    },
  }
}

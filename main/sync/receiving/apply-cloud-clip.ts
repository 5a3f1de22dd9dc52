import { CLIP_FLAGS, type ClipboardItem } from '../../../packages/shared/clip.ts'
import type { CloudDocument } from '../../cloud/cloud.ts'
import {
  type CloudClipboardDocument,
  isErased,
  isWholeClip,
  readClipDocument,
} from '../../../packages/shared/cloud-clip-document.ts'
import { isLookAlikeKey } from '../../../packages/shared/image-identity.ts'
import { HANDOFF_APPLY_WINDOW_MS } from '../../../packages/shared/live-handoff.ts'
import { clipShelfRecency } from '../../../packages/shared/shelf-rules.ts'
import { LARGE_CONTENT_THRESHOLD } from '../../core/configuration.ts'
import { forgetPendingFlags, getUnsentCopy, setUnsentCopy } from '../../core/pending-operations.ts'
import { getBackupRestoredAt, isBackfillDone, isJoining } from '../../core/sync-progress.ts'
import { mayErase, provenCopyTime } from '../../crypto/readable-documents.ts'
import { isUnproven } from '../../../packages/shared/unproven-clips.ts'
import { reachHere, storeCloudClip, takeFlags } from './received-clip.ts'
import type { SyncContext } from '../sync-context.ts'
import { newsOf } from '../unsent-news.ts'
import { deletedUpTo, type News, NO_NEWS } from '../which-change-wins.ts'

/** A copy goes up by itself, once it is known where it came from. */
const COPY_ON_ITS_WAY_MS = 10_000

/** What the pages have yet to hear: "listed" when their lists may be out of date. */
export type Applied = 'nothing' | 'told' | 'listed'

/**
 * A clip that is live here although the account says that it was deleted or erased is a newer copy: the account gets it,
 * unless it waits for its upload anyway.
 */
function giveBack({ library, push, session }: SyncContext, hash: string): void {
  const clip = hash && !isLookAlikeKey(hash) && library.hasItemWithHash(hash) ? library.getItemByHash(hash) : null
  if (!clip || !session.user) return
  const copiedAt = getUnsentCopy(session.user.uid, hash)
  if (copiedAt !== null && Date.now() - copiedAt < COPY_ON_ITS_WAY_MS) return
  if (copiedAt === null) setUnsentCopy(session.user.uid, hash)
  void push.pushItem(clip)
}

function newsHere({ library, session }: SyncContext, hash: string): News {
  const clip = library.hasItemWithHash(hash) ? library.getItemByHash(hash) : null
  return clip ? newsOf(session.user?.uid, clip) : NO_NEWS
}

/** A readable document stands where the account had this device's clip sealed: it gets that again. */
function sealAgain({ library, push, session }: SyncContext, { id, hash }: CloudClipboardDocument): void {
  // Before, the whole history goes up anyway.
  if (!session.user || !isBackfillDone(session.user.uid)) return
  const clip = library.isLive(id) ? library.getItem(id) : library.hasItemWithHash(hash) && library.getItemByHash(hash)
  if (clip && !isUnproven(clip.hash)) void push.pushItem(clip, { flags: CLIP_FLAGS })
}

/** `hash` is what the clip goes by on this device. */
function deleteHere(context: SyncContext, clip: CloudClipboardDocument, deletedAt: number, hash: string): void {
  const { library, callbacks, deletion, held } = context
  const { id } = clip
  const news = newsHere(context, hash)
  const until = deletedUpTo({ ...clip, deletedAt }, news, isJoining(context.session.user?.uid))
  const trashed = library.trashItemsByHash(hash, deletedAt, {
    id,
    use: clip.use,
    // What was still live here can be restored first, however often the news comes.
    binnedAt: isErased(clip) ? clip.erasedAt + 1 : deletedAt,
    // By the same clock, what was copied here after it stays.
    until: deletion.isOwnTombstone(hash, deletedAt) ? Math.min(deletedAt, until) : until,
  })
  if (trashed.length > 0) {
    callbacks().remoteDelete(trashed)
    if (context.session.user) forgetPendingFlags(context.session.user.uid, [hash])
  }
  // The account tells by itself which collections it is no longer in: a device that still has the clip may have added some.
  if (isErased(clip) && mayErase(held.key, clip))
    library.purgeDeletedByHash(hash, clip.erasedAt, { memberships: 'none' })
  giveBack(context, hash)
}

function applyTombstone(context: SyncContext, clip: CloudClipboardDocument, deletedAt: number): Applied {
  if (deletedAt < getBackupRestoredAt()) return 'nothing'
  const hashHere = context.library.getHashForId(clip.id)
  // The user may have copied the same himself since it came readable.
  if (hashHere !== null && isUnproven(hashHere)) deleteHere(context, clip, deletedAt, hashHere)
  deleteHere(context, clip, deletedAt, clip.hash)
  return 'told'
}

/** Brings back what was deleted here before another device used it again, or that another device keeps on purpose. */
function revive({ library, deletion, clockBehind }: SyncContext, clip: CloudClipboardDocument): boolean {
  // A deletion made here that still waits decides for itself, when it goes up, whether the clip comes back.
  if (library.hasOnlyDeletedItemWithHash(clip.hash) && deletion.isDeleting(clip.hash)) return false
  const deletedUse = deletion.deletedUse(clip.hash)
  // By this device's clock, where the server has told the time of it; what was deleted here just now is known better.
  const usedAt = clip.usedAt ? clip.usedAt - clockBehind : Math.max(clip.updatedAt, clip.restoredAt)
  const at = deletedUse && clip.use && deletedUse !== clip.use ? Infinity : usedAt
  const revived = at > 0 ? library.reviveTrashedByHash(clip.hash, { at, use: clip.use }, clip.id) : []
  if (clip.isPinned || clip.isFavorite) revived.push(...library.reviveTrashedForKeep(clip.hash, clip.id))
  return revived.length > 0
}

const liveHere = ({ library }: SyncContext, { id, hash }: CloudClipboardDocument): ClipboardItem | null =>
  isLookAlikeKey(hash) ? (library.isLive(id) ? library.getListItem(id) : null) : library.getListItemByHash(hash)

/** A device that has only the small version of a picture, or none of the files, may have written the document. */
function hasMoreHere({ library }: SyncContext, stored: ClipboardItem): boolean {
  if (stored.type === 'file') return stored.content !== ''
  const isFullPicture = stored.type === 'image' && !stored.metadata.storagePath
  return isFullPicture && library.resolveImageContent(stored).length > LARGE_CONTENT_THRESHOLD
}

/** Does to the library what one clip of the cloud asks for. */
export async function applyCloudClip(
  context: SyncContext,
  document: CloudDocument,
  /** This device. */
  deviceId: string,
): Promise<Applied> {
  const { callbacks, held } = context
  const clip = readClipDocument(document)
  if (clip.deletedAt !== null) return applyTombstone(context, clip, clip.deletedAt)
  if (context.deletion.isRepetition(clip)) return 'nothing'
  const isOwn = clip.deviceId === deviceId
  const isIgnored = reachHere(context, clip) === 'ignored'
  const isRevived = !isIgnored && revive(context, clip)
  if (!isWholeClip(clip)) {
    giveBack(context, clip.hash)
    return isRevived ? 'listed' : 'nothing'
  }
  if (isIgnored) {
    sealAgain(context, clip)
    return 'nothing'
  }
  // What came readable before gives way to the sealed clip, also to one that was copied and sealed here.
  const here = isOwn && !isUnproven(context.library.getHashForId(clip.id)) ? liveHere(context, clip) : null
  // This device wrote the document last, but another one may have pinned the clip in between.
  if (here) return takeFlags(context, here, clip) !== here || isRevived ? 'listed' : 'nothing'

  const stored = await storeCloudClip(context, clip)
  if (!stored) return isRevived ? 'listed' : 'nothing'
  if (stored.copyCount === clip.copyCount && !hasMoreHere(context, stored))
    context.historyUpload.noteReceived({ id: stored.id, hash: clip.hash })
  const isRecent = (copiedAt: number) => Date.now() - copiedAt <= HANDOFF_APPLY_WINDOW_MS
  if (!isRecent(clipShelfRecency(stored)) || !isRecent(provenCopyTime(held.key, clip))) return 'listed'
  callbacks().remoteItem(stored)
  return 'told'
}

import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import type { CloudClipboardDocument } from '../../../packages/shared/cloud-clip-document.ts'
import { isLookAlikeKey } from '../../../packages/shared/image-identity.ts'
import { clipContentEventAt, clipShelfRecency } from '../../../packages/shared/shelf-rules.ts'
import { isUnproven } from '../../../packages/shared/unproven-clips.ts'
import { increment, SERVER_TIME } from '../../cloud/cloud.ts'
import { StorageSkippedError } from '../../cloud/sync-errors.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import { getUnsentCopy, removeUnsentCopy } from '../../core/pending-operations.ts'
import { isJoining } from '../../core/sync-progress.ts'
import { E2eeLockedWriteError } from '../../crypto/blocked-writes.ts'
import { decryptCloudRow } from '../../crypto/cloud-documents.ts'
import { copyTimeThere, isGenuine } from '../../crypto/readable-documents.ts'
import {
  clipFields,
  findClipDocuments,
  flagFields,
  keyFor,
  mergeClipboardDoc,
  needsKey,
  sealClip,
} from '../documents/clip-documents.ts'
import type { Reservations } from '../documents/reservations.ts'
import { readFileAssets } from '../files/file-assets.ts'
import type { SyncContext } from '../sync-context.ts'
import { forgetNews, newsOf } from '../unsent-news.ts'
import { dateOfReturn, formattingOnAllDevices, mayGoUp, nameOfUse, type News, NO_NEWS } from '../which-change-wins.ts'
import { createClipContent } from './clip-content.ts'

/** A document of the cloud holds a mebibyte, names of its fields included. */
const DOCUMENT_LIMIT = 1_040_000

/** What a write means to the account. */
export interface WriteJudgement {
  /** The content is new to the account, or was copied again: that is worth a place on the other devices' clipboards. */
  isNewCopy: boolean
  /** When the content was last really copied. */
  contentEventAt: number
}

/**
 * Compares a clip with the account's document of the same content. Null when the content was deleted there: writing it
 * would bring it back everywhere.
 */
export function judgeWrite(
  clip: ClipboardItem,
  found: CloudClipboardDocument | undefined,
  news: News = NO_NEWS,
  isJoining = true,
  knownCopyAt = found ? clipContentEventAt(found.createdAt, found.contentEventAt) : 0,
): WriteJudgement | null {
  const copiedAt = clipShelfRecency(clip)
  if (!found) return { isNewCopy: true, contentEventAt: copiedAt }
  if (!mayGoUp(clip, found, news, isJoining)) return null
  const contentEventAt = Math.max(copiedAt, knownCopyAt)
  if (news.copy !== null && news.copy !== found.use) return { isNewCopy: true, contentEventAt }
  if (found.deletedAt !== null) return { isNewCopy: copiedAt > found.deletedAt, contentEventAt }
  // Under another id the counts are those of two devices and say nothing of a new copy.
  const isNewCopy = found.id === clip.id ? clip.copyCount > found.copyCount : copiedAt > knownCopyAt
  return { isNewCopy, contentEventAt }
}

/** Writing one clip to the account whole: the same content of all devices ends in one document. */
export function createClipWrite(context: SyncContext, reservations: Reservations) {
  const { library, session } = context
  const placeContent = createClipContent(context)

  /** A picture of an older version shares its hash with others that look like it. Its collections go with the new one. */
  function withExactHash(clip: ClipboardItem): ClipboardItem {
    const hash = library.exactHash(clip.id) ?? clip.hash
    for (const member of library.getManualMemberships())
      if (member.hash === hash) void context.memberships.pushMembership(member.collectionId, hash, member.sortOrder)
    return { ...clip, hash }
  }

  /** The account has had this clip, and it was deleted there since: here it was only kept until that was known. */
  function letGo(uid: string, { hash }: ClipboardItem, { deletedAt }: CloudClipboardDocument): void {
    const copiedAt = getUnsentCopy(uid, hash)
    if (copiedAt === null) return
    removeUnsentCopy(uid, hash, copiedAt)
    const trashed = library.trashItemsByHash(hash, deletedAt!)
    if (trashed.length > 0) context.callbacks().remoteDelete(trashed)
  }

  /** Where the clip stands in the account, or is to stand: the device that writes a content first fixes its id for all. */
  async function placeOf(userId: string, clip: ClipboardItem, found: CloudClipboardDocument | undefined) {
    const cloud = session.cloud!
    const key = keyFor(context, userId)
    const proposed = found?.deletedAt === null ? found.id : clip.id
    const clipId = await reservations.reserve(cloud.documents, userId, clip.hash, proposed)
    // Nothing that somebody without the key has written becomes a part of the clip.
    const known = found && isGenuine(key, found) ? decryptCloudRow(found, key) : null
    return { cloud, userId, clipId, known }
  }

  /** Returns without a write when there is nothing that the account may have. */
  return async function writeItemToCloudNow(asked: ClipboardItem, allowHandoff = false): Promise<void> {
    const { cloud, user } = session
    if (!cloud || !user || isUnproven(asked.hash)) return
    const { uid } = user
    if (library.staysHere(asked.id, uid)) return
    if (needsKey(context, uid)) throw new E2eeLockedWriteError()
    // Its envelope would take the place of the content that the account still has.
    if (library.isUnreadable(asked)) throw new StorageSkippedError('it cannot be read any more')

    const given = isLookAlikeKey(asked.hash) ? withExactHash(asked) : asked
    const [found] = await findClipDocuments(cloud.documents, uid, given.hash, 1)
    const news = newsOf(uid, given)
    const flags = flagFields(library.getListItem(given.id) ?? given, found, news)
    const copyAtThere = found && copyTimeThere(keyFor(context, uid), found)
    const judgement = judgeWrite(given, found, news, isJoining(uid), copyAtThere)
    if (!judgement) return letGo(uid, given, found!)
    const { isNewCopy, contentEventAt } = judgement
    const isRevived = found && found.deletedAt !== null
    if (isRevived) console.info('[file-transfer] reviving tombstone', given.hash, found.id, given.id, found.deletedAt)

    const place = await placeOf(uid, given, found)
    const createdAt =
      place.clipId === given.id ? given.createdAt : Math.min(given.createdAt, found?.createdAt || Infinity)
    const whole = { ...given, createdAt, content: library.resolveImageContent(given) }
    const isCopiedHere = news.copy !== null
    const { clip, content, storagePath } = await placeContent(whole, place, { isCopiedHere, contentEventAt })
    const metadata = { ...clip.metadata, ...formattingOnAllDevices(clip.metadata, place.known, news) }
    const written = { clipId: place.clipId, contentEventAt, content, storagePath, metadata }
    const fields = {
      ...sealClip(context, uid, clipFields(clip, written)),
      ...flags,
      ...((isNewCopy || isRevived) && { deletedAt: null }),
      // Devices that have the content in Recently Deleted, or are about to delete it, keep it with this one. Old history
      // that only goes up again, as after a change of the encryption, is no use of it.
      ...((isRevived || (isNewCopy && (found || isCopiedHere))) && {
        restoredAt: dateOfReturn(found, Date.now()),
        use: news.copy ?? nameOfUse(getDeviceId(), Date.now()),
        usedAt: SERVER_TIME,
      }),
      ...(isNewCopy && { copyCount: increment(1) }),
    }
    // A copied web page can bring more beside its text than a document holds.
    const size = Buffer.byteLength(JSON.stringify(fields))
    if (size > DOCUMENT_LIMIT) throw new StorageSkippedError(`content too large to inline (${size} bytes) — kept local`)
    await mergeClipboardDoc(cloud.documents, uid, place.clipId, fields)
    forgetNews(uid, given, news)

    // The user may have deleted it since.
    const canBePasted = library.isLive(given.id) && (clip.type !== 'file' || readFileAssets(clip.metadata).length > 0)
    // The clip itself is dated after all others, also after those of a clock that goes ahead.
    const copiedAt = news.copiedAt || contentEventAt
    await context.handoff
      .publishHandoff(
        clip,
        place.clipId,
        allowHandoff && isNewCopy && canBePasted,
        copiedAt,
        storagePath ?? place.known?.storagePath,
      )
      .catch((error) => console.warn('[handoff] publish failed:', error))
  }
}

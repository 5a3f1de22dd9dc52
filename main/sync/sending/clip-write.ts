import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import type { CloudClipboardDocument } from '../../../packages/shared/cloud-clip-document.ts'
import { filesLeftBehind } from '../../../packages/shared/files-left-behind.ts'
import { formatFileBytes } from '../../../packages/shared/file-display.ts'
import { isLookAlikeKey } from '../../../packages/shared/image-identity.ts'
import { clipContentEventAt, clipShelfRecency } from '../../../packages/shared/shelf-rules.ts'
import { storedPaths } from '../../capture/files/file-clips.ts'
import { makeThumbnail, prepareFullResPng } from '../../capture/files/thumbnails.ts'
import { LARGE_CONTENT_THRESHOLD } from '../../core/configuration.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import {
  getPendingFlags,
  getUnsentCopy,
  removePendingFlags,
  removeUnsentCopy,
  removePendingRestores,
} from '../../core/pending-operations.ts'
import { isBackfillDone } from '../../core/sync-progress.ts'
import { E2eeLockedWriteError, isBlockedWriteError } from '../../crypto/blocked-writes.ts'
import { decryptCloudRow } from '../../crypto/cloud-documents.ts'
import { encryptBuffer, normalizeE2eeKeyId } from '../../crypto/envelopes.ts'
import { copyTimeThere, isSealed } from '../../crypto/readable-documents.ts'
import { isUnproven } from '../../../packages/shared/unproven-clips.ts'
import { isRecoveryCodeClip } from '../../../packages/shared/recovery-clip.ts'
import {
  clipFields,
  clipsOf,
  findClipDocuments,
  keyFor,
  mergeClipboardDoc,
  needsKey,
  sealClip,
} from '../documents/clip-documents.ts'
import { increment, SERVER_TIME, type Cloud, type CloudFields } from '../../cloud/cloud.ts'
import { readFileAssets } from '../files/file-assets.ts'
import { buildFileClipStubMetadata } from '../files/file-clip-stub.ts'
import { settleFlags } from '../receiving/received-clip.ts'
import type { Reservations } from '../documents/reservations.ts'
import type { SyncContext } from '../sync-context.ts'
import { newsOf } from '../unsent-news.ts'
import { dateOfReturn, mayGoUp, nameOfUse, type News, NO_NEWS } from '../which-change-wins.ts'
import { isTransientNetworkError, StorageSkippedError, toStorageRetryableError } from '../../cloud/sync-errors.ts'

/** A document of the cloud holds a mebibyte, names of its fields included. */
const DOCUMENT_LIMIT = 1_040_000
/** The longest text that syncs, in bytes and as it is sent; what stands beside it needs the rest of the document. */
const LONGEST_CONTENT = 800_000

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

/** The length of a text once it is sealed: an envelope is base64 of a nonce, the bytes and a tag. */
const sealedLength = (bytes: number) => 'e2e:v1:'.length + 4 * Math.ceil((bytes + 28) / 3)

/** Another device's picture, whose full size has not been needed here so far; or its file here has gone. */
const lacksFullPicture = ({ type, content, metadata }: ClipboardItem) =>
  type === 'image' && (!content || Boolean(metadata.storagePath))

/** Writing one clip to the account whole: the same content of all devices ends in one document. */
export function createClipWrite(context: SyncContext, reservations: Reservations) {
  const { session, storageGate } = context

  /** Puts a picture's full size beside the documents; what is left for its own document is a small one. */
  async function offloadPicture(cloud: Cloud, userId: string, clipId: string, content: string) {
    const key = keyFor(context, userId)
    const thumbnail = await makeThumbnail(content)
    const full = await prepareFullResPng(content)
    if (!full) throw new Error('the picture cannot be read')
    const storagePath = `${clipsOf(userId)}/${clipId}/content`
    const e2eeKeyId = normalizeE2eeKeyId(context.held.keyId)
    await (key
      ? cloud.objects.upload(storagePath, encryptBuffer(key, full.buffer), {
          contentType: 'application/octet-stream',
          metadata: { e2eeKeyId },
        })
      : cloud.objects.upload(storagePath, full.buffer, { contentType: 'image/png', metadata: { e2eeState: 'off' } }))
    if (sealedLength(thumbnail.length) > LONGEST_CONTENT)
      throw new StorageSkippedError('encrypted image thumbnail too large to inline')
    return { content: thumbnail, storagePath, storageEncrypted: key !== null }
  }

  function checkFits({ type, content }: ClipboardItem, isSealed: boolean): void {
    const bytes = Buffer.byteLength(content)
    const length = isSealed ? sealedLength(bytes) : bytes
    if (length <= LONGEST_CONTENT) return
    if (isSealed)
      throw new StorageSkippedError(
        `encrypted content too large to inline (${length} bytes) — E2EE sync skips large clips`,
      )
    throw new StorageSkippedError(
      type === 'image'
        ? `image too large to inline (${length} bytes) and storage unavailable`
        : `content too large to inline (${length} bytes) — kept local`,
    )
  }

  /** What of a clip stands in its document, and where its full size lies. `known` is what stands there now. */
  async function placeContent(
    cloud: Cloud,
    userId: string,
    clipId: string,
    clip: ClipboardItem,
    known: CloudClipboardDocument | null,
  ) {
    const isSealed = keyFor(context, userId) !== null
    if (lacksFullPicture(clip)) {
      const content = clip.content || known?.content
      if (!content) throw new StorageSkippedError('the picture is missing on this computer')
      const storageEncrypted = known ? known.metadata.storageEncrypted === true : isSealed
      return { content, storagePath: known?.storagePath ?? null, storageEncrypted }
    }
    if (clip.type === 'image' && clip.content.length > LARGE_CONTENT_THRESHOLD && !storageGate.isUnavailable()) {
      try {
        return await offloadPicture(cloud, userId, clipId, clip.content)
      } catch (error) {
        if (storageGate.recordFailure(error) === 'retryable') throw toStorageRetryableError(error)
        const what = isSealed
          ? 'E2EE image storage upload failed, falling back to inline/skip:'
          : 'image storage upload failed, falling back to inline:'
        console.warn(`[sync] ${what}`, error)
      }
    }
    checkFits(clip, isSealed)
    return { content: clip.content, storagePath: null }
  }

  /**
   * A file clip of another device, with its files as the account has them now. Null when this device has to send them:
   * they are here, and the account lacks them or has them readable.
   */
  function withKnownFiles(
    clip: ClipboardItem,
    known: CloudClipboardDocument | null,
    isCopiedHere: boolean,
  ): ClipboardItem | null {
    const isHere = storedPaths(clip).length > 0
    const { deviceId } = clip.metadata
    if (isHere && (isCopiedHere || !deviceId || deviceId === getDeviceId())) return null
    const { files, transferPending, fileTransfers, leftBehind } = (known ?? clip).metadata
    const same = { ...clip, metadata: { ...clip.metadata, files, transferPending, fileTransfers, leftBehind } }
    const isThere = readFileAssets(same.metadata).length > 0
    return !isHere || (isThere && !context.files.hasToBeSealed(same)) ? same : null
  }

  /** Uploads a file clip's files; its document tells of them and holds no content. */
  async function placeFiles(clip: ClipboardItem, clipId: string, contentEventAt: number): Promise<ClipboardItem> {
    if (context.files.wereAllRefused(clip)) {
      const { reason } = filesLeftBehind(clip.metadata)[0]!
      return { ...clip, metadata: buildFileClipStubMetadata(clip.metadata, reason) }
    }
    const isUploaded = context.files.isUploaded(clip)
    if (!isUploaded)
      await context.files
        .publishFileClipStub(clip, clipId, contentEventAt)
        .catch((error) => console.warn('[sync] file stub publish failed:', error))

    const tellFailed = (reason: string) =>
      context.files
        .publishFileClipStubFailed(clip, clipId, reason)
        .catch((error) => console.warn('[sync] file stub fail-patch:', error))
    const { item, skipped } = await context.files.prepareFileAssets(clip, clipId).catch(async (error: Error) => {
      if (!isUploaded && !isTransientNetworkError(error) && !isBlockedWriteError(error))
        await tellFailed(error.message || 'upload failed')
      throw error
    })
    const names = skipped.map(
      ({ name, size, reason }) => `${name} (${formatFileBytes(size) || 'unknown size'}, ${reason})`,
    )
    const message = `${skipped.length > 1 ? 'files' : 'file'} not synced — ${names.join(', ') || 'file'}`
    if (!Array.isArray(item.metadata.files) || item.metadata.files.length === 0) {
      await tellFailed(skipped[0]?.reason ?? 'file not synced')
      throw new StorageSkippedError(message)
    }
    if (skipped.length > 0) context.callbacks().skipped({ id: clip.id, reason: message })
    return { ...item, metadata: { ...item.metadata, transferPending: false } }
  }

  /** A picture of an older version shares its hash with others that look like it. Its collections go with the new one. */
  function withExactHash(clip: ClipboardItem): ClipboardItem {
    const hash = context.library.exactHash(clip.id) ?? clip.hash
    for (const member of context.library.getManualMemberships())
      if (member.hash === hash) void context.memberships.pushMembership(member.collectionId, hash, member.sortOrder)
    return { ...clip, hash }
  }

  /** The account has had this clip, and it was deleted there since: here it was only kept until that was known. */
  function letGo(uid: string, { hash }: ClipboardItem, { deletedAt }: CloudClipboardDocument): void {
    const copiedAt = getUnsentCopy(uid, hash)
    if (copiedAt === null) return
    removeUnsentCopy(uid, hash, copiedAt)
    const trashed = context.library.trashItemsByHash(hash, deletedAt!)
    if (trashed.length > 0) context.callbacks().remoteDelete(trashed)
  }

  /** Returns without a write when there is nothing that the account may have. */
  return async function writeItemToCloudNow(asked: ClipboardItem, allowHandoff = false): Promise<void> {
    const { cloud, user } = session
    if (!cloud || !user || isRecoveryCodeClip(asked.metadata) || isUnproven(asked.hash)) return
    const { uid } = user
    if (context.library.isOfFormerAccount(asked.id, uid)) return
    if (needsKey(context, uid)) throw new E2eeLockedWriteError()
    // Its envelope would take the place of the content that the account still has.
    if (context.library.isUnreadable(asked)) throw new StorageSkippedError('it cannot be read any more')

    const { documents } = cloud
    const given = isLookAlikeKey(asked.hash) ? withExactHash(asked) : asked
    const [found] = await findClipDocuments(documents, uid, given.hash, 1)
    const news = newsOf(uid, given)
    const key = keyFor(context, uid)
    const judgement = judgeWrite(given, found, news, !isBackfillDone(uid), found && copyTimeThere(key, found))
    if (!judgement) return letGo(uid, given, found!)
    const isRevived = found && found.deletedAt !== null
    if (isRevived) console.info('[file-transfer] reviving tombstone', given.hash, found.id, given.id, found.deletedAt)

    const { isNewCopy, contentEventAt } = judgement
    const clipId = await reservations.reserve(documents, uid, given.hash, found && !isRevived ? found.id : given.id)
    const createdAt = clipId === given.id ? given.createdAt : Math.min(given.createdAt, found?.createdAt || Infinity)
    const whole = { ...given, createdAt, content: context.library.resolveImageContent(given) }

    // Nothing that somebody without the key has written becomes a part of the clip.
    const known = found && (!key || isSealed(found.enc, 'metadata')) ? decryptCloudRow(found, key) : null
    const isFile = whole.type === 'file'
    const clip = isFile
      ? (withKnownFiles(whole, known, news.copy !== null) ?? (await placeFiles(whole, clipId, contentEventAt)))
      : whole
    const placed = isFile ? { content: '', storagePath: null } : await placeContent(cloud, uid, clipId, whole, known)
    const { content, storagePath } = placed
    // Said also when it is not: the document, or another device, may still hold that it was.
    const metadata =
      'storageEncrypted' in placed ? { ...clip.metadata, storageEncrypted: placed.storageEncrypted } : clip.metadata
    const flaggedAt = getPendingFlags(uid, given.hash)
    const sealed = sealClip(context, uid, clipFields(clip, { clipId, contentEventAt, content, storagePath, metadata }))
    const { isPinned, isFavorite, ...unflagged } = sealed
    const fields: CloudFields = { ...unflagged }
    if (flaggedAt !== null) Object.assign(fields, { isPinned, isFavorite })
    // Another device may bring the clip back at this very moment, and pin it.
    else if (isRevived)
      Object.assign(
        fields,
        isPinned !== found.isPinned && { isPinned },
        isFavorite !== found.isFavorite && { isFavorite },
      )
    // Another device may have pinned the clip, or no longer, without this one having heard of it. Where nobody knows what is
    // newer, as between two devices that join the account at once, each adds its pins and takes none away.
    else if (!found || !isBackfillDone(uid))
      Object.assign(fields, isPinned && { isPinned }, isFavorite && { isFavorite })
    // The device with the full size may be sending it at this moment.
    if (lacksFullPicture(whole)) delete fields.storagePath
    // A copied web page can bring more beside its text than a document holds.
    const size = Buffer.byteLength(JSON.stringify(fields))
    if (size > DOCUMENT_LIMIT) throw new StorageSkippedError(`content too large to inline (${size} bytes) — kept local`)
    // Devices that have the content in Recently Deleted, or are about to delete it, keep it with this one.
    const back = {
      deletedAt: null,
      restoredAt: dateOfReturn(found, Date.now()),
      use: news.copy ?? nameOfUse(getDeviceId(), Date.now()),
      usedAt: SERVER_TIME,
    }
    await mergeClipboardDoc(documents, uid, clipId, {
      ...fields,
      ...((isNewCopy || isRevived) && back),
      ...(isNewCopy && { copyCount: increment(1) }),
    })
    if (news.isRestored) removePendingRestores(uid, [given.id])
    if (news.copy !== null) removeUnsentCopy(uid, given.hash, news.copiedAt)
    if (flaggedAt !== null) {
      removePendingFlags(uid, given.hash, flaggedAt)
      // What fails here is looked at again by the next catch-up.
      await settleFlags(context, [given.hash]).catch(() => {})
    }
    const canBePasted = !isFile || readFileAssets(clip.metadata).length > 0
    // The clip itself is dated after all others, also after those of a clock that goes ahead.
    const copiedAt = news.copiedAt || contentEventAt
    await context.handoff
      .publishHandoff(clip, clipId, allowHandoff && isNewCopy && canBePasted, copiedAt, storagePath)
      .catch((error) => console.warn('[handoff] publish failed:', error))
  }
}

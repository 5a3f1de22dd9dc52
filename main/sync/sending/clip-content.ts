import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import type { CloudClipboardDocument } from '../../../packages/shared/cloud-clip-document.ts'
import { filesLeftBehind, leftOutOfFolders } from '../../../packages/shared/files-left-behind.ts'
import { formatFileBytes } from '../../../packages/shared/file-display.ts'
import { fileNameOf, storedPaths } from '../../capture/files/file-clips.ts'
import { makeThumbnail, prepareFullResPng } from '../../capture/files/thumbnails.ts'
import type { Cloud } from '../../cloud/cloud.ts'
import { isTransientNetworkError, StorageSkippedError, toStorageRetryableError } from '../../cloud/sync-errors.ts'
import { LARGE_CONTENT_THRESHOLD } from '../../core/configuration.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import { isBlockedWriteError } from '../../crypto/blocked-writes.ts'
import { encryptBuffer, normalizeE2eeKeyId } from '../../crypto/envelopes.ts'
import { clipsOf, keyFor } from '../documents/clip-documents.ts'
import { readFileAssets } from '../files/file-assets.ts'
import { hashesOfPicture } from '../files/full-image.ts'
import { buildFileClipStubMetadata } from '../files/file-clip-stub.ts'
import type { SyncContext } from '../sync-context.ts'

/** The longest text that syncs, in bytes and as it is sent; what stands beside it needs the rest of the document. */
const LONGEST_CONTENT = 800_000

/** The length of a text once it is sealed: an envelope is base64 of a nonce, the bytes and a tag. */
const sealedLength = (bytes: number) => 'e2e:v1:'.length + 4 * Math.ceil((bytes + 28) / 3)

/** The longest list of files that a document has room for, as it is sent. */
const LONGEST_LIST = 1_000_000
/** What a file takes in it besides its name, which stands there four times. */
const LISTED_FILE_BYTES = 540
const TOO_MANY_FILES = 'Too many files for one clip. Copy the folder that holds them.'

/** Another device's picture, whose full size has not been needed here so far; or its file here has gone. */
const lacksFullPicture = ({ type, content, metadata }: ClipboardItem) =>
  type === 'image' && (!content || Boolean(metadata.storagePath))

/** A clip's place in the account. */
interface Place {
  cloud: Cloud
  userId: string
  clipId: string
  /** What its document holds now. */
  known: CloudClipboardDocument | null
}

/** Where a clip's content goes: into its document, or beside it. */
export function createClipContent(context: SyncContext) {
  const { storageGate } = context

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
    const storageHashes = await hashesOfPicture(thumbnail, full.buffer)
    return { content: thumbnail, storagePath, storageEncrypted: key !== null, storageHashes }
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

  /** A picture as its document shows it, and where its full size lies. `known` is what stands there now. */
  async function placePicture(clip: ClipboardItem, { cloud, userId, clipId, known }: Place) {
    const isSealed = keyFor(context, userId) !== null
    if (lacksFullPicture(clip)) {
      const content = clip.content || known?.content
      if (!content) throw new StorageSkippedError('the picture is missing on this computer')
      const { storageHashes } = (known ?? clip).metadata
      return { content, storageEncrypted: known ? known.metadata.storageEncrypted === true : isSealed, storageHashes }
    }
    if (clip.content.length > LARGE_CONTENT_THRESHOLD && !storageGate.isUnavailable()) {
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
    return { content: clip.content, storagePath: null, storageHashes: undefined }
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
    const tellFailed = (reason: string) =>
      context.files
        .publishFileClipStubFailed(clip, clipId, reason)
        .catch((error) => console.warn('[sync] file stub fail-patch:', error))
    const listBytes = storedPaths(clip).reduce(
      (sum, path) => sum + LISTED_FILE_BYTES + 4 * Buffer.byteLength(fileNameOf(path)),
      0,
    )
    if (sealedLength(listBytes) > LONGEST_LIST) {
      // By this, other devices say why they lack them.
      const leftBehind = [{ name: clip.title, reason: TOO_MANY_FILES }]
      context.library.mergeItemMetadata(clip.id, { leftBehind }, false)
      await tellFailed(TOO_MANY_FILES)
      throw new StorageSkippedError(TOO_MANY_FILES)
    }

    const isUploaded = context.files.isUploaded(clip)
    if (!isUploaded)
      await context.files
        .publishFileClipStub(clip, clipId, contentEventAt)
        .catch((error) => console.warn('[sync] file stub publish failed:', error))

    const { item, skipped } = await context.files.prepareFileAssets(clip, clipId).catch(async (error: Error) => {
      if (!isUploaded && !isTransientNetworkError(error) && !isBlockedWriteError(error))
        await tellFailed(error.message || 'upload failed')
      throw error
    })
    const names = skipped.map(
      ({ name, size, reason }) => `${name} (${[formatFileBytes(size), reason].filter(Boolean).join(', ')})`,
    )
    const unreadable = isUploaded ? '' : leftOutOfFolders(item.metadata.files)
    if (unreadable) names.push(unreadable)
    const message = `${names.length > 1 ? 'files' : 'file'} not synced — ${names.join(', ') || 'file'}`
    if (!Array.isArray(item.metadata.files) || item.metadata.files.length === 0) {
      await tellFailed(skipped[0]?.reason ?? 'file not synced')
      throw new StorageSkippedError(message)
    }
    if (names.length > 0) context.callbacks().skipped({ id: clip.id, reason: message })
    return { ...item, metadata: { ...item.metadata, transferPending: false } }
  }

  /** Uploads what lies beside the document. Without a `storagePath`, what the document says of it stays. */
  return async function placeContent(
    clip: ClipboardItem,
    place: Place,
    { isCopiedHere, contentEventAt }: { isCopiedHere: boolean; contentEventAt: number },
  ): Promise<{ clip: ClipboardItem; content: string; storagePath?: string | null }> {
    if (clip.type === 'file') {
      const known = withKnownFiles(clip, place.known, isCopiedHere)
      return { clip: known ?? (await placeFiles(clip, place.clipId, contentEventAt)), content: '', storagePath: null }
    }
    if (clip.type !== 'image') {
      checkFits(clip, keyFor(context, place.userId) !== null)
      return { clip, content: clip.content, storagePath: null }
    }
    const { storageEncrypted, storageHashes, ...placed } = await placePicture(clip, place)
    // Said also when it is not: the document, or another device, may still hold that it was.
    return { clip: { ...clip, metadata: { ...clip.metadata, storageEncrypted, storageHashes } }, ...placed }
  }
}

import { rename, rm, stat, utimes } from 'node:fs/promises'
import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import type { ClipboardItem, FileTransfer, LocalAsset } from '../../../packages/shared/clip.ts'
import { withRoom } from '../../core/disk-room.ts'
import { shownText } from '../../core/shown-text.ts'
import { assetIdentity, AssetError } from '../../capture/files/asset-store.ts'
import { fileNameOf, storedPaths } from '../../capture/files/file-clips.ts'
import { E2eeLockedWriteError } from '../../crypto/blocked-writes.ts'
import { normalizeE2eeKeyId } from '../../crypto/envelopes.ts'
import { clipsOf, keyFor, needsKey } from '../documents/clip-documents.ts'
import { CloudError, type Cloud } from '../../cloud/cloud.ts'
import type { FileSync, SkippedFile, SyncContext } from '../sync-context.ts'
import { isConnectionLoss, toStorageRetryableError } from '../../cloud/sync-errors.ts'
import { mimeForFilename } from '../../core/file-types.ts'
import { assetsIn, editedSince, isUploaded, SEALED_IN_CHUNKS, type FileAsset } from './file-assets.ts'
import { keptAssets } from './local-files.ts'
import { uploadFileToStorage, type UploadedFile } from './resumable-upload.ts'
import { createRisingProgress, type FileProgressNotes } from './rising-progress.ts'
import { moveFiles } from './several-files.ts'
import { chunkedEncryptedSize, encryptFileChunked, isSealedWith } from './sealed-file.ts'
import type { TransferStore } from './transfer-store.ts'
import { fileClipStubTotalBytes, type UploadProgress } from './upload-progress.ts'

const GIB = 1024 ** 3
const MIB = 1024 ** 2
export const FILE_MAX_LOGICAL_BYTES = 5 * GIB
const FILE_ARCHIVE_OVERHEAD_BYTES = 64 * MIB
const FILE_CRYPTO_OVERHEAD_BYTES = MIB
const archiveStoredMaxBytes = FILE_MAX_LOGICAL_BYTES + FILE_ARCHIVE_OVERHEAD_BYTES + FILE_CRYPTO_OVERHEAD_BYTES
const encryptedStoredMaxBytes = FILE_MAX_LOGICAL_BYTES + FILE_CRYPTO_OVERHEAD_BYTES

/** Each note writes the clip's whole record. */
const NOTE_MS = 3000

/** A file that stays behind while the others go up. */
class FileRefusal extends Error {
  constructor(
    readonly size: number,
    message: string,
  ) {
    super(message)
  }
}

/** The upload goes on later; its cause says why. */
class UploadPause extends Error {
  constructor(cause: unknown) {
    super('The upload waits.', { cause })
  }
}

/** What the upload of one clip works with. */
interface Upload {
  cloud: Cloud
  userId: string
  clip: ClipboardItem
  clipId: string
  /** The copies that capture has kept. */
  kept: readonly LocalAsset[]
  begin: ReturnType<typeof createRisingProgress>
}

function skipOf(path: string, index: number, error: unknown): { skipped: SkippedFile; transfer: FileTransfer } {
  const assetStatus = error instanceof AssetError ? error.assetStatus : null
  const reason = assetStatus?.error ?? shownText(error, 'unreadable')
  const name = fileNameOf(path)
  const isTooLarge = error instanceof FileRefusal
  const state = isTooLarge ? 'over-limit' : (assetStatus?.state ?? 'failed')
  return {
    skipped: { name, size: isTooLarge ? error.size : 0, reason },
    transfer: { assetId: `skipped-${index}`, name, state, error: reason, updatedAt: Date.now() },
  }
}

/** Times are rounded on their way through some file systems. */
const isFrom = (time: Date, path: string): Promise<boolean> =>
  stat(path).then(
    ({ mtimeMs }) => Math.abs(mtimeMs - time.getTime()) < 2,
    () => false,
  )

/** Went up readable before the account was encrypted, and can be sent again from here. */
export function hasToBeSealed(context: SyncContext, userId: string, clip: ClipboardItem): boolean {
  if (!keyFor(context, userId) || assetsIn(userId, clip.metadata).every(({ encrypted }) => encrypted)) return false
  const kept = keptAssets(clip).filter(({ snapshotPath }) => existsSync(snapshotPath))
  // The copies first: the drive with the originals may hang.
  return storedPaths(clip).every((path) => kept.some(({ sourcePath }) => sourcePath === path) || existsSync(path))
}

/** Brings the files of clips into the account's cloud, sealed where the account is. */
export function createAssetUpload(
  context: SyncContext,
  transfers: TransferStore,
  progress: UploadProgress,
): Pick<FileSync, 'prepareFileAssets'> {
  const { assets, library, session, storageGate } = context

  /** The copy that goes up: a sealed one of an earlier run is good for as long as key and file are the same. */
  async function sealedCopy(
    { clip, userId }: Upload,
    asset: LocalAsset,
    { move }: FileProgressNotes,
  ): Promise<string | null> {
    const key = keyFor(context, userId)
    const sealedPath = `${asset.snapshotPath}.v2.enc`
    const { mtime } = await stat(asset.snapshotPath)
    const isOfThis = await isFrom(mtime, sealedPath)
    if (key && isOfThis && (await isSealedWith(sealedPath, key, asset.storedSize))) return sealedPath
    await rm(sealedPath, { force: true })
    if (!key && needsKey(context, userId)) throw new E2eeLockedWriteError()
    if (!key) return null
    const partial = `${sealedPath}.partial`
    await rm(partial, { force: true })
    // An upload that has begun holds pieces of the old copy.
    const jobId = `${clip.id}:${asset.id}:upload`
    if (await transfers.get(jobId)) await transfers.remove(jobId)
    await withRoom(dirname(partial), chunkedEncryptedSize(asset.storedSize), (tellWritten) =>
      encryptFileChunked(asset.snapshotPath, partial, key, undefined, (done, total) => {
        tellWritten(done)
        move('sealing', done, total)
      }),
    )
    await utimes(partial, mtime, mtime)
    await rename(partial, sealedPath)
    return sealedPath
  }

  async function send(
    { cloud, clip, userId }: Upload,
    asset: LocalAsset,
    { localPath, storedSize, storagePath }: Pick<UploadedFile, 'localPath' | 'storedSize' | 'storagePath'>,
    { move }: FileProgressNotes,
  ) {
    const isSealed = localPath !== asset.snapshotPath
    const metadata = {
      ...(isSealed ? { e2eeKeyId: normalizeE2eeKeyId(context.held.keyId) } : { e2eeState: 'off' }),
      assetKind: asset.kind,
      logicalSize: String(asset.logicalSize),
      sha256: asset.sha256,
      cryptoVersion: isSealed ? SEALED_IN_CHUNKS : 'none',
    }
    const check = () => {
      if (session.user?.uid !== userId || !library.isLive(clip.id))
        throw new CloudError('canceled', 'The upload was cancelled.')
    }
    const identity = { clipId: clip.id, assetId: asset.id }
    const onProgress = (done: number, total: number) => move('sending', done, total)
    try {
      await uploadFileToStorage(
        { cloud, transfers, check },
        { localPath, storagePath, storedSize, metadata, identity, onProgress },
      )
    } catch (error) {
      // One that names a path is about a file of this device, whatever the file is called.
      if ((error as NodeJS.ErrnoException).path) throw error
      if (isConnectionLoss(error)) throw new UploadPause(error)
      throw storageGate.recordFailure(error) === 'retryable' ? new UploadPause(toStorageRetryableError(error)) : error
    }
  }

  const findCopy = async ({ clip, kept }: Upload, path: string, index: number): Promise<LocalAsset> =>
    kept.find((one) => one.sourcePath === path && one.status.state === 'ready' && existsSync(one.snapshotPath)) ??
    assets.prepareOne(clip.id, path, index)

  async function uploadOne(upload: Upload, asset: LocalAsset): Promise<FileAsset> {
    const { clipId, userId } = upload
    const { id, kind, originalName, logicalSize, sha256, archiveFormat, mode, leftOut } = asset
    const isFolder = kind === 'directory'
    if (logicalSize > FILE_MAX_LOGICAL_BYTES) throw new FileRefusal(logicalSize, 'over the per-file limit')
    if (isFolder && asset.storedSize > archiveStoredMaxBytes)
      throw new FileRefusal(asset.storedSize, 'folder archive overhead is too large')

    const progressNotes = upload.begin(logicalSize || asset.storedSize)
    const sealedPath = await sealedCopy(upload, asset, progressNotes)
    const localPath = sealedPath ?? asset.snapshotPath
    const storedSize = sealedPath ? chunkedEncryptedSize(asset.storedSize) : asset.storedSize
    const limit = isFolder ? archiveStoredMaxBytes : sealedPath ? encryptedStoredMaxBytes : FILE_MAX_LOGICAL_BYTES
    if (storedSize > limit) throw new FileRefusal(storedSize, 'stored payload is over the per-file limit')

    const storagePath = `${clipsOf(userId)}/${clipId}/assets/${id}`
    let isPaused = false
    try {
      await send(upload, asset, { localPath, storedSize, storagePath }, progressNotes)
      progressNotes.finish()
    } catch (error) {
      isPaused = error instanceof UploadPause
      throw error
    } finally {
      if (sealedPath && !isPaused) await rm(sealedPath, { force: true }).catch(() => {}) // The next upload replaces it.
    }
    return {
      id,
      name: originalName,
      originalName,
      kind,
      size: logicalSize,
      logicalSize,
      storedSize,
      mime: isFolder ? 'application/zip' : mimeForFilename(originalName),
      storagePath,
      encrypted: sealedPath !== null,
      ...(archiveFormat && { archiveFormat }),
      sha256,
      cryptoVersion: sealedPath ? SEALED_IN_CHUNKS : 'none',
      ...(mode && { mode }),
      ...(leftOut && { leftOut }),
    }
  }

  /** Copied once more, files that the account has already were only kept here again. */
  function withFilesThere(clip: ClipboardItem): ClipboardItem {
    const { fileTransfers } = clip.metadata
    if (!fileTransfers?.some(({ state }) => state === 'ready')) return clip
    const settled = fileTransfers.map((file) =>
      file.state === 'ready' ? { ...file, state: 'available' as const } : file,
    )
    library.mergeItemMetadata(clip.id, { fileTransfers: settled }, false)
    return { ...clip, metadata: { ...clip.metadata, fileTransfers: settled } }
  }

  return {
    async prepareFileAssets(clip, clipId) {
      const { cloud, user } = session
      const sources = storedPaths(clip)
      const isIdle = !cloud || !user || storageGate.isUnavailable() || sources.length === 0
      if (isIdle) return { item: clip, skipped: [] }
      const isToBeSealed = hasToBeSealed(context, user.uid, clip)
      if (!isToBeSealed && isUploaded(user.uid, clip)) return { item: withFilesThere(clip), skipped: [] }

      // Capture may have finished its copies since the push began.
      const newest = library.getItem(clip.id) ?? clip
      const total = fileClipStubTotalBytes(newest.metadata) ?? 0
      progress.emitUploadProgress(clip, 0, total)
      const begin = createRisingProgress((loaded, all) => progress.emitUploadProgress(clip, loaded, all), total)
      const upload: Upload = { cloud, userId: user.uid, clip, clipId, kept: keptAssets(newest), begin }

      const uploaded = assetsIn(user.uid, clip.metadata).filter(({ encrypted }) => encrypted || !isToBeSealed)
      const edited = editedSince(clip)
      const there = new Map(uploaded.flatMap((asset) => (edited.has(asset.id) ? [] : [[asset.id, asset]])))
      const found = sources.map((path, index) => there.get(assetIdentity(clip.id, path, index).id) ?? null)
      for (const asset of found) if (asset) begin(asset.logicalSize || asset.storedSize).finish()
      const files = () => found.filter((asset) => asset !== null)
      const failures = new Map<string, unknown>()
      let notedAt = Date.now()
      /** What is there needs no second upload, whatever happens to the others. */
      const noteFiles = () => {
        notedAt = Date.now()
        library.mergeItemMetadata(clip.id, { files: files() }, false)
      }
      try {
        await moveFiles(sources, async (path, index, inTurn) => {
          if (found[index]) return
          try {
            const asset = await findCopy(upload, path, index)
            found[index] = await inTurn(asset.storedSize, () => uploadOne(upload, asset))
          } catch (error) {
            if (error instanceof E2eeLockedWriteError || error instanceof UploadPause) throw error
            console.warn('[assets] a file stays behind:', (error as Error).message)
            failures.set(path, error)
          }
          if (Date.now() - notedAt >= NOTE_MS) noteFiles()
        })
      } catch (error) {
        noteFiles()
        const isPause = error instanceof UploadPause
        progress.pause(clip, isPause ? 'Waiting for a connection' : 'Waiting for encryption to be unlocked')
        throw isPause ? error.cause : error
      }

      const available = files().map(({ id, name, storedSize }) => ({
        assetId: id,
        name,
        state: 'available' as const,
        loaded: storedSize,
        total: storedSize,
        updatedAt: Date.now(),
      }))
      const skips = sources
        .filter((path) => failures.has(path))
        .map((path, index) => skipOf(path, index, failures.get(path)))
      const changes = {
        transferPending: false,
        fileTransfers: [...available, ...skips.map(({ transfer }) => transfer)],
        leftBehind: skips.map(({ skipped: { name, reason } }) => ({ name, reason })),
        ...(available.length > 0 && { files: files() }),
      }
      library.mergeItemMetadata(clip.id, changes, false)
      progress.end(clip, available.length > 0)
      return {
        item: { ...clip, metadata: { ...clip.metadata, ...changes } },
        skipped: skips.map(({ skipped }) => skipped),
      }
    },
  }
}

import type { ClipboardItem, FileTransfer, ItemMetadata } from '../../../packages/shared/clip.ts'
import { firstSize } from '../../../packages/shared/byte-counts.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import { CloudError, SERVER_TIME } from '../../cloud/cloud.ts'
import { runningSync, type SyncContext } from '../sync-context.ts'

const STEP_PERCENT = 5
const INTERVAL_MS = 2000
/** A bar that stands still for longer looks stuck. */
export const NEWS_INTERVAL_MS = 200

const sumOf = (entries: unknown, key: string): number =>
  Array.isArray(entries)
    ? entries.reduce<number>(
        (sum, entry) => sum + (firstSize((entry as Record<string, unknown> | null)?.[key]) ?? 0),
        0,
      )
    : 0

/** Bytes of all files of a clip, as the user counts them; null when nothing tells. */
export function fileClipStubTotalBytes({ totalSize, fileInfos, files, localAssets }: ItemMetadata): number | null {
  const kept = sumOf(localAssets, 'logicalSize')
  const known = sumOf(files, 'size')
  // What capture says of a folder is how many things are in it.
  const hasFolder = Array.isArray(fileInfos) && fileInfos.some((info) => info?.kind === 'directory')
  return hasFolder ? firstSize(kept, known) : firstSize(totalSize, sumOf(fileInfos, 'size'), known, kept)
}

const percentOf = (loaded: number, total: number) => Math.min(100, Math.round((loaded * 100) / total))

export interface UploadProgress {
  emitUploadProgress(clip: ClipboardItem, loaded: number, total: number): void
  /** The upload cannot go on for now. The card keeps how far it came, and says why it stands still. */
  pause(clip: ClipboardItem, reason: string): void
  /** The bar goes: with its last step, or without one. */
  end(clip: ClipboardItem, isDone: boolean): void
}

/** Tells of uploads: this device's cards at once, lists and other devices now and then. Never backwards. */
export function createUploadProgress(context: SyncContext): UploadProgress {
  const lastUploads = new Map<
    string,
    { percent: number; loaded: number; total: number; isWaiting: boolean; at: number }
  >()
  const lastShown = new Map<string, { at: number; percent: number }>()

  /** Other devices draw the bar of a clip that lies in a collection. Its document is there already, or the clip has left. */
  async function publishMembershipTransferProgress({ hash }: ClipboardItem, loaded: number, total: number) {
    const running = runningSync(context)
    if (!running || !hash) return
    const { documents } = running.cloud
    const fields = {
      deviceId: getDeviceId(),
      ...(total > 0 && { transferLoaded: loaded, transferTotal: total, sizeBytes: total }),
      syncedAt: SERVER_TIME,
    }
    await Promise.all(
      context.library.collectionIdsForHash(hash).map((collectionId) =>
        documents
          .update(`users/${running.userId}/collection_memberships/${collectionId}__${hash}`, fields)
          .catch((error: Error) => {
            if (!(error instanceof CloudError)) console.warn('[sync] upload progress was not published:', error.message)
          }),
      ),
    )
  }

  return {
    emitUploadProgress(clip, loaded, given) {
      const { id } = clip
      const total = given || (fileClipStubTotalBytes(clip.metadata) ?? 0)
      const known = lastUploads.get(id)
      if (known?.isWaiting) loaded = Math.max(loaded, known.loaded)
      const percent = total > 0 ? percentOf(loaded, total) : 0
      const now = Date.now()
      const isNews = !known || known.isWaiting || percent > known.percent
      const isMoving = known && loaded > known.loaded && now - known.at >= NEWS_INTERVAL_MS
      if (!isNews && !isMoving) return
      lastUploads.set(id, { percent, loaded, total, isWaiting: false, at: now })
      context.callbacks().fileProgress({ id, phase: 'upload', loaded, total })
      if (!isNews) return
      const last = lastShown.get(id)
      if (last && percent > 0 && percent - last.percent < STEP_PERCENT && now - last.at < INTERVAL_MS) return
      lastShown.set(id, { at: now, percent })
      const uploading: FileTransfer = { state: 'uploading', loaded, total, updatedAt: now }
      context.library.mergeItemMetadata(id, { transferPending: true, fileTransfers: [uploading] }, false)
      context.callbacks().remoteRefresh()
      void publishMembershipTransferProgress(clip, loaded, total)
    },
    pause({ id }, error) {
      const { loaded = 0, total = 0, percent = 0 } = lastUploads.get(id) ?? {}
      lastUploads.set(id, { percent, loaded, total, isWaiting: true, at: Date.now() })
      const waiting: FileTransfer = { state: 'uploading', loaded, total, error, updatedAt: Date.now() }
      context.library.mergeItemMetadata(id, { transferPending: true, fileTransfers: [waiting] }, false)
      context.callbacks().fileProgress({ id, phase: 'upload', loaded: 0, total: 0, clear: true })
      context.callbacks().remoteRefresh()
    },
    end({ id }, isDone) {
      lastUploads.delete(id)
      lastShown.delete(id)
      const end = isDone ? { loaded: 1, total: 1, done: true } : { loaded: 0, total: 0, clear: true }
      context.callbacks().fileProgress({ id, phase: 'upload', ...end })
      context.callbacks().remoteRefresh()
    },
  }
}

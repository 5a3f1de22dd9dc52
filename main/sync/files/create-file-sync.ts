import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { ClipboardItem, FileTransfer } from '../../../packages/shared/clip.ts'
import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { appFolders } from '../../../platform/folders.ts'
import { storedPaths } from '../../capture/files/file-clips.ts'
import { runningSync, type FileSync, type SyncContext } from '../sync-context.ts'
import { shownText } from '../sync-errors.ts'
import { createAssetUpload, hasToBeSealed } from './asset-upload.ts'
import { isUploaded } from './file-assets.ts'
import { createFileClipStubs, FAILED_STATES, failedTransfers } from './file-clip-stub.ts'
import { resolveFullResImage } from './full-image.ts'
import { keptAssets, oncePerClip, SYNC_IS_OFF, tidyManagedFiles } from './local-files.ts'
import { createDownloads } from './materialize.ts'
import { TransferStore } from './transfer-store.ts'
import { createUploadProgress } from './upload-progress.ts'

const WEEK_MS = 7 * 24 * 3_600_000

/** Where the files of clips travel: up with a push, down when someone asks for them. */
export function createFileSync(context: SyncContext): FileSync {
  const { library, session, storageGate } = context
  const transfers = new TransferStore(join(appFolders().data, 'vellumate-transfers', 'jobs.json'))
  const progress = createUploadProgress(context)
  const materializeFileClip = oncePerClip(createDownloads(context, transfers))

  const isUploadedClip = (clip: ClipboardItem) => session.user !== null && isUploaded(session.user.uid, clip)

  /** Sends what is here, or fetches what isn't. */
  async function tryAgain(clip: ClipboardItem): Promise<void> {
    const isHere = [...storedPaths(clip), ...keptAssets(clip).map((asset) => asset.snapshotPath)].some(existsSync)
    if (isHere) await context.push.pushItem(clip, { throwOnSkip: true })
    else await materializeFileClip(clip)
  }

  async function retryFileTransfer(id: string): Promise<IpcResult> {
    const clip = library.getItem(id)
    if (clip?.type !== 'file') return { ok: false, error: 'Clip not found' }
    if (!runningSync(context)) return { ok: false, error: SYNC_IS_OFF }
    storageGate.reset()

    const updatedAt = Date.now()
    const failed = new Set(failedTransfers(clip.metadata))
    const change = (to: (transfer: FileTransfer) => FileTransfer) => {
      const { fileTransfers } = library.getItem(id)?.metadata ?? {}
      if (Array.isArray(fileTransfers)) library.mergeItemMetadata(id, { fileTransfers: fileTransfers.map(to) }, false)
    }
    /** What nobody has decided meanwhile must not read "Preparing…" for ever. */
    const settle = (result: Pick<FileTransfer, 'state' | 'error'>) =>
      change((transfer) =>
        transfer.state === 'preparing' && transfer.updatedAt === updatedAt ? { ...transfer, ...result } : transfer,
      )
    if (failed.size > 0)
      change(({ error: _error, ...transfer }) =>
        FAILED_STATES.has(transfer.state) ? { ...transfer, state: 'preparing', updatedAt } : transfer,
      )
    const failure = () => failedTransfers(library.getItem(id)?.metadata ?? {})[0]
    try {
      await tryAgain(library.getItem(id)!)
    } catch (error) {
      settle({ state: 'failed', error: shownText(error, 'Retry failed') })
      return { ok: false, error: failure()?.error || shownText(error, 'Retry failed') }
    }
    const now = library.getItem(id)
    if (now && isUploadedClip(now)) settle({ state: 'available' })
    const left = failure()
    return left ? { ok: false, error: left.error || left.state } : { ok: true }
  }

  return {
    ...createFileClipStubs(context, progress),
    ...createAssetUpload(context, transfers, progress),
    isUploaded: isUploadedClip,
    hasToBeSealed: (clip) => session.user !== null && hasToBeSealed(context, session.user.uid, clip),
    materializeFileClip,
    resolveFullResImage: (clip) => resolveFullResImage(context, clip),
    retryFileTransfer,
    async cleanupManagedAssets() {
      await Promise.all([tidyManagedFiles(context), transfers.pruneCompleted(WEEK_MS)])
      for (const { clipId } of await transfers.list())
        if (library.getHashForId(clipId) === null) await transfers.removeClip(clipId)
    },
    // The copies stay: they are what goes up again.
    forgetTransfers: async () => void (await transfers.clear()),
  }
}

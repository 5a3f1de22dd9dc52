import { join } from 'node:path'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { appFolders } from '../../../platform/folders.ts'
import type { FileSync, SyncContext } from '../sync-context.ts'
import { createAssetUpload, hasToBeSealed } from './asset-upload.ts'
import { bringHome } from './bring-home.ts'
import { isUploaded, wereAllRefused } from './file-assets.ts'
import { createFileClipStubs } from './file-clip-stub.ts'
import { resolveFullResImage } from './full-image.ts'
import { oncePerClip, tidyManagedFiles } from './local-files.ts'
import { createDownloads } from './materialize.ts'
import { createTransferRetry } from './transfer-retry.ts'
import { TransferStore } from './transfer-store.ts'
import { createUploadProgress } from './upload-progress.ts'

const WEEK_MS = 7 * 24 * 3_600_000

/** Where the files of clips travel: up with a push, down when someone asks for them. */
export function createFileSync(context: SyncContext): FileSync {
  const { library, session } = context
  const transfers = new TransferStore(join(appFolders().data, 'vellumate-transfers', 'jobs.json'))
  const progress = createUploadProgress(context)
  const materializeFileClip = oncePerClip(createDownloads(context, transfers))

  const isUploadedClip = (clip: ClipboardItem) => session.user !== null && isUploaded(session.user.uid, clip)

  return {
    ...createFileClipStubs(context, progress),
    ...createAssetUpload(context, transfers, progress),
    isUploaded: isUploadedClip,
    wereAllRefused: (clip) => session.user !== null && wereAllRefused(session.user.uid, clip),
    hasToBeSealed: (clip) => session.user !== null && hasToBeSealed(context, session.user.uid, clip),
    materializeFileClip,
    resolveFullResImage: (clip) => resolveFullResImage(context, clip),
    bringHome: () => bringHome(context, materializeFileClip),
    retryFileTransfer: createTransferRetry(context, materializeFileClip),
    async cleanupManagedAssets() {
      await Promise.all([tidyManagedFiles(context), transfers.pruneCompleted(WEEK_MS)])
      for (const { clipId } of await transfers.list())
        if (library.getHashForId(clipId) === null) await transfers.removeClip(clipId)
    },
    // The copies stay: they are what goes up again.
    forgetTransfers: async () => void (await transfers.clear()),
  }
}

import type { ClipboardItem, FileTransfer } from '../../../packages/shared/clip.ts'
import type { IpcResult } from '../../../packages/shared/vellumate-api.ts'
import { shownText } from '../../core/shown-text.ts'
import { storedPaths } from '../../capture/files/file-clips.ts'
import { filesThere } from '../../capture/files/paths-on-disk.ts'
import { runningSync, type SyncContext } from '../sync-context.ts'
import { FAILED_STATES, failedTransfers } from './file-clip-stub.ts'
import { keptAssets, SYNC_IS_OFF } from './local-files.ts'

/** The user's own try after a transfer has failed; before, `pending-flush.ts` has tried it again and again by itself. */
export function createTransferRetry(
  context: SyncContext,
  materializeFileClip: (clip: ClipboardItem) => Promise<string[]>,
): (id: string) => Promise<IpcResult> {
  const { library, storageGate } = context

  /** Sends what is here, or fetches what isn't. */
  async function tryAgain(clip: ClipboardItem): Promise<void> {
    const paths = [...storedPaths(clip), ...keptAssets(clip).map((asset) => asset.snapshotPath)]
    if ((await filesThere(paths)).length > 0) await context.push.pushItem(clip, { throwOnSkip: true })
    else await materializeFileClip(clip)
  }

  function change(id: string, to: (transfer: FileTransfer) => FileTransfer): void {
    const { fileTransfers } = library.getItem(id)?.metadata ?? {}
    if (Array.isArray(fileTransfers)) library.mergeItemMetadata(id, { fileTransfers: fileTransfers.map(to) }, false)
  }
  const failureOf = (id: string) => failedTransfers(library.getItem(id)?.metadata ?? {})[0]

  return async (id) => {
    if (library.getItem(id)?.type !== 'file') return { ok: false, error: 'Clip not found' }
    if (!runningSync(context)) return { ok: false, error: SYNC_IS_OFF }
    storageGate.reset()

    library.mergeItemMetadata(id, { leftBehind: undefined }, false)
    const updatedAt = Date.now()
    change(id, ({ error, ...transfer }) =>
      FAILED_STATES.has(transfer.state) ? { ...transfer, state: 'preparing', updatedAt } : { ...transfer, error },
    )
    /** What nothing else has decided meanwhile must not read "Preparing…" for ever. */
    const settle = (result: Pick<FileTransfer, 'state' | 'error'>) =>
      change(id, (transfer) =>
        transfer.state === 'preparing' && transfer.updatedAt === updatedAt ? { ...transfer, ...result } : transfer,
      )
    try {
      await tryAgain(library.getItem(id)!)
    } catch (error) {
      const reason = shownText(error, 'Retry failed')
      settle({ state: 'failed', error: reason })
      return { ok: false, error: failureOf(id)?.error || reason }
    }
    const clip = library.getItem(id)
    if (clip && context.files.isUploaded(clip)) settle({ state: 'available' })
    const failure = failureOf(id)
    return failure ? { ok: false, error: failure.error || failure.state } : { ok: true }
  }
}

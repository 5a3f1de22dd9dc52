import type { ClipboardItem, FileTransfer, ItemMetadata } from '../../../packages/shared/clip.ts'
import { clipFields, mergeClipboardDoc, sealClip } from '../documents/clip-documents.ts'
import type { FileSync, SyncContext } from '../sync-context.ts'
import { fileClipStubTotalBytes, type UploadProgress } from './upload-progress.ts'

/** How a transfer stands that the user can try again. */
export const FAILED_STATES: ReadonlySet<FileTransfer['state']> = new Set(['failed', 'over-limit', 'source-missing'])

export const failedTransfers = ({ fileTransfers }: ItemMetadata): FileTransfer[] =>
  Array.isArray(fileTransfers) ? fileTransfers.filter((transfer) => FAILED_STATES.has(transfer?.state)) : []

/** What other devices are told of a clip whose files they cannot have yet. */
export function buildFileClipStubMetadata(metadata: ItemMetadata, failure: string | null): ItemMetadata {
  const total = fileClipStubTotalBytes(metadata) ?? undefined
  const isUploading = failure === null
  const updatedAt = Date.now()
  return {
    ...metadata,
    // Some may have arrived already: a clip is pasted whole or not at all.
    files: [],
    transferPending: isUploading,
    ...(total && { transferTotal: total, totalSize: metadata.totalSize || total }),
    ...(isUploading && { transferLoaded: 0 }),
    fileTransfers: [
      isUploading
        ? { state: 'uploading', loaded: 0, total, updatedAt }
        : { state: 'failed', error: failure, updatedAt },
    ],
  }
}

/** A file clip's document for as long as its files are on their way: other devices show that something is coming. */
export function createFileClipStubs(
  context: SyncContext,
  progress: UploadProgress,
): Pick<FileSync, 'publishFileClipStub' | 'publishFileClipStubFailed'> {
  async function write(clip: ClipboardItem, clipId: string, metadata: ItemMetadata, contentEventAt: number) {
    const { cloud, user } = context.session
    if (!cloud || !user) return
    const fields = clipFields(clip, { clipId, contentEventAt, content: '', metadata })
    await mergeClipboardDoc(cloud.documents, user.uid, clipId, sealClip(context, user.uid, fields))
  }

  return {
    async publishFileClipStub(clip, clipId, contentEventAt) {
      progress.emitUploadProgress(clip, 0, 0)
      await write(clip, clipId, buildFileClipStubMetadata(clip.metadata, null), contentEventAt)
    },
    async publishFileClipStubFailed(clip, clipId, reason) {
      const { library } = context
      const metadata = library.getItem(clip.id)?.metadata ?? clip.metadata
      const known = failedTransfers(metadata)
      const fileTransfers: FileTransfer[] =
        known.length > 0 ? known : [{ state: 'failed', error: reason, updatedAt: Date.now() }]
      library.mergeItemMetadata(clip.id, { transferPending: false, fileTransfers }, false)
      progress.end(clip, false)
      await write(clip, clipId, buildFileClipStubMetadata(metadata, reason), clip.updatedAt)
    },
  }
}

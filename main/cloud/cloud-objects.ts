import type { FirebaseStorage, StorageReference } from 'firebase/storage'
import type * as ClientLibrary from './client-library.ts'
import { TimeLimitError, withinLimit } from '../core/time-limit.ts'
import { asCloudError, unreachable } from './cloud-failures.ts'
import { CloudError, type CloudObjects } from './cloud.ts'

/** The library itself would go on trying for ten minutes. */
const UPLOAD_RETRY_MS = 60_000
const OPERATION_RETRY_MS = 20_000
/** A request on a connection that has died without a word would wait for minutes. */
const OPERATION_LIMIT_MS = 30_000

const answered = <Answer>(operation: Promise<Answer>): Promise<Answer> =>
  withinLimit(operation, OPERATION_LIMIT_MS).catch((error: unknown) => {
    throw error instanceof TimeLimitError ? unreachable(error) : asCloudError(error)
  })

export function connectObjects(
  library: typeof ClientLibrary,
  storage: FirebaseStorage,
  uploadUrl: string,
): CloudObjects {
  storage.maxUploadRetryTime = UPLOAD_RETRY_MS
  storage.maxOperationRetryTime = OPERATION_RETRY_MS

  /** The service lists one level at a time. */
  async function listBelow(folder: StorageReference): Promise<string[]> {
    const { items, prefixes } = await answered(library.listAll(folder))
    const deeper = await Promise.all(prefixes.map(listBelow))
    return [...items.map(({ fullPath }) => fullPath), ...deeper.flat()]
  }

  return {
    uploadUrl,
    async upload(path, bytes, { contentType, metadata: customMetadata }, onProgress, signal) {
      if (signal?.aborted) throw new CloudError('canceled', 'The upload was cancelled.')
      const task = library.uploadBytesResumable(library.ref(storage, path), bytes, { contentType, customMetadata })
      const cancel = () => task.cancel()
      signal?.addEventListener('abort', cancel, { once: true })
      task.on('state_changed', ({ bytesTransferred, totalBytes }) => onProgress?.(bytesTransferred, totalBytes))
      try {
        await task
      } catch (error) {
        throw asCloudError(error)
      } finally {
        signal?.removeEventListener('abort', cancel)
      }
    },
    list: async (prefix) => listBelow(library.ref(storage, prefix)),
    async delete(path) {
      try {
        await answered(library.deleteObject(library.ref(storage, path)))
      } catch (error) {
        if (!(error instanceof CloudError) || error.code !== 'object-not-found') throw error
      }
    },
  }
}

import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { pictureSize, pngDataUrl } from '../../core/pictures.ts'
import { computeClipHash, hashPicture } from '../../core/content-hash.ts'
import { decryptBuffer } from '../../crypto/envelopes.ts'
import { keyFor, needsKey } from '../documents/clip-documents.ts'
import type { SyncContext } from '../sync-context.ts'
import { StorageSkippedError } from '../../cloud/sync-errors.ts'
import { createDownloadUrl } from './materialize.ts'

const LIMIT_MS = 60_000

export const hashesOfPicture = async (small: string, full: Uint8Array): Promise<[string, string]> => [
  computeClipHash('image', small),
  await hashPicture(full),
]

/**
 * Whoever keeps the sealed pictures could put an older one in the place of another. An older program that has sent both
 * sizes anew leaves the hashes of the earlier ones: then nobody can tell.
 */
async function isFullSizeOf({ content, metadata }: ClipboardItem, picture: Uint8Array): Promise<boolean> {
  const [small, full] = await hashesOfPicture(content, picture)
  const [knownSmall, knownFull] = metadata.storageHashes ?? []
  return small !== knownSmall || full === knownFull
}

/** Brings a picture's full size into the library; rejects when it cannot be had. */
export async function fetchFullImage(context: SyncContext, clip: ClipboardItem): Promise<string> {
  const { cloud, user } = context.session
  const { storagePath, storageEncrypted } = clip.metadata
  if (!storagePath || !cloud || !user) throw new StorageSkippedError('Sign in to download this picture.')
  const { url } = await createDownloadUrl(cloud, storagePath)
  const response = await fetch(url, { signal: AbortSignal.timeout(LIMIT_MS) })
  if (!response.ok) throw new Error(`storage fetch failed: ${response.status}`)
  const stored = Buffer.from(await response.arrayBuffer())
  const key = keyFor(context, user.uid)
  // After encryption was turned off, the clip's mark can be older than the picture that another device sent up again.
  const isSealed = storageEncrypted && (key !== null || needsKey(context, user.uid))
  const picture = isSealed ? key && decryptBuffer(key, stored) : stored
  if (!picture) throw new Error('the picture is sealed with a key that this device lacks')
  if (!(await pictureSize(picture))) throw new Error('the stored bytes are no picture')
  if (!(await isFullSizeOf(clip, picture))) throw new Error('the stored picture is another one')
  const dataUrl = pngDataUrl(picture)
  context.library.upgradeRemoteImageContent(clip.id, dataUrl)
  return dataUrl
}

/** The picture at its full size, which then stays here; its small one where that cannot be had. */
export async function resolveFullResImage(context: SyncContext, clip: ClipboardItem): Promise<string> {
  const { cloud, user } = context.session
  if (!clip.metadata.storagePath || !cloud || !user) return clip.content
  try {
    return await fetchFullImage(context, clip)
  } catch (error) {
    console.warn('[sync] resolveFullResImage failed, pasting thumbnail:', error)
    return clip.content
  }
}

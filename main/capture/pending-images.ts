import { encodePng, pngDataUrl } from '../core/pictures.ts'
import { safeSegment } from '../core/safe-segment.ts'
import { stableImageHash } from '../core/pictures.ts'
import { announce, isPresent, type CaptureContext, type ClipProgress } from './capture-context.ts'
import { clearCopiesFolder, writeClearCopy } from './clipboard/clear-copies.ts'
import { fetchRemoteImageBuffer } from './clipboard/remote-images.ts'
import { makeImageThumbnailFromNative } from './files/thumbnails.ts'

/** Stands for the size of a picture whose server doesn't say it. */
const USUAL_BYTES = 512 * 1024

export function emitHydrateProgress(
  { tell }: CaptureContext,
  id: string,
  loaded: number,
  total = 100,
  extra: Partial<ClipProgress> = {},
): void {
  tell('onClipProgress', { id, phase: 'hydrate', loaded, total, ...extra })
}

interface SavedImage {
  path: string
  png: Buffer
  width?: number
  height?: number
}

/** Fetches one picture and keeps it as a file, whose path other programs can be given. */
async function saveImage(
  source: string,
  name: string,
  onProgress: (loaded: number, total: number) => void,
): Promise<SavedImage | null> {
  try {
    const bytes = await fetchRemoteImageBuffer(source, onProgress)
    if (!bytes) return null
    const decoded = await encodePng(bytes)
    const png = decoded?.bytes ?? bytes
    const path = await writeClearCopy(await clearCopiesFolder('remote'), name, png)
    return { path, png, width: decoded?.width, height: decoded?.height }
  } catch (error) {
    console.error('[clipboard] a picture of a copied page could not be kept:', (error as Error).message)
    return null
  }
}

/** Fetches the pictures that a stored clip only names, and makes them its content. */
export async function hydratePendingImages(
  context: CaptureContext,
  id: string,
  srcs: readonly string[],
  asFile: boolean,
): Promise<void> {
  const progress = (loaded: number, extra?: Partial<ClipProgress>) =>
    emitHydrateProgress(context, id, Math.round(loaded), 100, extra)
  progress(1)
  const paths: string[] = []
  let first: SavedImage | undefined
  for (const [index, source] of srcs.entries()) {
    const share = 100 / srcs.length
    const image = await saveImage(source, `${safeSegment(id, 'clip')}-${index}.png`, (loaded, total) => {
      const fraction = total > 0 ? Math.min(1, loaded / total) : Math.min(0.9, loaded / USUAL_BYTES)
      progress(Math.max(1, (index + fraction) * share))
    })
    if (!image) continue
    paths.push(image.path)
    first ??= image
    progress((index + 1) * share)
  }
  const thumbnail = first && (await makeImageThumbnailFromNative(first.png))
  const dupKey = first && (await stableImageHash(first.png))

  if (!isPresent(context, id)) return progress(0, { clear: true })
  const { database } = context
  if (!first) {
    database.mergeItemMetadata(id, { pendingImageSrcs: [], pendingImageError: true })
    progress(0, { clear: true })
    announce(context, id)
    return
  }
  const facts = {
    pendingImageSrcs: [],
    ...(thumbnail && { thumbnail }),
    ...(dupKey && { dupKey, width: first.width, height: first.height, size: first.png.length }),
  }
  if (asFile || paths.length > 1) {
    const counts = { count: paths.length, imageCount: paths.length, isImageFiles: true }
    database.setItemContent(id, JSON.stringify(paths))
    database.mergeItemMetadata(id, { ...facts, ...counts, paths, sourceLocation: paths[0] })
  } else {
    database.setItemContent(id, pngDataUrl(first.png))
    database.mergeItemMetadata(id, facts)
    database.offloadImageToDisk(id)
  }
  progress(100, { done: true })
  announce(context, id)
}

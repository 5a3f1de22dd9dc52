import { readFile, stat } from 'node:fs/promises'
import { addCrashBreadcrumb, isCrashSafeMode } from '../../core/crash-reporting.ts'
import { dataUrlBytes, encodeJpeg, encodePng, jpegDataUrl, type EncodedPicture } from '../../core/pictures.ts'

/** What a clip keeps in its metadata for its card. */
const CARD = { maxSide: 480, quality: 78 }
export const THUMB_MAX_DIM = 512
export const THUMB_QUALITY = 75
export const FULL_MAX_DIM = 2560
/** Pictures are read whole; a file beyond this is no photo, and its thumbnail not worth the memory. */
const MAX_FILE_BYTES = 512 * 1024 * 1024

/** A smaller JPEG of a picture; a data URL that does not decode comes back as it is. */
export async function makeThumbnail(dataUrl: string, maxDim = THUMB_MAX_DIM, quality = THUMB_QUALITY): Promise<string> {
  const bytes = dataUrlBytes(dataUrl)
  const jpeg = bytes && (await encodeJpeg(bytes, maxDim, quality))
  return jpeg ? jpegDataUrl(jpeg.bytes) : dataUrl
}

/** The picture as other devices get it in full size; null when it does not decode. */
export async function prepareFullResPng(
  dataUrl: string,
  maxDim = FULL_MAX_DIM,
): Promise<{ buffer: Buffer; width: number; height: number } | null> {
  const bytes = dataUrlBytes(dataUrl)
  const png: EncodedPicture | null = bytes && (await encodePng(bytes, maxDim))
  return png && { buffer: png.bytes, width: png.width, height: png.height }
}

/** The card thumbnail of a picture at hand; null when it does not decode. */
export async function makeImageThumbnailFromNative(picture: Uint8Array): Promise<string | null> {
  const jpeg = await encodeJpeg(picture, CARD.maxSide, CARD.quality)
  return jpeg && jpegDataUrl(jpeg.bytes)
}

/** The card thumbnail of a picture file. */
export async function makeImageThumbnail(path: string): Promise<string | null> {
  if (!canDecodeNativeImages()) return null
  try {
    const { size } = await stat(path)
    return size > 0 && size <= MAX_FILE_BYTES ? await makeImageThumbnailFromNative(await readFile(path)) : null
  } catch {
    return null // The file went away or may not be read: the card shows its kind instead.
  }
}

/** Files that crashed a decoder twice must not do so a third time. */
export const canDecodeNativeImages = () => !isCrashSafeMode()

let lastWork: Promise<unknown> = Promise.resolve()

/** Runs heavy previews one at a time. The breadcrumb names the work that a crash interrupted. */
export function runSerialNativeImageWork<T>(label: string, work: () => Promise<T>): Promise<T> {
  addCrashBreadcrumb('system', 'native_image_work', label)
  const run = lastWork.then(work)
  lastWork = run.catch(() => undefined) // Its caller hears of the failure; the next work starts anyway.
  return run
}

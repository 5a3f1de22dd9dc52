import { stat, readFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { appFolders } from '../../../platform/folders.ts'
import { letChange } from '../../core/kept-files.ts'
import { dataUrlBytes, encodeJpeg, jpegDataUrl } from '../../core/pictures.ts'
import { safeSegment } from '../../core/safe-segment.ts'
import { clearCopiesFolder, writeClearCopy } from './clear-copies.ts'
import { extractImgDataUrl } from './html-text.ts'
import type { WritableClip } from './write-clipboard.ts'

/** Pictures inside pasted HTML: programs choke on more. */
const COMPACT = { maxSide: 1280, quality: 72 }
const MIN_PICTURE_BYTES = 32

const isPictureUrl = (value: unknown): value is string =>
  typeof value === 'string' && /^\s*data:image\/[a-z\d.+-]+;base64,/i.test(value)

/** The picture that stands for a clip, as a data URL; `resolvedContent` is its full picture when that lies on disk. */
export function clipImageDataUrl(item: WritableClip, resolvedContent = ''): string | null {
  const picture = [item.content, resolvedContent, item.metadata?.thumbnail].find(isPictureUrl)
  if (picture) return picture
  return item.type === 'html' ? extractImgDataUrl(item.content) : null
}

/** An image clip as a file that other programs can be given, or null. */
export async function imageClipToTempFile(item: WritableClip): Promise<string | null> {
  if (item.type !== 'image') return null
  try {
    const { imagePath } = item.metadata ?? {}
    // Metadata may come from another device: only a file among the library's own pictures is handed out.
    const isOwn =
      typeof imagePath === 'string' && dirname(resolve(imagePath)) === join(appFolders().data, 'vellumate-images')
    if (isOwn && (await stat(imagePath).catch(() => null))) {
      await letChange(imagePath, true)
      return imagePath
    }
    const bytes = dataUrlBytes(item.content)
    if (!bytes) return null
    const name = `${safeSegment(item.id ?? '', 'clip')}.png`
    return await writeClearCopy(await clearCopiesFolder(), name, bytes, { replace: true })
  } catch (error) {
    console.error('[clipboard] a picture could not be made a file:', (error as Error).message)
    return null
  }
}

const escapeAttribute = (value: string): string =>
  value.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

export const imgTagsHtml = (dataUrls: readonly string[]): string =>
  dataUrls.map((dataUrl) => `<p><img src="${escapeAttribute(dataUrl)}"></p>`).join('')

/** A picture file small enough to be pasted inside HTML; null for a file that is none. */
export async function compactImageDataUrl(filePath: string): Promise<string | null> {
  const bytes = await readFile(filePath).catch(() => null)
  const jpeg = bytes && (await encodeJpeg(bytes, COMPACT.maxSide, COMPACT.quality))
  return jpeg && jpeg.bytes.length >= MIN_PICTURE_BYTES ? jpegDataUrl(jpeg.bytes) : null
}

export async function compactImagesToHtml(paths: readonly string[]): Promise<string> {
  const pictures: string[] = []
  for (const path of paths) pictures.push(...[await compactImageDataUrl(path)].filter((picture) => picture !== null))
  return imgTagsHtml(pictures)
}

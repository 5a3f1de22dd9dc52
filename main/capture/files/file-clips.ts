import { readdir, stat } from 'node:fs/promises'
import { extname } from 'node:path'
import type { CapturedClip, ClipboardItem, FileInfo, ItemMetadata } from '../../../packages/shared/clip.ts'
import { isVideoFileExtension } from '../../../packages/shared/clip-media.ts'
import { systemTools, type Tools } from '../../core/processes.ts'
import { ifQuick } from '../../core/time-limit.ts'
import { documentPreview, mediaMetadata, videoPoster } from './media-previews.ts'
import { findOnDisk } from './paths-on-disk.ts'
import { makeImageThumbnail } from './thumbnails.ts'

const IMAGE_EXTENSIONS = new Set('png jpg jpeg gif webp tiff tif bmp heic heif avif svg'.split(' '))
const DOCUMENT_EXTENSIONS = new Set(
  'pdf key pages numbers doc docx xls xlsx ppt pptx txt md rtf csv psd ai sketch svg eps'.split(' '),
)
/** A document beyond this takes longer to draw than its card is worth. */
const LARGE_FILE_ENRICH_BYTES = 100 * 1024 * 1024
const MAX_FILE_INFOS = 20

/** The last part of a path of any system. */
export const fileNameOf = (path: string): string => path.split(/[\\/]/).pop() || path

/** The paths that a file clip names, whether or not anything is there. */
export function storedPaths({ content }: Pick<ClipboardItem, 'content'>): string[] {
  try {
    const paths: unknown = JSON.parse(content)
    return Array.isArray(paths) ? paths.filter((path) => typeof path === 'string' && path !== '') : []
  } catch {
    return [] // Content from an older version or another device names none.
  }
}

export const isImageFilePath = (path: string): boolean =>
  IMAGE_EXTENSIONS.has(path.slice(path.lastIndexOf('.') + 1).toLowerCase())

/** One clip for files copied together. Entries of `extra` go before those found here. */
export async function buildFileClipFromPaths(
  paths: readonly string[],
  extra: ItemMetadata = {},
): Promise<CapturedClip> {
  const names = paths.map(fileNameOf)
  const images = paths.filter(isImageFilePath)
  const thumbnail = images[0] && !extra.thumbnail ? await ifQuick(makeImageThumbnail(images[0])) : null
  const kind = images.length === paths.length ? 'photos' : 'files'
  return {
    type: 'file',
    content: JSON.stringify(paths),
    preview: names.join(', '),
    title: names.length === 1 ? names[0]! : `${names.length} ${kind}`,
    metadata: {
      paths: [...paths],
      count: paths.length,
      sourceLocation: paths[0],
      isImageFiles: images.length > 0,
      imageCount: images.length,
      ...(thumbnail && { thumbnail }),
      ...extra,
    },
  }
}

/** What was copied beside the files as text and HTML. File managers add the files' own names, which say nothing new. */
export function extractCompanionClipboardText(
  paths: readonly string[],
  text: string,
  html: string,
): Pick<ItemMetadata, 'companionPlainText' | 'companionHtml'> {
  const words = text.trim()
  const names = paths.map(fileNameOf)
  const lines = words.split(/\r?\n/).flatMap((line) => line.trim() || [])
  const onlyNames = lines.every((line) => names.some((name) => line.endsWith(name)))
  return {
    ...(words && !onlyNames && { companionPlainText: words }),
    ...(html.trim() && html !== words && { companionHtml: html }),
  }
}

async function fileInfo(path: string): Promise<FileInfo[]> {
  const name = fileNameOf(path)
  try {
    const found = await stat(await findOnDisk(path))
    if (!found.isDirectory())
      return [{ name, kind: 'file', ext: extname(name).slice(1).toLowerCase(), size: found.size }]
    const entries = await readdir(path).catch(() => [])
    return [{ name, kind: 'directory', ext: '', size: entries.length }]
  } catch {
    return [] // Gone or out of reach: the card lists the others.
  }
}

/** Sizes and kinds of the files that are there. */
export const fileInfosOf = async (paths: readonly string[]): Promise<FileInfo[]> =>
  (await Promise.all(paths.map(fileInfo))).flat()

/**
 * What a file clip's card shows beyond names: sizes, and for a single file its picture and length.
 * `previewPaths` are the files to draw where they differ from the ones copied: our own copies stay when those go. `found` is
 * what was there before.
 */
export async function enrichFileClip(
  paths: readonly string[],
  hasThumbnail: boolean,
  {
    previewPaths = paths,
    found = fileInfosOf(paths),
    tools = systemTools,
  }: { previewPaths?: readonly string[]; found?: Promise<FileInfo[]>; tools?: Tools } = {},
): Promise<ItemMetadata> {
  const there = await found
  const fileInfos = there.slice(0, MAX_FILE_INFOS)
  const files = there.filter(({ kind }) => kind === 'file')
  const patch: ItemMetadata = there.length
    ? {
        fileInfos,
        totalSize: files.reduce((sum, { size = 0 }) => sum + size, 0),
        folderCount: there.length - files.length,
      }
    : {}
  const [path] = paths
  const [previewPath] = previewPaths
  if (!path || !previewPath || paths.length > 1) return patch

  const extension = extname(fileNameOf(path)).slice(1).toLowerCase()
  let thumbnail: string | null = null
  if (!hasThumbnail) {
    const small = (fileInfos[0]?.size ?? 0) <= LARGE_FILE_ENRICH_BYTES
    if (isVideoFileExtension(extension)) thumbnail = await videoPoster(previewPath, tools).catch(() => null)
    else if (isImageFilePath(path)) thumbnail = await makeImageThumbnail(previewPath)
    else if (small && DOCUMENT_EXTENSIONS.has(extension))
      thumbnail = await documentPreview(previewPath, tools).catch(() => null)
  }
  return { ...patch, ...(thumbnail && { thumbnail }), ...(await mediaMetadata(previewPath, extension, tools)) }
}

import type { ClipboardItem, ItemMetadata } from './clip.ts'
import { isUnproven } from './unproven-clips.ts'
import { extractYoutubeVideoId, videoLinkThumbnailUrl } from './youtube-links.ts'

export const VIDEO_FILE_EXTENSIONS = ['mp4', 'mov', 'm4v', 'avi', 'mkv', 'webm', 'mpg', 'mpeg', '3gp']

/** What these rules read of a clip. */
export type ClipMediaFields = Pick<ClipboardItem, 'type' | 'content' | 'title' | 'preview' | 'metadata'> &
  Partial<Pick<ClipboardItem, 'hash'>>

/** Stored metadata may hold anything under a key: what is not text counts as missing. */
function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

/** The name of a file clip's first file, "" when there is none. */
export function firstFileName(metadata: ItemMetadata): string {
  const file = metadata.files?.[0]
  const names = [metadata.fileInfos?.[0]?.name, file?.originalName, file?.name]
  return names.find((name) => typeof name === 'string') ?? ''
}

/** In lower case, "" without a dot; of ".mov" it is "mov". */
export function extensionOf(name: string): string {
  const file = name.slice(Math.max(name.lastIndexOf('/'), name.lastIndexOf('\\')) + 1)
  const dot = file.lastIndexOf('.')
  return dot === -1 ? '' : file.slice(dot + 1).toLowerCase()
}

export function isVideoFileExtension(ext: string): boolean {
  return VIDEO_FILE_EXTENSIONS.includes(ext.replace(/^\./, '').toLowerCase())
}

export function isVideoFileClip(item: ClipMediaFields): boolean {
  if (item.type !== 'file') return false
  return [firstFileName(item.metadata), item.title, item.preview].some((name) =>
    isVideoFileExtension(extensionOf(name)),
  )
}

/** The address that a clip stands for, or that it was copied from; "" when there is none. */
export function clipUrl(item: Pick<ClipMediaFields, 'type' | 'content' | 'metadata'>): string {
  return (
    trimmedText(item.metadata.url) ||
    (item.type === 'url' && trimmedText(item.content)) ||
    trimmedText(item.metadata.sourceUrl)
  )
}

export { clipUrl as clipLinkUrl }

/** Files and links that belong to the Videos collection. */
export function clipMatchesVideoCollection(item: ClipMediaFields): boolean {
  return isVideoFileClip(item) || extractYoutubeVideoId(clipUrl(item)) !== null
}

/** Of several files, the first is the one that is played: a film behind a table is none. */
export function isPlayableVideoClip(item: ClipMediaFields): boolean {
  if (item.metadata.sensitive || !clipMatchesVideoCollection(item)) return false
  const name = item.type === 'file' && (firstFileName(item.metadata) || fileNamesOf(item)[0])
  return !name || isVideoFileExtension(extensionOf(name))
}

export function isPreviewableMediaClip(item: ClipMediaFields): boolean {
  return isPlayableVideoClip(item) || (item.type === 'image' && !item.metadata.sensitive)
}

/** The names of a clip's files, as far as they are known. */
export function fileNamesOf({ content, metadata }: Pick<ClipMediaFields, 'content' | 'metadata'>): string[] {
  const paths = pathsInContent(content).filter((path) => typeof path === 'string')
  if (paths.length > 0) return paths.map((path) => path.split(/[/\\]/).findLast(Boolean) ?? path)
  return listOf(metadata.fileInfos).flatMap((info) => info?.name ?? [])
}

export function isHttpOrDataImage(value: string): boolean {
  return /^(?:https?:|data:image\/)/i.test(value)
}

/**
 * A kilobyte of vector picture can take a web view hours and gigabytes to draw. Pages draw none of a clip that the core
 * could not make a thumbnail of, within its limits.
 */
export const isVectorPicture = (address: string): boolean => /^\s*data:image\/svg/i.test(address)

/** The address of a picture that can stand for the clip. */
export function clipVisualThumbnail(item: ClipMediaFields): string | null {
  const kept = trimmedText(item.metadata.thumbnail)
  // Libraries hold forged clips from before their pictures' addresses were left out: the forger would hear of each look.
  const isSafe = /^data:/i.test(kept) || !isUnproven(item.hash)
  const isDrawn = isSafe && isHttpOrDataImage(kept) && !isVectorPicture(kept)
  const address = isDrawn ? kept : videoLinkThumbnailUrl(clipUrl(item))
  // To ask a site for a secret's picture would tell it of the secret.
  return item.metadata.sensitive && !/^data:/i.test(address ?? '') ? null : address
}

/** Clips with a picture that AI can describe. */
export function isCaptionableVisualClip(item: ClipMediaFields): boolean {
  if (item.metadata.sensitive) return false
  if (item.type === 'image') return true
  return (item.type === 'url' || isVideoFileClip(item)) && clipVisualThumbnail(item) !== null
}

export function isUncaptionedVisualForSearch(item: ClipMediaFields): boolean {
  const { caption, captionTags, ocrText } = item.metadata
  const words = [caption, ocrText, ...(Array.isArray(captionTags) ? captionTags : [])]
  return !words.some(trimmedText) && isCaptionableVisualClip(item)
}

/** Where a file clip's video may lie on this machine: our own copies first, then where it was copied from. */
export function localVideoFilePaths({ content, metadata }: Pick<ClipMediaFields, 'content' | 'metadata'>): string[] {
  const snapshots = listOf(metadata.localAssets)
    .filter((asset) => (asset?.status?.state ?? 'ready') === 'ready')
    .map((asset) => asset?.snapshotPath)
  return [...snapshots, ...listOf(metadata.paths), ...pathsInContent(content)].filter(
    (path): path is string => typeof path === 'string' && path !== '',
  )
}

function listOf<T>(value: T[] | undefined): T[] {
  return Array.isArray(value) ? value : []
}

/** The content of a file clip is a JSON list of its paths. */
function pathsInContent(content: string): unknown[] {
  try {
    const paths: unknown = JSON.parse(content || '[]')
    return Array.isArray(paths) ? paths : []
  } catch {
    return []
  }
}

export function clipVideoTitle(item: ClipMediaFields): string {
  return (
    trimmedText(item.metadata.mediaTitle) ||
    firstFileName(item.metadata) ||
    trimmedText(item.metadata.pageTitle) ||
    trimmedText(item.title) ||
    trimmedText(item.preview) ||
    'Video'
  )
}

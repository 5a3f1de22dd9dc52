import { formatFileBytes } from '../../../packages/shared/file-display.ts'
import type { FileInfo, ItemMetadata } from '../../../packages/shared/clip.ts'
import { formatDuration } from '../../ui/formats.ts'

const AUDIO_EXTENSIONS = ['mp3', 'm4a', 'wav', 'aac', 'flac', 'ogg', 'aif', 'aiff', 'wma']

/** What a file clip's card says of its files. */
export interface FileFacts {
  count: number
  glyph: 'folder' | 'audio' | 'several' | 'file'
  /** The files' number in a chip; null for a single one. */
  countLabel: string | null
  kindLine: string
}

const positive = (value: unknown) => (typeof value === 'number' && value > 0 ? value : null)

const fileInfosOf = ({ fileInfos }: ItemMetadata): FileInfo[] =>
  Array.isArray(fileInfos) ? fileInfos.filter((info) => typeof info === 'object' && info !== null) : []

const fileCountOf = (metadata: ItemMetadata) => positive(metadata.count) ?? 1

function kindLineOf(metadata: ItemMetadata, infos: FileInfo[], count: number, noun: string): string {
  const totalSize = positive(metadata.totalSize)
  const [first] = infos
  if (count > 1) {
    const what = noun === 'files' && infos.some((info) => info.kind === 'directory') ? 'items' : noun
    return [`${count} ${what}`, totalSize && formatFileBytes(totalSize)].filter(Boolean).join(' · ')
  }
  if (first?.kind === 'directory') return `Folder · ${first.size === 1 ? '1 item' : `${first.size ?? 0} items`}`
  const size = typeof first?.size === 'number' ? first.size : totalSize
  const duration = positive(metadata.mediaDuration)
  const parts = [
    first?.ext?.toUpperCase(),
    size !== null && (formatFileBytes(size) || '0 B'),
    duration && formatDuration(duration),
  ]
  return parts.filter(Boolean).join(' · ') || 'File'
}

export function fileFacts(metadata: ItemMetadata): FileFacts {
  const infos = fileInfosOf(metadata)
  const [first] = infos
  const count = fileCountOf(metadata)
  const noun = count === metadata.imageCount ? 'photos' : 'files'
  const isFolder = first?.kind === 'directory' && count === 1
  const isAudio = AUDIO_EXTENSIONS.includes(first?.ext ?? '')
  return {
    count,
    glyph: isFolder ? 'folder' : isAudio ? 'audio' : count > 1 ? 'several' : 'file',
    countLabel: count > 1 ? `${count} ${noun}` : null,
    kindLine: kindLineOf(metadata, infos, count, noun),
  }
}

/** A file clip's type in its header: what people call the file by. */
export function fileTypeLabel(metadata: ItemMetadata): string {
  const [first] = fileInfosOf(metadata)
  if (first?.kind === 'directory' && fileCountOf(metadata) === 1) return 'folder'
  return first?.ext?.toUpperCase() || 'file'
}

import { firstSize } from './byte-counts.ts'
import type { FileInfo, ItemMetadata } from './clip.ts'

export interface FileDisplayInfo {
  name: string
  kind: 'file' | 'directory'
  /** In lower case, without the dot; may be empty. */
  ext: string
  /** Bytes; 0 when not known. */
  size: number
}

export interface FileDownloadPrompt {
  title: string
  message: string
  fileCount: number
  primaryName: string
  totalSizeLabel: string
}

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

/** "1.5 KB"; empty for no bytes. */
export function formatFileBytes(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return ''
  let value = bytes
  let unit = 0
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024
    unit++
  }
  const shown = unit === 0 || value >= 10 ? Math.round(value) : Math.round(value * 10) / 10
  return `${shown} ${UNITS[unit]}`
}

/** A name such as ".profile" has no extension. */
function extensionOfName(name: string): string {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : ''
}

function firstText(...values: unknown[]): string {
  return values.find((value): value is string => typeof value === 'string' && value !== '') ?? ''
}

/** Stored metadata may hold anything under a key. */
function recordsIn(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.filter((entry) => typeof entry === 'object' && entry !== null) : []
}

function kindOf(entry: FileInfo | Record<string, unknown>): FileDisplayInfo['kind'] {
  return entry.kind === 'directory' ? 'directory' : 'file'
}

/** The files and folders of a file clip, for lists and for search. */
export function resolveFileDisplayInfos(metadata: ItemMetadata | null | undefined): FileDisplayInfo[] {
  const listed = recordsIn(metadata?.fileInfos)
  if (listed.length > 0)
    return listed.map((entry) => {
      const name = firstText(entry.name) || 'File'
      const ext = firstText(entry.ext).replace(/^\./, '').toLowerCase() || extensionOfName(name)
      return { name, kind: kindOf(entry), ext, size: firstSize(entry.size) ?? 0 }
    })
  return recordsIn(metadata?.files).map((asset) => {
    const name = firstText(asset.originalName, asset.name) || 'File'
    return {
      name,
      kind: kindOf(asset),
      ext: extensionOfName(name),
      size: firstSize(asset.logicalSize, asset.size) ?? 0,
    }
  })
}

/** What the user is asked before a clip's files are fetched. */
export function buildFileDownloadPrompt(
  metadata: ItemMetadata | null | undefined,
  { viaShareSheet = false } = {},
): FileDownloadPrompt {
  const infos = resolveFileDisplayInfos(metadata)
  const fileCount = firstSize(metadata?.count) ?? (infos.length || 1)
  const files = infos.filter(({ kind }) => kind === 'file')
  const totalSize = firstSize(metadata?.totalSize) ?? files.reduce((sum, { size }) => sum + size, 0)
  const totalSizeLabel = formatFileBytes(totalSize)
  const primaryName = infos[0]?.name ?? 'file'
  const what = fileCount > 1 ? `${fileCount} files` : primaryName
  const sizePart = totalSizeLabel && ` (${totalSizeLabel})`
  const action = viaShareSheet ? 'will open in the share sheet to save or open' : 'will be saved to your device'
  return {
    title: `Download ${what}?`,
    message: `${what}${sizePart} ${action}.`,
    fileCount,
    primaryName,
    totalSizeLabel,
  }
}

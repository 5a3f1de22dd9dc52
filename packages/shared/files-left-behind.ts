import type { FileLeftBehind, ItemMetadata } from './clip.ts'
import { textOf } from './metadata-values.ts'

/** More names would fill a notice. */
const MOST_NAMED = 3

/** Another device may have written the list: whatever has the wrong type counts as missing. */
export const filesLeftBehind = ({ leftBehind }: ItemMetadata): FileLeftBehind[] =>
  Array.isArray(leftBehind)
    ? leftBehind.flatMap((file: Partial<FileLeftBehind> | null) => {
        const name = textOf(file?.name)
        return name ? { name, reason: textOf(file?.reason) } : []
      })
    : []

/** "node_modules (symbolic links are not supported), notes.txt (…) and 2 more" */
export function nameWithReasons(files: readonly FileLeftBehind[]): string {
  const named = files.slice(0, MOST_NAMED).map(({ name, reason }) => (reason ? `${name} (${reason})` : name))
  const more = files.length - named.length
  return named.join(', ') + (more > 0 ? ` and ${more} more` : '')
}

/** What copied folders lack, since it could not be read: in the words of each folder's copy, here or in the account. */
export const leftOutOfFolders = (copies: unknown): string =>
  (Array.isArray(copies) ? copies : [])
    .flatMap((copy: { leftOut?: unknown } | null) => textOf(copy?.leftOut) || [])
    .join(', ')

/** What is missing on a device that only `here` of a clip's files have come to; null where nothing is. */
export function tellLeftBehind(metadata: ItemMetadata, here = 0): string | null {
  const device = textOf(metadata.syncedFrom)
  const isWhole = typeof metadata.count === 'number' && here >= metadata.count
  const files = isWhole ? '' : nameWithReasons(filesLeftBehind(metadata))
  const missing = [files, leftOutOfFolders(metadata.files)].filter(Boolean).join(', ')
  return device && missing ? `Not sent from ${device}: ${missing}.` : null
}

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

/** What is missing on a device that only `here` of a clip's files have come to; null where nothing is. */
export function tellLeftBehind(metadata: ItemMetadata, here = 0): string | null {
  const files = filesLeftBehind(metadata)
  const device = textOf(metadata.syncedFrom)
  const isWhole = typeof metadata.count === 'number' && here >= metadata.count
  return device && files.length > 0 && !isWhole ? `Not sent from ${device}: ${nameWithReasons(files)}.` : null
}

import type { ClipboardSnapshot } from '../../../platform/clipboard.ts'
import { sanitizeSourceUrl } from './foreground-record.ts'

/** Browsers say beside a copy which page it is from, each in its own encoding. */
const PAGE_FORMATS: Readonly<Record<string, BufferEncoding>> = {
  'chromium/x-source-url': 'utf8',
  'text/x-moz-url-priv': 'utf16le',
}

export const pageFormats = (formats: readonly string[]): string[] =>
  formats.filter((format) => Object.hasOwn(PAGE_FORMATS, format))

/** The web page that the copy on a loaded clipboard is from; null where nothing says so. */
export function copiedPage(snapshot: ClipboardSnapshot): string | null {
  for (const format of pageFormats(snapshot.formats)) {
    const address = snapshot.bytes(format).toString(PAGE_FORMATS[format]).replaceAll('\0', '')
    const page = sanitizeSourceUrl(address)
    if (page) return page
  }
  return null
}

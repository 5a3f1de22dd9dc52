import type { ImageExif } from './clip.ts'

const TAG = { make: 0x010f, model: 0x0110, software: 0x0131, dateTime: 0x0132, exifIfd: 0x8769, takenAt: 0x9003 }
const ASCII = 2
const MAX_TEXT_BYTES = 128

/** Camera, software and time of a JPEG or TIFF picture. Damaged files give fewer facts or none. */
export function parseImageExif(bytes: Uint8Array): ImageExif | null {
  if (bytes.length < 12) return null
  return bytes[0] === 0xff && bytes[1] === 0xd8 ? parseJpegExif(bytes) : parseTiffExif(viewOf(bytes), 0)
}

function viewOf(bytes: Uint8Array): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
}

export function parseJpegExif(bytes: Uint8Array): ImageExif | null {
  const view = viewOf(bytes)
  for (let offset = 2; offset + 4 < bytes.length && bytes[offset] === 0xff;) {
    const marker = bytes[offset + 1]
    const length = view.getUint16(offset + 2)
    const end = offset + 2 + length
    if (length < 2 || end > bytes.length) return null
    const segment = bytes.subarray(offset + 4, end)
    // Segments of this type also carry XMP, which begins with another name.
    if (marker === 0xe1 && 'Exif\0\0'.split('').every((char, i) => segment[i] === char.charCodeAt(0))) {
      return parseTiffExif(viewOf(segment), 6)
    }
    // The picture itself follows its start-of-scan marker.
    if (marker === 0xda) return null
    offset = end
  }
  return null
}

export function parseTiffExif(view: DataView, tiffStart: number): ImageExif | null {
  if (view.byteLength < tiffStart + 8) return null
  const order = view.getUint16(tiffStart)
  const littleEndian = order === 0x4949
  if ((!littleEndian && order !== 0x4d4d) || view.getUint16(tiffStart + 2, littleEndian) !== 42) return null
  const facts: ImageExif = {}
  readIfd(view, tiffStart, view.getUint32(tiffStart + 4, littleEndian), littleEndian, facts, true)
  return Object.keys(facts).length > 0 ? facts : null
}

/** Reads one directory of tags into `facts`; offsets count from `tiffStart`. */
export function readIfd(
  view: DataView,
  tiffStart: number,
  ifdOffset: number,
  littleEndian: boolean,
  facts: ImageExif,
  followExifIfd: boolean,
): void {
  const start = tiffStart + ifdOffset
  if (start + 2 > view.byteLength) return
  const end = Math.min(start + 2 + view.getUint16(start, littleEndian) * 12, view.byteLength)
  for (let entry = start + 2; entry + 12 <= end; entry += 12) {
    const tag = view.getUint16(entry, littleEndian)
    if (tag === TAG.exifIfd) {
      // Once only: a hostile file could point here from each of 65,535 entries.
      if (followExifIfd) readIfd(view, tiffStart, view.getUint32(entry + 8, littleEndian), littleEndian, facts, false)
      followExifIfd = false
      continue
    }
    if (view.getUint16(entry + 2, littleEndian) !== ASCII) continue
    const text = readAscii(view, tiffStart, entry + 8, view.getUint32(entry + 4, littleEndian), littleEndian)
    if (!text) continue
    if (tag === TAG.make) facts.make = text
    else if (tag === TAG.model) facts.model = text
    else if (tag === TAG.software) facts.software = text
    else if ((tag === TAG.dateTime || tag === TAG.takenAt) && !facts.takenAt) {
      const takenAt = parseExifDate(text)
      if (takenAt) facts.takenAt = takenAt
    }
  }
}

/** Values of up to 4 bytes stand in the value field itself, longer ones where it points. */
export function readAscii(
  view: DataView,
  tiffStart: number,
  valueField: number,
  count: number,
  littleEndian: boolean,
): string | null {
  if (count < 2 || count > MAX_TEXT_BYTES) return null
  const start = count <= 4 ? valueField : tiffStart + view.getUint32(valueField, littleEndian)
  if (start + count > view.byteLength) return null
  let text = ''
  for (let i = start; i < start + count; i++) {
    const code = view.getUint8(i)
    if (code === 0) break
    if (code >= 32 && code <= 126) text += String.fromCharCode(code)
  }
  return text.trim() || null
}

/** Cameras write local time without a zone; those without a set clock write zeros or blanks. */
export function parseExifDate(raw: string): number | null {
  const parts = /^(\d{4}):(\d{2}):(\d{2})[ T](\d{2}):(\d{2}):(\d{2})/.exec(raw.trim())
  if (!parts) return null
  const [year = 0, month = 0, day, hour, minute, second] = parts.slice(1).map(Number)
  if (year === 0) return null
  const time = new Date(year, month - 1, day, hour, minute, second).getTime()
  return Number.isFinite(time) ? time : null
}

export function imageExifSearchText(exif: ImageExif | null | undefined): string {
  return [exif?.make, exif?.model, exif?.software].filter((fact) => typeof fact === 'string' && fact).join(' ')
}

const SCREENSHOT_TOOLS = /screenshot|screencapture|snipping|snip & sketch|flameshot|spectacle|gnome-screenshot|grab\b/

export function looksLikeScreenshotSource(
  sourceApp?: string | null,
  windowTitle?: string | null,
  software?: string | null,
): boolean {
  return SCREENSHOT_TOOLS.test([sourceApp ?? '', windowTitle ?? '', software ?? ''].join(' ').toLowerCase())
}

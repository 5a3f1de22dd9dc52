/** Selection targets that are no contents but talk between programs. */
const NO_CONTENTS = new Set(['TIMESTAMP', 'TARGETS', 'MULTIPLE', 'SAVE_TARGETS', 'DELETE'])
/** What X11 programs call plain text. */
const TEXT_TARGETS = new Set(['UTF8_STRING', 'STRING', 'TEXT', 'COMPOUND_TEXT'])

/** The formats an owner offers, in its order and spelling, plain text named once. */
export function advertisedFormats(targets: readonly string[]): string[] {
  const formats = targets
    .filter((target) => !NO_CONTENTS.has(target))
    .map((target) => (TEXT_TARGETS.has(target) || /^text\/plain;/i.test(target) ? 'text/plain' : target))
  return [...new Set(formats)]
}

/** Whether a desktop's clipboard manager answers for a program that has ended: all programs can also tell the time. */
export const isFromManager = (targets: readonly string[]): boolean =>
  targets.includes('MULTIPLE') && !targets.includes('TIMESTAMP')

const BITMAPS = ['image/png', 'image/jpeg', 'image/gif', 'image/webp', 'image/avif']
const FILE_LISTS = ['text/uri-list', 'x-special/gnome-copied-files']

/**
 * The one picture format worth reading. Programs offer the same picture in a dozen formats, each made when asked for:
 * reading them all takes a second for a large one.
 */
function pictureFormat(formats: readonly string[]): string | undefined {
  return (
    formats.find((format) => BITMAPS.includes(format.toLowerCase())) ??
    formats.find((format) => /^image\//i.test(format))
  )
}

/** What is read of a changed clipboard at once. */
export function formatsToRead(formats: readonly string[]): string[] {
  const picture = pictureFormat(formats)
  return formats.filter(
    (format) => format === 'text/plain' || format === 'text/html' || FILE_LISTS.includes(format) || format === picture,
  )
}

/** Whether an owner that names these formats has handed out a file list and a picture if it has one, else a text. */
export function isHandedOut(formats: readonly string[], given: readonly string[]): boolean {
  const wanted = formatsToRead(formats)
  const isThere = (kind: readonly string[]) => kind.length === 0 || kind.some((format) => given.includes(format))
  const lists = wanted.filter((format) => FILE_LISTS.includes(format))
  const pictures = wanted.filter((format) => !format.startsWith('text/') && !lists.includes(format))
  return isThere(lists) && isThere(pictures) && isThere(wanted)
}

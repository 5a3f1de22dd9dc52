/** Selection targets that are no contents but talk between programs. */
const NO_CONTENTS = new Set(['TIMESTAMP', 'TARGETS', 'MULTIPLE', 'SAVE_TARGETS', 'DELETE'])
/** What X11 programs call plain text. */
const TEXT_TARGETS = new Set(['UTF8_STRING', 'STRING', 'TEXT'])

/** The formats an owner offers, in its order and spelling, plain text named once. */
export function advertisedFormats(targets: readonly string[]): string[] {
  const formats = targets
    .filter((target) => !NO_CONTENTS.has(target))
    .map((target) => (TEXT_TARGETS.has(target) || /^text\/plain;/i.test(target) ? 'text/plain' : target))
  return [...new Set(formats)]
}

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

/** What is read of a changed clipboard at once, and gets a digest. */
export function formatsToRead(formats: readonly string[]): string[] {
  const picture = pictureFormat(formats)
  return formats.filter(
    (format) => format === 'text/plain' || format === 'text/html' || FILE_LISTS.includes(format) || format === picture,
  )
}

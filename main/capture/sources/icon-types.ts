/** What counts as an icon, with the extension of its file. */
export const EXT_BY_MIME: ReadonlyMap<string, string> = new Map([
  ['image/png', '.png'],
  ['image/x-icon', '.ico'],
  ['image/gif', '.gif'],
  ['image/jpeg', '.jpg'],
  ['image/webp', '.webp'],
  ['image/svg+xml', '.svg'],
])

export const MIME_BY_EXT: ReadonlyMap<string, string> = new Map(
  Array.from(EXT_BY_MIME, ([mime, extension]) => [extension, mime]),
)

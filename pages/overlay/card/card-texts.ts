/** A path cut to the last name that tells it from others. */
export function shortPath(path: string, max = 28): string {
  if (path.length <= max) return path
  const name = path.replaceAll('\\', '/').split('/').at(-1) || path
  return name.length > max - 2 ? `…/${name.slice(0, max - 3)}…` : `…/${name}`
}

const plain = (text: string) => text.replace(/…$/, '').replace(/\s+/g, ' ').trim()

/** Whether the preview only says the title again. */
export function isPreviewDuplicateOfTitle(title: string, preview: string): boolean {
  const start = plain(title)
  return start !== '' && plain(preview).startsWith(start)
}

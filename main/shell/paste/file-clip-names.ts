import type { ClipboardItem } from '../../../packages/shared/clip.ts'

const lastComponent = (path: string) => path.split(/[\\/]/).at(-1) || path

/** What the files of a clip are called; never empty. */
export function fileClipNames({ content, metadata }: Pick<ClipboardItem, 'content' | 'metadata'>): string[] {
  const files: unknown = metadata.files
  if (Array.isArray(files) && files.length > 0)
    return files.map((file: { name?: unknown } | null) => (typeof file?.name === 'string' && file.name) || 'file')
  try {
    const paths: unknown = JSON.parse(content)
    if (Array.isArray(paths) && paths.length > 0) return paths.map((path) => lastComponent(String(path)))
  } catch {
    // No list of paths: the clip's files are elsewhere.
  }
  return ['file']
}

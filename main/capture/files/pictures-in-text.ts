import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import type { CapturedClip, ClipboardItem } from '../../../packages/shared/clip.ts'
import { mimeForFilename } from '../../core/file-types.ts'
import { imgTags, quotedAttribute, replaceImgTags } from '../clipboard/html-text.ts'
import { replaceSource } from '../clipboard/remote-images.ts'

/**
 * LibreOffice hands out the pictures of a copied text as files, in a folder with a name that no page can guess. It deletes
 * them as it ends.
 */
const TEMPORARY_PICTURE = /[\\/]lu\w+\.tmp[\\/][^\\/]+$/
/** Other programs take no text of any length, and more than half a gigabyte is too long for ours. */
const MOST_INLINED_BYTES = 100_000_000

/** The file itself is looked at, not its address: behind a `#` or `..` a page could name any file, and have it pasted there. */
function temporaryFile(source: string): string | null {
  try {
    const path = source.startsWith('file:///') ? fileURLToPath(source) : ''
    return TEMPORARY_PICTURE.test(path) ? path : null
  } catch {
    return null // Such an address leads to no file.
  }
}

/** The files of such pictures, by their addresses. */
const picturesIn = (html: string): ReadonlyMap<string, string> =>
  new Map(
    imgTags(html).flatMap((tag) => {
      const source = quotedAttribute(tag, 'src') ?? ''
      const file = temporaryFile(source)
      return file ? [[source, file]] : []
    }),
  )

/** The pictures of a text that it is soon left without. */
export const temporaryPictures = ({ type, content }: Pick<CapturedClip, 'type' | 'content'>): string[] =>
  type === 'html' ? [...picturesIn(content).values()] : []

/** A clip's HTML with the pictures that were kept of it. */
export async function withKeptPictures({
  content,
  metadata,
}: Pick<ClipboardItem, 'content'> & Partial<ClipboardItem>): Promise<string> {
  const kept = Array.isArray(metadata?.localAssets) ? metadata.localAssets : []
  const pictures = new Map<string, string>()
  let room = MOST_INLINED_BYTES
  for (const [source, file] of kept.length > 0 ? picturesIn(content) : []) {
    const asset = kept.find(({ sourcePath }) => sourcePath === file)
    const bytes = asset && asset.storedSize <= room && (await readFile(asset.snapshotPath).catch(() => null))
    if (!bytes) continue
    room -= bytes.length
    pictures.set(source, `data:${mimeForFilename(source)};base64,${bytes.toString('base64')}`)
  }
  return pictures.size > 0 ? replaceImgTags(content, (tag) => replaceSource(tag, pictures)) : content
}

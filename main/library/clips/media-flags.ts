import type { ClipType } from '../../../packages/shared/clip.ts'
import { VIDEO_FILE_EXTENSIONS } from '../../../packages/shared/clip-media.ts'
import { computeIsImage, computeIsVideo } from './derived-columns.ts'
import { openTexts, type SealedTexts } from '../store/sensitive-texts.ts'
import type { Store } from '../store/store.ts'

type FileRow = SealedTexts & { rowid: number; type: ClipType; content: string; is_image: number; is_video: number }

/**
 * Marks pictures and videos among the rows that no current write has prepared: those of older versions, imports and
 * duplicates. Every later write of a row keeps its marks itself.
 */
export function backfillMediaFlags(store: Store): void {
  store.run(
    "UPDATE clipboard_items SET is_image = 1 WHERE search_index_version < 1 AND type = 'image' AND is_image = 0",
  )
  store.run(`
    UPDATE clipboard_items SET is_video = 1 WHERE search_index_version < 1 AND type = 'url' AND is_video = 0
      AND (lower(preview || ' ' || search_text) LIKE '%youtube.com%' OR lower(preview || ' ' || search_text) LIKE '%youtu.be%')`)
  const files = store.all<FileRow>(`
    SELECT rowid, type, content, title, preview, metadata, is_image, is_video FROM clipboard_items
    WHERE search_index_version < 1 AND type = 'file' AND (is_image = 0 OR is_video = 0)`)
  for (const row of files) {
    const named = [row.title, row.preview].some((name) => VIDEO_NAME.test(name))
    const clip = openTexts(store, row)
    const isImage = clip && computeIsImage(row.type, clip.metadata)
    const isVideo =
      named ||
      (clip && computeIsVideo(row.type, store.cipher.decrypt(row.content), clip.title, clip.preview, clip.metadata))
    if ((isImage && !row.is_image) || (isVideo && !row.is_video))
      store.run(
        'UPDATE clipboard_items SET is_image = max(is_image, ?), is_video = max(is_video, ?) WHERE rowid = ?',
        isImage ? 1 : 0,
        isVideo ? 1 : 0,
        row.rowid,
      )
  }
}

const VIDEO_NAME = new RegExp(`\\.(?:${VIDEO_FILE_EXTENSIONS.join('|')})$`, 'i')

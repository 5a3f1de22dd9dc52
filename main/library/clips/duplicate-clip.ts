import { randomUUID } from 'node:crypto'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { computeClipHash } from '../../core/content-hash.ts'
import { getItem } from './clip-reads.ts'
import { insertClip } from '../store/clip-table.ts'
import { deviceColumns, mediaColumns, searchColumns } from './derived-columns.ts'
import { sealTexts } from '../store/sensitive-texts.ts'
import type { Store } from '../store/store.ts'

/** A second clip of the same content that shares nothing with the first: no identity, no files, no history. */
export function duplicateItem(store: Store, id: string, now = Date.now()): ClipboardItem | null {
  const clip = getItem(store, id)
  if (!clip) return null
  const { imagePath: _, contentEventAt: __, localAssets: ___, fileTransfers: ____, ...metadata } = clip.metadata
  // With its files here it gets its own in the cloud; without, those of the first are all that it has.
  if (clip.type === 'file' && clip.content) delete metadata.files
  const texts = { title: `${clip.title} (copy)`, preview: clip.preview }
  const copy = randomUUID()
  insertClip(store, {
    id: copy,
    type: clip.type,
    content: store.cipher.encrypt(clip.content),
    ...sealTexts(store, texts, metadata),
    copy_count: 1,
    source_app: clip.sourceApp,
    created_at: now,
    updated_at: now,
    hash: computeClipHash(clip.type, `${clip.content}${now}`),
    ...mediaColumns(clip.type, clip.content, texts, metadata),
    ...searchColumns(clip.type, clip.content, metadata),
    ...deviceColumns(metadata),
  })
  return getItem(store, copy)
}

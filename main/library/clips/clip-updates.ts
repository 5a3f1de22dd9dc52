import type { ClipboardItem, ClipFlags, ItemMetadata } from '../../../packages/shared/clip.ts'
import { contentOf } from '../store/clip-content.ts'
import { itemOfRow, parseMetadata } from './clip-records.ts'
import { getItem } from './clip-reads.ts'
import { clipRow, updateClip, type ClipColumns, type StoredClip } from '../store/clip-table.ts'
import { mediaColumns, searchColumns } from './derived-columns.ts'
import { removeImageFile, writeImageFromDataUrl } from './image-files.ts'
import { forgetMovedTexts, openTexts, sealTexts, type ClipTexts } from '../store/sensitive-texts.ts'
import { withSearchContext } from './search-context.ts'
import type { Store } from '../store/store.ts'

/**
 * Stores a clip's metadata together with every column that follows from it. Marks of pictures and videos are only
 * ever added: files that arrive later make a clip one, their going does not.
 */
export function storeMetadata(
  store: Store,
  row: StoredClip,
  texts: ClipTexts,
  found: ItemMetadata,
  others: Partial<ClipColumns> = {},
): StoredClip {
  const sourceApp = others.source_app ?? row.source_app
  const metadata = withSearchContext({ type: row.type, preview: texts.preview, sourceApp, metadata: found })
  const content = row.type === 'image' ? '' : contentOf(store, row.id)
  const media = mediaColumns(row.type, content, texts, metadata)
  const sealed = sealTexts(store, texts, metadata)
  const changed = {
    ...sealed,
    ...searchColumns(row.type, content, metadata),
    is_image: Math.max(row.is_image, media.is_image),
    is_video: Math.max(row.is_video, media.is_video),
    ...others,
  }
  updateClip(store, row.id, changed, row)
  forgetMovedTexts(store, row.id, row, sealed)
  return { ...row, ...changed }
}

/** With `affectsSearch` false the columns that searches read stay as they are. */
export function setItemMetadata(store: Store, id: string, metadata: ItemMetadata, affectsSearch = true): void {
  const row = clipRow(store, id)
  if (!row) return
  const stored = openTexts(store, row)
  const texts = stored ?? row
  // What a sensitive clip hides, its search columns hide as well.
  const reveals = (stored?.metadata.sensitive === true) !== (metadata.sensitive === true)
  if (affectsSearch || reveals) storeMetadata(store, row, texts, metadata)
  else updateClip(store, id, sealTexts(store, texts, metadata))
}

/** Keys of the patch replace stored ones whole; one given as undefined is removed. Unreadable metadata stays. */
export function mergeItemMetadata(store: Store, id: string, patch: ItemMetadata, affectsSearch = true): void {
  const row = clipRow(store, id)
  const stored = row?.metadata ? openTexts(store, row) : null
  if (stored) setItemMetadata(store, id, { ...stored.metadata, ...patch }, affectsSearch)
}

/** Adds what was found of a clip's source after it was stored: another upsert would count the copy twice. */
export function enrichSource(
  store: Store,
  id: string,
  sourceApp: string | null,
  patch: ItemMetadata,
): ClipboardItem | null {
  const row = clipRow(store, id)
  if (!row) return null
  const stored = openTexts(store, row)
  const enriched = storeMetadata(
    store,
    row,
    stored ?? row,
    { ...stored?.metadata, ...patch },
    { source_app: sourceApp ?? row.source_app },
  )
  return itemOfRow(store, enriched)
}

export function setItemContent(store: Store, id: string, content: string): void {
  updateClip(store, id, { content: store.cipher.encrypt(content) })
}

export function setItemTitle(store: Store, id: string, title: string): void {
  const row = clipRow(store, id)
  const stored = row && openTexts(store, row)
  if (stored) updateClip(store, id, sealTexts(store, { ...stored, title }, stored.metadata))
}

/** Puts the full picture of a synced image in the place of its small one, so that the next paste needs no network. */
export function upgradeRemoteImageContent(store: Store, id: string, dataUrl: string): void {
  const imagePath = writeImageFromDataUrl(store, id, dataUrl, { replace: true })
  const row = clipRow(store, id)
  if (!row) return
  const stored = openTexts(store, row)
  // Without metadata nothing would lead to the file: the picture then stays in the row.
  if (!stored) return updateClip(store, id, { content: store.cipher.encrypt(dataUrl) })
  const { storagePath: _fetched, ...metadata } = stored.metadata
  const replaced = metadata.imagePath
  if (imagePath) metadata.imagePath = imagePath
  updateClip(store, id, {
    content: imagePath ? '' : store.cipher.encrypt(dataUrl),
    ...sealTexts(store, stored, metadata),
  })
  if (imagePath && replaced !== imagePath) store.onceStored(() => removeImageFile(store, replaced))
}

function toggle(store: Store, id: string, flag: 'is_favorite' | 'is_pinned', now: number): ClipboardItem | null {
  store.run(`UPDATE clipboard_items SET ${flag} = 1 - ${flag}, updated_at = ? WHERE id = ?`, now, id)
  return getItem(store, id)
}

export const toggleFavorite = (store: Store, id: string, now = Date.now()) => toggle(store, id, 'is_favorite', now)
export const togglePin = (store: Store, id: string, now = Date.now()) => toggle(store, id, 'is_pinned', now)

/** The user has changed them on another device: here the clip stays in its place. */
export function setFlags(store: Store, id: string, { isPinned, isFavorite }: ClipFlags): void {
  store.run('UPDATE clipboard_items SET is_pinned = ?, is_favorite = ? WHERE id = ?', +isPinned, +isFavorite, id)
}

export function toggleSensitive(store: Store, id: string): ClipboardItem | null {
  const row = clipRow(store, id)
  if (!row) return null
  mergeItemMetadata(store, id, { sensitive: parseMetadata(store, row.metadata).sensitive !== true })
  return getItem(store, id)
}

import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { wordsOfHtml } from './html-text.ts'

/** Both carry the ids of the dragged clips as a JSON list; some targets only let the first through. */
export const CLIP_DRAG_MIME = 'text/x-vellumate-clip'
export const CLIP_DRAG_MIME_LEGACY = 'application/x-vellumate-clip'

/** The clips of the drag under way. A drag of real files carries no ids of its own, and no target can read any before the drop. */
let activeClipDragIds: readonly string[] | null = null

export function beginClipDrag(ids: readonly string[]) {
  activeClipDragIds = ids
}

export function endClipDrag() {
  activeClipDragIds = null
}

export function writeClipDragIds(dataTransfer: DataTransfer, ids: readonly string[]) {
  const payload = JSON.stringify(ids)
  dataTransfer.setData(CLIP_DRAG_MIME, payload)
  dataTransfer.setData(CLIP_DRAG_MIME_LEGACY, payload)
  beginClipDrag(ids)
}

/** Whether what passes over a drop target are clips. */
export function isClipDrag(dataTransfer: DataTransfer | null | undefined): boolean {
  if (activeClipDragIds?.length) return true
  const types = dataTransfer?.types ?? []
  return types.includes(CLIP_DRAG_MIME) || types.includes(CLIP_DRAG_MIME_LEGACY)
}

/** The dropped clips, in the order of the drag; null when the drop holds none. */
export function readClipDragIds(dataTransfer: DataTransfer | null | undefined): string[] | null {
  if (activeClipDragIds?.length) return [...activeClipDragIds]
  const payload = dataTransfer?.getData(CLIP_DRAG_MIME) || dataTransfer?.getData(CLIP_DRAG_MIME_LEGACY)
  try {
    const ids: unknown = JSON.parse(payload || 'null')
    return Array.isArray(ids) && ids.every((id) => typeof id === 'string') ? ids : null
  } catch {
    return null
  }
}

/** A marked card takes all marked ones along, any other card goes alone. */
export const idsForClipDrag = (itemId: string, marked: ReadonlySet<string>): string[] =>
  marked.has(itemId) ? [...marked] : [itemId]

/** Clips that leave the shelf as files. */
export const isFileLike = ({ type }: Pick<ClipboardListItem, 'type'>) => type === 'image' || type === 'file'

export function selectionIsFileDrag(ids: readonly string[], items: readonly ClipboardListItem[]): boolean {
  const fileLike = new Set(items.filter(isFileLike).map((item) => item.id))
  return ids.every((id) => fileLike.has(id))
}

const escapeHtml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
const escapeQuoted = (text: string) => escapeHtml(text).replaceAll('"', '&quot;')

const isDataImage = (value: unknown): value is string => typeof value === 'string' && value.startsWith('data:image/')

function draggedParts({ type, content, metadata }: ClipboardListItem): { html?: string; plain?: string } {
  if (type === 'image' || type === 'file') {
    const picture = [metadata.thumbnail, type === 'image' && content].find(isDataImage)
    return picture ? { html: `<p><img src="${escapeQuoted(picture)}"></p>` } : {}
  }
  if (type === 'html') {
    const plain = metadata.plainText || wordsOfHtml(content)
    // Lines that only stand for attached files.
    const isBare = plain.trim() === '' || plain.trim().startsWith('📎')
    return { html: content, ...(!isBare && { plain }) }
  }
  return content ? { html: `<p>${escapeHtml(content)}</p>`, plain: content } : {}
}

/** What other applications get of dragged clips: one paragraph a clip. */
export function htmlAndPlainForClipDrag(items: readonly ClipboardListItem[]): { html: string; plain: string } {
  const parts = items.map(draggedParts)
  return {
    html: parts.map((part) => part.html ?? '').join(''),
    plain: parts.flatMap((part) => part.plain ?? []).join('\n\n'),
  }
}

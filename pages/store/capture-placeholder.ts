import type { ClipboardListItem } from '../../packages/shared/clip.ts'

export const CAPTURE_GHOST_ID = '__vellumate_capturing__'

/** Whether this is the card that stands on the shelf while a copy is still being read. */
export const isCaptureGhost = (item: ClipboardListItem | null | undefined) =>
  !!item && (item.id === CAPTURE_GHOST_ID || item.metadata.capturePending === true)

export function makeCaptureGhost(now = Date.now()): ClipboardListItem {
  return {
    id: CAPTURE_GHOST_ID,
    type: 'image',
    content: '',
    preview: '',
    title: 'Copying…',
    metadata: { capturePending: true },
    isFavorite: false,
    isPinned: false,
    copyCount: 1,
    sourceApp: null,
    createdAt: now,
    updatedAt: now,
    hash: CAPTURE_GHOST_ID,
    collectionIds: [],
  }
}

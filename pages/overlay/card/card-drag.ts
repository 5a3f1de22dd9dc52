import type { DragEvent } from 'react'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { core } from '../../bridge/vellumate.ts'
import { useAppStore } from '../../store/app-store.ts'
import { isCaptureGhost } from '../../store/capture-placeholder.ts'
import {
  endClipDrag,
  htmlAndPlainForClipDrag,
  idsForClipDrag,
  isFileLike,
  selectionIsFileDrag,
  writeClipDragIds,
} from './clip-drag.ts'
import { showDragChip } from './drag-chip.ts'
import { forgetPointer } from './pointer-away.ts'

/** A drop on this very page may come a moment after the news that the drag is over. */
const DROP_GRACE_MS = 300

export function handleDragEnd() {
  endClipDrag()
  forgetPointer()
}

/** The page is told nothing of a drag that the core has taken over but that it ended. */
function endAfterFileDrag() {
  const over = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  const end = () => {
    clearTimeout(timer)
    over.abort()
    unsubscribe()
    handleDragEnd()
  }
  const unsubscribe = core().clipboard.onDragEnded(() => {
    timer = setTimeout(end, DROP_GRACE_MS)
  })
  // Whatever is dragged next is another drag; a drop is first read by its target.
  window.addEventListener('dragstart', end, { capture: true, signal: over.signal })
  window.addEventListener('drop', end, { signal: over.signal })
}

/** Takes the card's clip, or the selection that it belongs to, out of the shelf: as text, or as real files. */
export function handleDragStart(item: ClipboardListItem, event: DragEvent) {
  if (isCaptureGhost(item)) {
    event.preventDefault()
    return
  }
  const { selectedIds, items } = useAppStore.getState()
  const ids = idsForClipDrag(item.id, selectedIds)
  writeClipDragIds(event.dataTransfer, ids)

  if (isFileLike(item) && (event.altKey || selectionIsFileDrag(ids, items))) {
    event.preventDefault()
    core().clipboard.startDrag(ids)
    endAfterFileDrag()
    return
  }

  const clips = ids.flatMap((id) => items.find((one) => one.id === id) ?? (id === item.id ? item : []))
  const { html, plain } = htmlAndPlainForClipDrag(clips)
  showDragChip(event.dataTransfer, clips)
  // Without any text some systems start no drag.
  event.dataTransfer.setData('text/plain', plain || ' ')
  event.dataTransfer.effectAllowed = 'copy'
  if (html) event.dataTransfer.setData('text/html', html)
}

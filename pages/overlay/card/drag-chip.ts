import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import './drag-chip.css'

const MAX_TEXT = 40

function chipText(clips: readonly ClipboardListItem[]): string {
  const [clip] = clips
  if (!clip || clips.length > 1) return `${clips.length} clips`
  if (clip.metadata.sensitive === true) return 'Sensitive clip'
  const text = (clip.title || clip.preview).trim()
  return text.length > MAX_TEXT ? `${text.slice(0, MAX_TEXT).trimEnd()}…` : text || '1 clip'
}

/**
 * Lets a small label follow the pointer: a whole card would cover the tabs that it can be dropped on. Its corner is
 * under the pointer itself, since some web views take the picture's offset for the place where the drag ended.
 */
export function showDragChip(dataTransfer: DataTransfer, clips: readonly ClipboardListItem[]) {
  const chip = document.createElement('div')
  chip.className = 'drag-chip'
  chip.append(document.createElement('span'))
  chip.firstElementChild!.textContent = chipText(clips)
  document.body.append(chip)
  dataTransfer.setDragImage(chip, 0, 0)
  // The picture is taken once this event is over.
  setTimeout(() => chip.remove())
}

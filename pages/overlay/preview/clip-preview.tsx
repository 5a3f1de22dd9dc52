import { isPlayableVideoClip } from '../../../packages/shared/clip-media.ts'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { useEffect, useId, useRef, useState } from 'react'
import { useAppStore } from '../../store/app-store.ts'
import { selectedIdOf } from '../../store/selection.ts'
import { IconButton } from '../../ui/button.tsx'
import { classNames } from '../../ui/class-names.ts'
import { CloseIcon, LockIcon } from '../../ui/icons.tsx'
import { keepFocusInside } from '../../ui/layers.ts'
import { cardFacts } from '../card/card-facts.ts'
import { ClipBoundary } from '../card/clip-boundary.tsx'
import { completeClips } from '../card/whole-clips.ts'
import { useFullImage } from './preview-media.ts'
import { TextPreview } from './text-preview.tsx'
import { VideoPreview } from './video-preview.tsx'
import './clip-preview.css'

/** The arrow keys come by clips that nobody asked to see. */
const HiddenPreview = ({ id }: { id: string }) => (
  <p id={id} className="preview-hidden">
    <LockIcon size={15} />
    Sensitive clips have no preview
  </p>
)

/** Fetches the rest of a clip that came without its content; true once it is there or cannot be had. */
function useWholeClip({ id, type, content }: ClipboardListItem): boolean {
  const [askedFor, setAskedFor] = useState<string | null>(null)
  const isWhole = type === 'image' || content !== ''
  useEffect(() => {
    if (!isWhole) void completeClips([id]).then(() => setAskedFor(id))
  }, [id, isWhole])
  return isWhole || askedFor === id
}

/**
 * The preview has the focus while it is open, and Tab stays in it; the shelf's keys go on choosing clips behind it. A
 * screen reader reads the clip when the focus comes, which therefore waits for the whole text.
 */
function usePanelFocus(clipId: string, isWhole: boolean) {
  const panel = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (panel.current) keepFocusInside(panel.current, event)
    }
    const before = document.activeElement
    window.addEventListener('keydown', onKeyDown, true)
    return () => {
      window.removeEventListener('keydown', onKeyDown, true)
      // A card that is selected takes the focus by itself.
      if (before instanceof HTMLInputElement) before.focus({ preventScroll: true })
    }
  }, [])
  useEffect(() => {
    if (isWhole) panel.current?.focus({ preventScroll: true })
  }, [clipId, isWhole])
  return panel
}

function Preview({ item, onClose }: { item: ClipboardListItem; onClose: () => void }) {
  const isSecret = item.metadata.sensitive === true
  const fullImage = useFullImage(item)
  const image = !isSecret && item.type === 'image' && (fullImage || cardFacts(item).picture)
  const view = isSecret ? 'nothing' : image ? 'image' : isPlayableVideoClip(item) ? 'video' : 'text'
  const panel = usePanelFocus(item.id, useWholeClip(item))
  const [openedWith] = useState(item.id)
  const contentId = useId()

  return (
    // Escape and Space close it, as the shelf's own keys.
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions
    <div className="preview-backdrop" onClick={(event) => event.target === event.currentTarget && onClose()}>
      {/* A new element for each clip: screen readers say nothing of one that already had the focus. */}
      <div
        key={item.id}
        ref={panel}
        role="dialog"
        aria-modal="true"
        aria-label="Preview"
        aria-describedby={contentId}
        tabIndex={-1}
        className={classNames('preview', `preview-of-${view}`, item.id === openedWith && 'preview-opening')}
      >
        <ClipBoundary>
          {isSecret ? (
            <HiddenPreview id={contentId} />
          ) : image ? (
            <img id={contentId} src={image} alt={item.title} draggable={false} />
          ) : view === 'video' ? (
            <VideoPreview id={contentId} item={item} />
          ) : (
            <TextPreview id={contentId} item={item} />
          )}
        </ClipBoundary>
        <IconButton icon={CloseIcon} label="Close preview" size="sm" className="preview-close" onClick={onClose} />
      </div>
    </div>
  )
}

/** The selected clip, larger than its card, while the store's `previewOpen` holds. */
export function ClipPreviewModal() {
  const isOpen = useAppStore((state) => state.previewOpen)
  const selectedId = useAppStore(selectedIdOf)
  const item = useAppStore((state) => state.items.find(({ id }) => id === selectedId))
  const setPreviewOpen = useAppStore((state) => state.setPreviewOpen)
  if (!isOpen || !item) return null
  return <Preview item={item} onClose={() => setPreviewOpen(false)} />
}

import { isPlayableVideoClip, isVideoFileClip } from '../../../packages/shared/clip-media.ts'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { useEffect, useRef } from 'react'
import { useAppStore } from '../../store/app-store.ts'
import { IconButton } from '../../ui/button.tsx'
import { CloseIcon, LockIcon } from '../../ui/icons.tsx'
import { keepFocusInside } from '../../ui/layers.ts'
import { cardFacts } from '../card/card-facts.ts'
import { ClipBoundary } from '../card/clip-boundary.tsx'
import { useFullImage } from './preview-media.ts'
import { TextPreview } from './text-preview.tsx'
import { VideoPreview } from './video-preview.tsx'
import './clip-preview.css'

/** The arrow keys come by clips that nobody asked to see. */
const HiddenPreview = () => (
  <p className="preview-hidden">
    <LockIcon size={15} />
    Sensitive clips have no preview
  </p>
)

/** The preview has the focus while it is open, and Tab stays in it; the shelf's keys go on choosing clips behind it. */
function usePanelFocus(clipId: string) {
  const panel = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const element = panel.current
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key === 'Tab' && element) keepFocusInside(element, event)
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
    const text = panel.current?.querySelector<HTMLElement>('.preview-text')
    ;(text ?? panel.current)?.focus({ preventScroll: true })
  }, [clipId])
  return panel
}

function Preview({ item, onClose }: { item: ClipboardListItem; onClose: () => void }) {
  const isSecret = item.metadata.sensitive === true
  const fullImage = useFullImage(item)
  const image = !isSecret && item.type === 'image' && (fullImage || cardFacts(item).picture)
  const view = isSecret
    ? 'nothing'
    : image
      ? 'image'
      : isPlayableVideoClip(item) || isVideoFileClip(item)
        ? 'video'
        : 'text'
  const panel = usePanelFocus(item.id)

  return (
    // Escape and Space close it, as the shelf's own keys.
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions
    <div className="preview-backdrop" onClick={(event) => event.target === event.currentTarget && onClose()}>
      <div
        ref={panel}
        role="dialog"
        aria-modal="true"
        aria-label="Preview"
        tabIndex={-1}
        className={`preview preview-of-${view}`}
      >
        <ClipBoundary>
          {isSecret ? (
            <HiddenPreview />
          ) : image ? (
            <img src={image} alt={item.title} draggable={false} />
          ) : view === 'video' ? (
            <VideoPreview item={item} />
          ) : (
            <TextPreview item={item} />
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
  const item = useAppStore((state) => state.items.find((one) => one.id === state.selectedId))
  const setPreviewOpen = useAppStore((state) => state.setPreviewOpen)
  if (!isOpen || !item) return null
  return <Preview item={item} onClose={() => setPreviewOpen(false)} />
}

import { memo, useMemo, useRef, type FocusEvent, type MouseEvent } from 'react'
import { CARD_SIZES, type CardSize } from '../../../packages/shared/app-constants.ts'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { useAppStore } from '../../store/app-store.ts'
import type { SelectFlags } from '../../store/selection.ts'
import { useFileProgressStore } from '../../store/progress-stores.ts'
import { classNames } from '../../ui/class-names.ts'
import { CheckIcon, CopyIcon, LockIcon } from '../../ui/icons.tsx'
import { hasClosedLayer } from '../../ui/layers.ts'
import { showSelected } from '../clips/shelf-strip.ts'
import { useArrivalShimmer } from './arrival.ts'
import { openAddress } from './card-actions.ts'
import { CardBody } from './card-body.tsx'
import { handleDragEnd, handleDragStart } from './card-drag.ts'
import { cardElementId, useFocusWhenSelected } from './card-focus.ts'
import { cardFacts, clipTypeLabel, isPicturePending } from './card-facts.ts'
import { CardHeader, OnClipboardStrip } from './card-header.tsx'
import { hiddenClip, hiddenFacts } from './hidden-clip.ts'
import { previewLines } from './card-layout.ts'
import { CardMeta, cardMetaOf, metaHasPlace } from './card-meta.tsx'
import { ClipBoundary } from './clip-boundary.tsx'
import { fileTransferView } from './file-transfer.ts'
import { useHoverReveal } from './secret-reveal.ts'
import { cancelCopy, copySoon } from './waiting-copy.ts'
import { completeClips } from './whole-clips.ts'
import { isCaptureGhost } from '../../store/capture-placeholder.ts'
import './clip-card.css'

interface ClipboardCardProps {
  item: ClipboardListItem
  cardSize: CardSize
  isSelected: boolean
  isMultiSelected: boolean
  isOnClipboard: boolean
  isDuplicate: boolean
  /** 1 to 10 for a clip that a quick-paste shortcut pastes. */
  quickPasteSlot?: number
  copyOnClick: boolean
  pasteOnClick: boolean
  /** The second visual style. */
  v2: boolean
  onSelect: (id: string, flags: SelectFlags) => void
  onCopy: (id: string) => void
  onPaste: (id: string) => void
  onContextMenu: (id: string, event: MouseEvent) => void
}

/** The clip that a double click began on: a copy moves it to the top, and its neighbour is under the second press. */
let pressedId: string | null = null

/** Whether the last press on a card was meant for the menu that it closed. */
let isForMenu = false

function pointerHandlers(props: ClipboardCardProps) {
  const { item, isSelected, copyOnClick, pasteOnClick, onSelect, onCopy, onPaste } = props
  return {
    onMouseDown({ nativeEvent }: MouseEvent) {
      isForMenu = hasClosedLayer(nativeEvent)
      void completeClips([item.id])
    },
    onClick(event: MouseEvent) {
      if (event.detail > 1 || isForMenu) return
      cancelCopy()
      pressedId = item.id
      const flags = { multi: event.ctrlKey || event.metaKey, range: event.shiftKey }
      onSelect(item.id, flags)
      if (flags.multi || flags.range || isCaptureGhost(item)) return
      if (pasteOnClick) onPaste(item.id)
      else if (copyOnClick) copySoon(() => onCopy(item.id))
    },
    onDoubleClick() {
      cancelCopy()
      // Where a click pastes, the first of the two has done it.
      if (!pasteOnClick) onPaste(pressedId ?? item.id)
    },
    onFocus(event: FocusEvent) {
      const byTab = event.currentTarget === event.target && event.target.matches(':focus-visible')
      // Enter pastes what is selected: the card that Tab reached, unless several are.
      if (!byTab || isSelected || useAppStore.getState().selectedIds.size > 0) return
      onSelect(item.id, { multi: false, range: false })
      showSelected()
    },
  }
}

/** What a screen reader says of a clip. */
export function cardName(item: ClipboardListItem, isMarked = false, isOnClipboard = false): string {
  // Never the secret itself, though the card may show it: whoever is in the room would hear it.
  const said = item.metadata.sensitive === true ? 'sensitive' : item.title || item.preview.slice(0, 80)
  return [
    isMarked && 'selected',
    clipTypeLabel(item),
    said,
    item.sourceApp && `from ${item.sourceApp}`,
    item.isPinned && 'pinned',
    item.isFavorite && 'favorite',
    isOnClipboard && 'on the clipboard',
  ]
    .filter(Boolean)
    .join(', ')
}

/** One clip on the shelf. One that cannot be drawn leaves a card by which it can be picked and deleted. */
export const ClipboardCard = memo(function ClipboardCard(props: ClipboardCardProps) {
  return (
    <ClipBoundary instead={<PlainCard {...props} />}>
      <DrawnCard {...props} />
    </ClipBoundary>
  )
})

const PlainCard = (props: ClipboardCardProps) => (
  // oxlint-disable-next-line jsx-a11y/click-events-have-key-events
  <div
    role="menuitem"
    tabIndex={0}
    data-clip-card=""
    aria-label="This clip cannot be shown"
    aria-current={props.isSelected || undefined}
    className={classNames('clip-card', props.isSelected && 'clip-card-selected')}
    style={CARD_SIZES[props.cardSize]}
    onContextMenu={(event) => props.onContextMenu(props.item.id, event)}
    {...pointerHandlers(props)}
  >
    <div className="card-well">
      <p className="card-text">This clip cannot be shown.</p>
    </div>
  </div>
)

function DrawnCard(props: ClipboardCardProps) {
  const { item, cardSize, isSelected, isMultiSelected, isOnClipboard, isDuplicate, v2 } = props
  const card = useRef<HTMLDivElement>(null)
  const { metadata, type } = item
  const isGhost = isCaptureGhost(item)
  const isSecret = metadata.sensitive === true
  const isRevealed = useAppStore(
    (state) => isSecret && state.chosenId === item.id && state.revealSensitive && !state.previewOpen,
  )
  const fileProgress = useFileProgressStore((state) => (type === 'file' ? state.byId[item.id] : undefined))
  const isPointedAt = useHoverReveal(card, item.id, isSecret)
  const shimmers = useArrivalShimmer(item, isPicturePending(item))

  const isHidden = isSecret && !isRevealed && !isPointedAt
  const drawn = useMemo(() => (isHidden ? hiddenClip(item) : item), [item, isHidden])
  const facts = useMemo(() => (isHidden ? hiddenFacts(cardFacts(item)) : cardFacts(item)), [item, isHidden])
  useFocusWhenSelected(card, isSelected)
  const meta = useMemo(() => cardMetaOf(item), [item])
  const transfer = useMemo(
    () => (type === 'file' ? fileTransferView(metadata, fileProgress) : null),
    [type, metadata, fileProgress],
  )
  const lines = previewLines(cardSize, {
    picture: facts.body !== 'text',
    title: facts.title !== null,
    actions: type === 'url' || facts.address !== null,
    metaLines: metaHasPlace(meta) ? 2 : 1,
    strip: isOnClipboard,
  })

  return (
    // The shelf's own keys work the card.
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events
    <div
      ref={card}
      role="menuitem"
      tabIndex={0}
      id={cardElementId(item.id)}
      data-clip-card=""
      aria-current={isSelected || undefined}
      aria-label={cardName(item, isMultiSelected, isOnClipboard)}
      className={classNames(
        'clip-card',
        `clip-card-${cardSize}`,
        isSelected && 'clip-card-selected',
        isMultiSelected && 'clip-card-marked',
        isOnClipboard && v2 && 'clip-card-next',
        isDuplicate && 'clip-card-duplicate',
        isGhost && 'clip-card-ghost',
        isHidden && 'clip-card-secret',
      )}
      style={CARD_SIZES[cardSize]}
      draggable={!isGhost}
      onDragStart={(event) => handleDragStart(item, event)}
      onDragEnd={handleDragEnd}
      onContextMenu={(event) => props.onContextMenu(item.id, event)}
      {...pointerHandlers(props)}
    >
      {isOnClipboard && <OnClipboardStrip formats={metadata.clipboardFormats} v2={v2} />}
      <CardHeader
        item={item}
        cardSize={cardSize}
        quickPasteSlot={props.quickPasteSlot}
        code={facts.isCode ? (facts.text ?? '') : ''}
      />
      <div className="card-well" aria-hidden={isSecret || undefined}>
        {isDuplicate && (
          <span className="card-badge">
            <CopyIcon size={10} strokeWidth={2.2} />
            Duplicate
          </span>
        )}
        {isSecret && (
          <span className="card-badge card-badge-secret">
            <LockIcon size={10} strokeWidth={2.2} />
            Sensitive
          </span>
        )}
        <CardBody item={drawn} cardSize={cardSize} facts={facts} lines={lines} transfer={transfer} />
        <CardMeta {...meta} compact={type === 'file'} onUrlClick={() => openAddress(meta.url ?? '')} />
      </div>
      {isMultiSelected && (
        <span className="card-check">
          <CheckIcon size={14} strokeWidth={2.6} />
        </span>
      )}
      {shimmers && <span className="card-shimmer" />}
    </div>
  )
}

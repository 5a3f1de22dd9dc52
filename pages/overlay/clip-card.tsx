import { memo, type MouseEvent } from 'react'
import { CARD_SIZES, type CardSize } from '../../packages/shared/app-constants.ts'
import type { ClipboardListItem, ClipType } from '../../packages/shared/clip.ts'
import { clipShelfRecency } from '../../packages/shared/shelf-rules.ts'
import { Chip } from '../ui/chip.tsx'
import { classNames } from '../ui/class-names.ts'
import { getDeviceBadgeClass, shortDeviceName } from '../ui/device-labels.ts'
import { formatRelativeTime } from '../ui/formats.ts'
import {
  BracesIcon,
  CheckIcon,
  ClipboardCheckIcon,
  FileIcon,
  ImageIcon,
  LinkIcon,
  LockIcon,
  PaletteIcon,
  PinIcon,
  StarIcon,
  TextIcon,
  type Icon,
} from '../ui/icons.tsx'
import { quickPasteSlotShortcutLabel } from '../ui/shortcut-labels.ts'
import { getSourceAppGradientClass, LIGHT_GRADIENT_RE, TYPE_GRADIENTS_CLASS } from '../ui/source-colors.ts'
import { useAppStore } from '../store/app-store.ts'
import { isCaptureGhost } from './capture-placeholder.ts'
import { isPreviewDuplicateOfTitle } from './card-texts.ts'
import './clip-card.css'

/** The keys held with a click. */
export interface SelectFlags {
  /** Ctrl or Cmd. */
  multi: boolean
  /** Shift. */
  range: boolean
}

export interface ClipboardCardProps {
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

const TYPE_GLYPHS: Record<ClipType, Icon> = {
  text: TextIcon,
  richtext: TextIcon,
  html: BracesIcon,
  code: BracesIcon,
  url: LinkIcon,
  image: ImageIcon,
  file: FileIcon,
}

function CardHeader({ item, quickPasteSlot }: Pick<ClipboardCardProps, 'item' | 'quickPasteSlot'>) {
  const prefix = useAppStore((state) => state.settings?.quickPasteAcceleratorPrefix)
  const { metadata, type } = item
  const band = getSourceAppGradientClass(item.sourceApp) ?? TYPE_GRADIENTS_CLASS[type]
  const Glyph = metadata.color ? PaletteIcon : TYPE_GLYPHS[type]
  return (
    <div className={classNames('card-header', band, LIGHT_GRADIENT_RE.test(band) && 'card-header-light')}>
      {quickPasteSlot && prefix && <kbd>{quickPasteSlotShortcutLabel(prefix, quickPasteSlot)}</kbd>}
      <span className="card-type">{metadata.color ? 'color' : type}</span>
      {item.isPinned && <PinIcon size={13} filled />}
      {item.isFavorite && <StarIcon size={13} filled />}
      {item.copyCount > 1 && <span className="card-count">×{item.copyCount}</span>}
      <span className="card-glyph">
        <Glyph size={16} />
      </span>
    </div>
  )
}

function CardBody({ item }: { item: ClipboardListItem }) {
  const { metadata, title, preview } = item
  if (metadata.color) return <div className="card-color" style={{ background: metadata.color.hex }} />
  if (item.type === 'image' && metadata.thumbnail) {
    return <img className="card-picture" src={metadata.thumbnail} alt={title} draggable={false} />
  }
  return (
    <div className={classNames('card-text', item.type === 'code' && 'card-code')}>
      {title && !isPreviewDuplicateOfTitle(title, preview) && <strong>{title}</strong>}
      <span>{preview}</span>
    </div>
  )
}

/** One clip on the shelf. */
export const ClipboardCard = memo(function ClipboardCard(props: ClipboardCardProps) {
  const { item, cardSize, isSelected, isMultiSelected, isOnClipboard, isDuplicate, onSelect } = props
  const reveal = useAppStore((state) => isSelected && state.revealSensitive)
  const { metadata } = item
  const device = metadata.deviceName ?? metadata.syncedFrom ?? 'This device'

  function onClick(event: MouseEvent) {
    const flags = { multi: event.ctrlKey || event.metaKey, range: event.shiftKey }
    onSelect(item.id, flags)
    if (flags.multi || flags.range || isCaptureGhost(item)) return
    if (props.pasteOnClick) props.onPaste(item.id)
    else if (props.copyOnClick) props.onCopy(item.id)
  }

  return (
    // The shelf's own keys work the card.
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events
    <div
      role="button"
      tabIndex={0}
      data-clip-card=""
      aria-pressed={isMultiSelected}
      aria-current={isSelected || undefined}
      aria-label={item.title || item.preview.slice(0, 80) || item.type}
      className={classNames(
        'clip-card',
        isSelected && 'clip-card-selected',
        isMultiSelected && 'clip-card-marked',
        isDuplicate && 'clip-card-duplicate',
        isCaptureGhost(item) && 'clip-card-ghost',
        metadata.sensitive === true && !reveal && 'clip-card-secret',
      )}
      style={CARD_SIZES[cardSize]}
      onClick={onClick}
      onDoubleClick={() => props.onPaste(item.id)}
      onContextMenu={(event) => props.onContextMenu(item.id, event)}
      onFocus={(event) => {
        if (event.currentTarget === event.target && !isSelected && event.target.matches(':focus-visible')) {
          onSelect(item.id, { multi: false, range: false })
        }
      }}
    >
      {isOnClipboard && (
        <div className="card-strip">
          <ClipboardCheckIcon size={12} />
          On clipboard
        </div>
      )}
      <CardHeader item={item} quickPasteSlot={props.quickPasteSlot} />
      <div className="card-well">
        {metadata.sensitive === true && (
          <Chip icon={LockIcon} className="card-badge-end">
            Sensitive
          </Chip>
        )}
        <div className="card-body">
          <CardBody item={item} />
        </div>
        <div className="card-meta">
          <span className={getDeviceBadgeClass(metadata.deviceId ?? device)}>{shortDeviceName(device)}</span>
          <span className="card-source">{item.sourceApp}</span>
          <time dateTime={new Date(clipShelfRecency(item)).toISOString()}>
            {formatRelativeTime(clipShelfRecency(item))}
          </time>
        </div>
      </div>
      {isMultiSelected && (
        <span className="card-check">
          <CheckIcon size={14} strokeWidth={2.6} />
        </span>
      )}
    </div>
  )
})

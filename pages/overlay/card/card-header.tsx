import type { ClipboardListItem, ClipType } from '../../../packages/shared/clip.ts'
import type { CardSize } from '../../../packages/shared/app-constants.ts'
import { clipLinkUrl } from '../../../packages/shared/clip-media.ts'
import { isSharedClipItem } from '../../../packages/shared/cloud-clips.ts'
import { isUnproven } from '../../../packages/shared/unproven-clips.ts'
import { useAppStore } from '../../store/app-store.ts'
import { classNames } from '../../ui/class-names.ts'
import { AppWindowIcon, ClipboardCheckIcon, GlobeIcon, PinIcon, StarIcon } from '../../ui/icons.tsx'
import { quickPasteSlotShortcutLabel } from '../../ui/shortcut-labels.ts'
import { getSourceAppGradientClass, LIGHT_GRADIENT_RE, TYPE_GRADIENTS_CLASS } from '../../ui/source-colors.ts'
import { clipKindLabel, clipTypeLabel } from './card-facts.ts'
import { CARD_LAYOUTS } from './card-layout.ts'
import { useHighlightedCode } from './highlighted-code.ts'
import { SourceIcon, type IconSource } from '../../ui/source-icon.tsx'
import { GlyphChip, TypeChip } from './type-chip.tsx'
import './card-header.css'

/** Says that this clip is what the next paste brings. */
export function OnClipboardStrip({ formats, v2 }: { formats: unknown; v2: boolean }) {
  if (v2) {
    return (
      <div className="card-strip card-strip-v2">
        <i />
        <span>On clipboard · will paste</span>
      </div>
    )
  }
  const several = Array.isArray(formats) && formats.length > 1 ? ` · ${formats.join(' + ')}` : ''
  return (
    <div className="card-strip">
      <ClipboardCheckIcon size={12} />
      <span>On clipboard{several}</span>
    </div>
  )
}

interface CardSourceIconProps extends IconSource {
  iconSize: number
  itemType?: ClipType
}

export function CardSourceIcon({ iconSize, itemType, ...source }: CardSourceIconProps) {
  const fallback = source.url ? (
    <GlyphChip icon={GlobeIcon} size={iconSize} />
  ) : itemType ? (
    <TypeChip type={itemType} iconSize={iconSize} />
  ) : (
    <AppWindowIcon size={iconSize} opacity={0.6} />
  )
  return <SourceIcon {...source} size={iconSize} fallback={fallback} />
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined)

function HeaderIcon({ item, size }: { item: ClipboardListItem; size: number }) {
  const { metadata, type, sourceApp } = item
  if (metadata.color) return <TypeChip type={type} iconSize={size} color />
  if (type === 'image' && !sourceApp) return <TypeChip type="image" iconSize={size} />
  const isOfOthers = isUnproven(item.hash) || isSharedClipItem(item)
  return (
    <CardSourceIcon
      // Asked for its icon, a secret's page would learn where it is used, and that of others who looks at it and when.
      url={metadata.sensitive === true || isOfOthers ? undefined : clipLinkUrl(item)}
      appName={sourceApp}
      bundleId={textOf(metadata.sourceBundleId)}
      appPath={textOf(metadata.sourceAppPath)}
      legacyIcon={metadata.sourceAppIcon}
      iconSize={size}
      itemType={type}
    />
  )
}

interface CardHeaderProps {
  item: ClipboardListItem
  cardSize: CardSize
  quickPasteSlot?: number
  /** The code that the card shows, "" for other clips. */
  code: string
}

/** The band that says what a clip is and where it came from, in the colours of its application. */
export function CardHeader({ item, cardSize, quickPasteSlot, code }: CardHeaderProps) {
  const prefix = useAppStore(
    ({ areKeysLent, settings }) => areKeysLent && settings?.quickPasteEnabled && settings.quickPasteAcceleratorPrefix,
  )
  const language = useHighlightedCode(code)?.label
  const band = getSourceAppGradientClass(item.sourceApp) ?? TYPE_GRADIENTS_CLASS[item.type] ?? TYPE_GRADIENTS_CLASS.text
  const shortcut = quickPasteSlot && prefix && quickPasteSlotShortcutLabel(prefix, quickPasteSlot)
  const kind = clipKindLabel(item)
  return (
    <div className={classNames('card-header', band, LIGHT_GRADIENT_RE.test(band) && 'card-header-light')}>
      {shortcut && <kbd data-tooltip={`Quick paste: ${shortcut}`}>{shortcut}</kbd>}
      <span className="card-type">{clipTypeLabel(item)}</span>
      {/* Where all don't fit, the last ones in the source go first. */}
      <span className="card-marks">
        {item.copyCount > 1 && <span className="card-count">×{item.copyCount}</span>}
        {item.isFavorite && <StarIcon size={13} filled />}
        {item.isPinned && <PinIcon size={13} filled />}
        {kind && <span className="card-chip">{kind}</span>}
        {language && <span className="card-chip">{language}</span>}
      </span>
      <HeaderIcon item={item} size={CARD_LAYOUTS[cardSize].icon} />
    </div>
  )
}

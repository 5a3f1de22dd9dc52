import { memo, useCallback, useEffect, useMemo, useRef, useState, type MouseEvent } from 'react'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { CARD_SIZES } from '../../../packages/shared/app-constants.ts'
import { SHELF_GAP } from '../../../packages/shared/shelf-rules.ts'
import { core } from '../../bridge/vellumate.ts'
import { INITIAL_FIRST_ITEM_INDEX, isSidebar, useAppStore } from '../../store/app-store.ts'
import { afterClick, selectedIdOf, type SelectFlags } from '../../store/selection.ts'
import { classNames } from '../../ui/class-names.ts'
import { useOutlasting } from '../../ui/presence.ts'
import { Spinner } from '../../ui/spinner.tsx'
import { AiResultModal } from '../ai/ai-panel.tsx'
import { ClipboardCard } from '../card/clip-card.tsx'
import { copyClip, pasteClip } from '../clips/clip-commands.ts'
import { isViewShown } from '../clips/shelf-view.ts'
import { shelfStrip, showSelected } from '../clips/shelf-strip.ts'
import { openClipMenu } from './card-menu.ts'
import { runClipMenuAction } from './clip-menu-actions.ts'
import { quickPasteIds } from './quick-paste-order.ts'
import { ShareSheetPanel } from './share-sheet.tsx'
import { EmptyShelf, ShelfError } from './shelf-states.tsx'
import { VirtualStrip } from './virtual-strip.tsx'
import { bindShelfWheelScroll } from '../../ui/wheel-scroll.ts'
import './shelf.css'

const END_INSET = { horizontal: 20, vertical: 6 }
const OVERSCAN = { horizontal: 420, vertical: 560 }
const FOOTER_SIZE = { horizontal: 72, vertical: 40 }

/** The cards of the last view stay this long when the next one's are awaited: an empty shelf in between would flicker. */
const PATIENCE_MS = 200

const store = useAppStore

function selectCard(id: string, flags: SelectFlags) {
  store.setState((state) => ({ ...afterClick(state, id, flags), revealSensitive: true }))
}

function openCardMenu(id: string, event: MouseEvent) {
  event.preventDefault()
  openClipMenu(id)
}

interface ShelfCellProps {
  item: ClipboardListItem
  quickPasteSlot?: number
  isOnClipboard: boolean
  isDuplicate: boolean
}

/** Reads its own part of the selection, so that a new selection redraws two cards and not the shelf. */
const ShelfCell = memo(function ShelfCell({ item, ...marks }: ShelfCellProps) {
  const isSelected = useAppStore((state) => selectedIdOf(state) === item.id)
  const isMultiSelected = useAppStore((state) => state.selectedIds.has(item.id))
  const cardSize = useAppStore((state) => state.settings?.cardSize ?? 'large')
  const copyOnClick = useAppStore((state) => state.settings?.copyOnClick ?? true)
  const pasteOnClick = useAppStore((state) => state.settings?.pasteOnClick ?? false)
  const isNewStyle = useAppStore((state) => state.settings?.v2Ui ?? false)
  return (
    <ClipboardCard
      item={item}
      cardSize={cardSize}
      isSelected={isSelected}
      isMultiSelected={isMultiSelected}
      copyOnClick={copyOnClick}
      pasteOnClick={pasteOnClick}
      v2={isNewStyle}
      onSelect={selectCard}
      onCopy={copyClip}
      onPaste={pasteClip}
      onContextMenu={openCardMenu}
      {...marks}
    />
  )
})

/** Nearly every light page has the same `dupKey`: pictures are the same only if their thumbnails are. */
const looksOf = ({ metadata: { dupKey, thumbnail } }: ClipboardListItem): string | null =>
  typeof dupKey === 'string' && dupKey !== '' ? `${dupKey} ${String(thumbnail)}` : null

/** Pictures that stand on the loaded shelf more than once. */
function findDuplicates(items: readonly ClipboardListItem[]): ReadonlySet<string> {
  const seen = new Set<string>()
  const twice = new Set<string>()
  for (const item of items) {
    const key = looksOf(item)
    if (key === null) continue
    if (seen.has(key)) twice.add(key)
    seen.add(key)
  }
  return twice
}

interface ClipboardShelfProps {
  onLoadMore: () => void
  onLoadNewer: () => void
  /** Virtual index of the first loaded clip. */
  firstItemIndex: number
  hasNewer: boolean
  /** Loads the newest clips afresh. */
  onRefresh: () => void
}

function CardStrip({ onLoadMore, onLoadNewer, firstItemIndex, hasNewer }: ClipboardShelfProps) {
  const items = useAppStore((state) => state.items)
  const currentId = useAppStore((state) => state.currentClipboardId)
  const areSeveralSelected = useAppStore((state) => state.selectedIds.size > 0)
  const hasMore = useAppStore((state) => state.hasMore)
  const loadingMore = useAppStore((state) => state.loadingMore)
  const quickPaste = useAppStore(({ settings }) => settings?.quickPasteEnabled && settings.quickPasteSource)
  const cardSize = useAppStore((state) => state.settings?.cardSize ?? 'large')
  const layout = useAppStore(isSidebar) ? 'vertical' : 'horizontal'
  const horizontal = layout === 'horizontal'
  const { width, height } = CARD_SIZES[cardSize]

  const root = useRef<HTMLDivElement>(null)
  const duplicates = useMemo(() => findDuplicates(items), [items])
  const slots = useMemo(
    () => new Map((quickPaste && !hasNewer ? quickPasteIds(items, quickPaste) : []).map((id, at) => [id, at + 1])),
    [quickPaste, hasNewer, items],
  )

  useEffect(() => (root.current ? bindShelfWheelScroll(root.current, horizontal) : undefined), [horizontal])

  useEffect(showSelected, [])

  const renderCell = useCallback(
    (item: ClipboardListItem) => (
      <ShelfCell
        item={item}
        isOnClipboard={item.id === currentId}
        isDuplicate={duplicates.has(looksOf(item) ?? '')}
        quickPasteSlot={slots.get(item.id)}
      />
    ),
    [currentId, duplicates, slots],
  )

  return (
    <div
      ref={root}
      className={classNames('shelf-strip', `shelf-strip-${cardSize}`, areSeveralSelected && 'shelf-strip-several')}
    >
      <VirtualStrip
        ref={shelfStrip}
        label="Clips"
        items={items}
        keyOf={keyOfClip}
        horizontal={horizontal}
        cellSize={(horizontal ? width : height) + SHELF_GAP}
        inset={END_INSET[layout]}
        overscan={OVERSCAN[layout]}
        cellsBefore={hasNewer ? Math.max(0, firstItemIndex - INITIAL_FIRST_ITEM_INDEX) : 0}
        renderCell={renderCell}
        onStartReached={() => hasNewer && !loadingMore && onLoadNewer()}
        onEndReached={() => hasMore && !loadingMore && onLoadMore()}
        footerSize={FOOTER_SIZE[layout]}
        footer={
          (loadingMore || !hasMore) && (
            <div className="shelf-end">{loadingMore ? <Spinner label="Loading older clips" /> : 'End'}</div>
          )
        }
      />
    </div>
  )
}

const keyOfClip = (item: ClipboardListItem) => item.id

/** The row or column of cards between header and footer, or what stands in its place. */
export const ClipboardShelf = memo(function ClipboardShelf(props: ClipboardShelfProps) {
  const { onRefresh } = props
  // What was seen before stands there while it is asked for again.
  const isLoading = useAppStore((state) => state.isLoading && !isViewShown(state))
  const isWaiting = useOutlasting(isLoading, PATIENCE_MS)
  const shownView = useAppStore((state) => state.shownView)
  const loadError = useAppStore((state) => state.loadError)
  const isEmpty = useAppStore((state) => state.items.length === 0)
  const aiResult = useAppStore((state) => (state.isOverlayVisible ? state.aiResult : null))
  const setAiResult = useAppStore((state) => state.setAiResult)
  const [sharing, setSharing] = useState<ClipboardListItem | null>(null)

  useEffect(
    () => core().clipboard.onMenuAction((pick) => void runClipMenuAction(pick, { setAiResult, setSharing })),
    [setAiResult],
  )

  return (
    <section className="shelf" aria-label="Clips" aria-busy={isLoading}>
      {isWaiting || (isLoading && isEmpty) ? (
        <div className="shelf-wait">{isWaiting && <Spinner size={26} label="Loading clips" />}</div>
      ) : loadError && isEmpty ? (
        <ShelfError message={loadError} onRetry={onRefresh} />
      ) : isEmpty ? (
        <EmptyShelf />
      ) : (
        <CardStrip key={shownView} {...props} />
      )}
      {aiResult && <AiResultModal result={aiResult} onClose={() => setAiResult(null)} />}
      {sharing && <ShareSheetPanel item={sharing} onClose={() => setSharing(null)} />}
    </section>
  )
})

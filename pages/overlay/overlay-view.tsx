import { useEffect, useLayoutEffect, useState, type CSSProperties } from 'react'
import { APP_VERSION } from '../../packages/shared/app-constants.ts'
import { capturePauseLabel, isCapturePaused } from '../../packages/shared/capture-policy.ts'
import { horizontalShelfHeight } from '../../packages/shared/shelf-rules.ts'
import { core } from '../bridge/vellumate.ts'
import { isOnboarding, isSidebar, useAppStore } from '../store/app-store.ts'
import { IconButton } from '../ui/button.tsx'
import { keepProgress } from '../onboarding/kept-progress.ts'
import { Onboarding } from '../onboarding/wizard.tsx'
import { classNames } from '../ui/class-names.ts'
import { CloseIcon, PauseIcon, SettingsIcon, SnippetIcon } from '../ui/icons.tsx'
import { useLingering } from '../ui/presence.ts'
import { shortcutLabel } from '../ui/shortcut-labels.ts'
import { AccountMenu } from './account/account-menu.tsx'
import { AdminPreviewBadge } from './admin/admin-preview-badge.tsx'
import { useClipboardData } from './clips/clipboard-data.ts'
import { ClipPreviewModal } from './preview/clip-preview.tsx'
import { CollectionTabs } from './collections/collection-tabs.tsx'
import { DeviceFilterMenu, KindFilterMenu } from './header/filters.tsx'
import { CaptioningIndicator, FileTransferIndicator, PasteQueueIndicator, UsageStat } from './footer/footer.tsx'
import { FeedbackPill } from './feedback/feedback-pill.tsx'
import { FirstFiveMinutes } from './guide/first-five-minutes.tsx'
import { useKeyboardNavigation } from './shelf/keyboard-navigation.ts'
import { openSettings } from '../ui/open-settings.ts'
import { followQuickPasteOrder } from './shelf/quick-paste-order.ts'
import { SearchBar } from './header/search-bar.tsx'
import { SearchOutcome } from './header/search-outcome.tsx'
import { SelectionBar } from './shelf/selection-bar.tsx'
import { SharedCollectionPeople } from './collections/shared-collection-people.tsx'
import { ClipboardShelf } from './shelf/shelf.tsx'
import { ShortcutLegend } from './header/shortcut-legend.tsx'
import { ProgressiveTip } from './shelf/tips.tsx'
import { MascotLogo, UpdateReadyBadge } from './updates/update-badge.tsx'
import './overlay-view.css'

/** The window takes this long to slide away, and its content has to go along. */
const SLIDE_MS = 380
/** Long enough for a picture of it. */
const REHEARSAL_MS = 300

type Keyboard = ReturnType<typeof useKeyboardNavigation>

const openSnippets = () => openSettings({ item: 'library.snippets' })
const openAllSettings = () => openSettings()

function HeaderButtons() {
  return (
    <>
      <IconButton icon={SnippetIcon} label="Snippets" onClick={openSnippets} />
      <IconButton icon={SettingsIcon} label="Settings" onClick={openAllSettings} />
      <IconButton icon={CloseIcon} label="Close" onClick={() => void core().overlay.hide()} />
    </>
  )
}

function Header({ compact, keyboard }: { compact: boolean; keyboard: Keyboard }) {
  const search = (
    <SearchBar
      value={keyboard.searchQuery}
      onChange={keyboard.setSearchQuery}
      inputRef={keyboard.searchRef}
      compact={compact}
    />
  )
  const filters = (
    <div className="overlay-filters">
      <KindFilterMenu compact={compact} />
      <DeviceFilterMenu compact={compact} />
    </div>
  )
  return (
    <header className="overlay-header" data-window-drag="">
      <div className="overlay-header-row">
        <MascotLogo size={compact ? 22 : 28} />
        <div className="overlay-name">
          {!compact && <strong>Vellumate</strong>}
          <span>v{APP_VERSION}</span>
        </div>
        {!compact && search}
        <div className="overlay-header-buttons">
          <UpdateReadyBadge compact={compact} />
          <AdminPreviewBadge />
          {core().app.hasAccounts && <AccountMenu compact={compact} onOpenSettings={openAllSettings} />}
          <HeaderButtons />
        </div>
      </div>
      {compact && search}
      <div className="overlay-tabs-row">
        <CollectionTabs compact={compact} />
        {!compact && filters}
      </div>
      {compact && <SharedCollectionPeople />}
      {compact && filters}
    </header>
  )
}

/** Says that copies are not kept at the moment, and offers to keep one or to go on. */
function CaptureBanner() {
  const pausedUntil = useAppStore((state) => state.settings?.capturePausedUntil ?? 0)
  const mode = useAppStore((state) => state.settings?.captureMode)
  const setSettings = useAppStore((state) => state.setSettings)
  const setToast = useAppStore((state) => state.setToast)
  const keep = async () => {
    const answer = await core().clipboard.keepCurrent()
    setToast({ message: answer.ok ? 'Kept' : answer.error })
  }
  const paused = isCapturePaused(pausedUntil)
  if (!paused && mode !== 'manual') return null
  return (
    <div className="capture-banner" role="status">
      <PauseIcon size={13} />
      <span>
        {paused
          ? (capturePauseLabel(pausedUntil) ?? 'Capture paused')
          : 'Manual capture — copies are not saved unless you Keep them'}
      </span>
      {paused && (
        <button type="button" onClick={() => void core().settings.update({ capturePausedUntil: 0 }).then(setSettings)}>
          Resume
        </button>
      )}
      <button type="button" onClick={() => void keep()}>
        Keep
      </button>
    </div>
  )
}

function Footer({ compact }: { compact: boolean }) {
  const severalSelected = useAppStore((state) => state.selectedIds.size > 0)
  const accelerator = useAppStore((state) => state.settings?.globalShortcut)
  const areKeysLent = useAppStore((state) => state.areKeysLent)
  if (severalSelected) {
    return (
      <footer className="overlay-footer">
        <SelectionBar />
      </footer>
    )
  }
  return (
    <footer className="overlay-footer">
      <div className="overlay-footer-news">
        <CaptioningIndicator />
        <FileTransferIndicator />
        <PasteQueueIndicator />
        <ProgressiveTip onOpenSettings={openAllSettings} fallback={<UsageStat />} />
      </div>
      <div className="overlay-footer-keys">
        <ShortcutLegend />
        {!compact && <span>{areKeysLent ? `${shortcutLabel(accelerator)} · Esc` : 'Esc'}</span>}
      </div>
    </footer>
  )
}

/** Whether the core shows the window; nothing is drawn until it says so. */
function useOverlayVisibility() {
  const setOverlayVisible = useAppStore((state) => state.setOverlayVisible)
  const setPreviewOpen = useAppStore((state) => state.setPreviewOpen)
  useEffect(() => {
    const { overlay } = core()
    let told = false
    const unsubscribe = overlay.onVisibility((visible) => {
      told = true
      setPreviewOpen(false)
      setOverlayVisible(visible)
    })
    overlay.getVisible().then(
      (visible) => {
        if (!told) setOverlayVisible(visible)
      },
      () => {},
    )
    return unsubscribe
  }, [setOverlayVisible, setPreviewOpen])
}

/** Counts the showings: each begins afresh, also one that comes while the last is still sliding away. */
function useShowings(isVisible: boolean): number {
  const [seen, setSeen] = useState({ isVisible: false, count: 0 })
  if (isVisible !== seen.isVisible) setSeen({ isVisible, count: seen.count + (isVisible ? 1 : 0) })
  return seen.count
}

/**
 * Whether to draw the shelf unseen: once, when there is something to draw, since the first drawing takes the engine twice
 * as long as all later ones. Nothing that the user would have to see, such as a tip, may be in it.
 */
function useRehearsal(): boolean {
  const hasCards = useAppStore((state) => !state.isLoading && state.items.length > 0)
  const isVisible = useAppStore((state) => state.isOverlayVisible)
  const [isOver, setOver] = useState(false)
  if (isVisible && !isOver) setOver(true)
  const isOn = hasCards && !isVisible && !isOver
  useLayoutEffect(() => {
    if (!isOn) return
    // Asked for a size, the engine works out styles and layout also of what nobody sees.
    document.body.getBoundingClientRect()
    const timer = setTimeout(() => setOver(true), REHEARSAL_MS)
    return () => clearTimeout(timer)
  }, [isOn])
  return isOn
}

export function OverlayView() {
  const { refresh, loadMore, loadNewer, firstItemIndex, hasNewer } = useClipboardData()
  const keyboard = useKeyboardNavigation()
  const isVisible = useAppStore((state) => state.isOverlayVisible)
  const isVertical = useAppStore(isSidebar)
  const cardSize = useAppStore((state) => state.settings?.cardSize ?? 'large')
  const isNewStyle = useAppStore((state) => state.settings?.v2Ui ?? false)
  useOverlayVisibility()
  useEffect(followQuickPasteOrder, [])
  useEffect(keepProgress, [])
  const showing = useShowings(isVisible)

  const isOnboardingPending = useAppStore(isOnboarding)

  const { shown, leaving } = useLingering(isVisible || null, SLIDE_MS)
  const isRehearsal = useRehearsal()
  if (!shown && !isRehearsal) return null
  if (isOnboardingPending) return shown && <Onboarding key={showing} />
  const style: CSSProperties = isVertical ? {} : { height: horizontalShelfHeight(cardSize) }
  return (
    <main
      key={showing}
      className={classNames('overlay', isVertical && 'overlay-vertical', isNewStyle && 'overlay-new-style')}
      style={style}
      inert={leaving || !shown}
      aria-label="Clipboard shelf"
    >
      <Header compact={isVertical} keyboard={keyboard} />
      <div className="overlay-notices">
        {!isVertical && <SharedCollectionPeople />}
        <CaptureBanner />
      </div>
      <ClipboardShelf
        onLoadMore={loadMore}
        onLoadNewer={loadNewer}
        firstItemIndex={firstItemIndex}
        hasNewer={hasNewer}
        onRefresh={refresh}
      />
      {shown && (
        <>
          <ClipPreviewModal />
          <Footer compact={isVertical} />
          <SearchOutcome />
          <FeedbackPill />
          <FirstFiveMinutes />
        </>
      )}
    </main>
  )
}

import { type AppSettings, DEFAULT_SETTINGS } from '../../../packages/shared/app-settings.ts'
import type { Desktop } from '../../../platform/desktop.ts'
import { activeDisplay, type Bounds, type Display, nearestDisplay, type ScreenLook } from '../../../platform/screen.ts'
import type { DesktopWindow } from '../../../platform/windows.ts'
import type { PageEvents } from '../../services/page-events.ts'
import { track } from '../../core/analytics.ts'
import { getSettings } from '../../core/settings-store.ts'
import { offScreen, panelBounds, type PanelKind, shelfBounds } from './overlay-geometry.ts'
import { overlayLog } from '../../core/overlay-log.ts'
import { conceal, reveal, summonOnMac } from './overlay-mac.ts'
import { lockBounds, OverlayMotion } from './overlay-motion.ts'
import { askWhetherPainted, waitUntilDrawn } from './overlay-paint-check.ts'
import { OverlayWindow } from './overlay-window.ts'
import type { PasteTurns } from '../paste/paste-turns.ts'
import type { UpdateChecker } from '../update-checker.ts'

/** A second press this soon after a summon comes from impatience, not from the wish to close. */
const SUMMON_GUARD_MS = 500
const PAINT_REBUILD_SPACING_MS = 30_000
/** Desktops move their panels only after the displays have changed. */
const DISPLAYS_SETTLE_MS = 1000

interface OverlayDeps {
  desktop: Pick<Desktop, 'app' | 'keyboard' | 'screen' | 'windows'>
  events: Pick<PageEvents, 'toOverlay'>
  updates: Pick<UpdateChecker, 'requestBackgroundUpdateCheck'>
  pasteTurns: Pick<PasteTurns, 'handOver'>
}

export type Overlay = ReturnType<typeof createOverlay>

/** The shelf's window. What it is doing is known at once; where it stands follows as soon as the screen was asked. */
export function createOverlay({ desktop, events, updates, pasteTurns }: OverlayDeps) {
  const { app, screen } = desktop
  const { platform } = app.info
  const isMac = platform === 'darwin'
  const motion = new OverlayMotion(() => screen.lastLook.reducesMotion === true)
  let isVisible = false
  /** What the window has the shape of. A panel stays until its page leaves it, also while the overlay is hidden. */
  let shape: 'shelf' | PanelKind = 'shelf'
  /** Sliding out, or about to. */
  let isLeaving = false
  let lastSummonAt = -Infinity
  let lastPaintRebuildAt = -Infinity
  /** Counts shows, hides and panels: one that was overtaken while it asked for the screen ends there. */
  let turn = 0

  /** Where the window belongs, also while it slides. */
  let home: Bounds = screen.lastLook.primary.bounds

  const overlayWindow = new OverlayWindow(desktop, () => {
    takeTurn()
    isVisible = false
    shape = 'shelf'
  })

  function takeTurn(): number {
    motion.cancel()
    isLeaving = false
    return ++turn
  }

  const completed = (settings: Partial<AppSettings>): AppSettings => ({ ...DEFAULT_SETTINGS, ...settings })
  const look = (): Promise<ScreenLook> => screen.look().catch(() => screen.lastLook)
  /** The display that the window stands on, or the nearest one when that is gone. */
  const ownDisplay = (seen: ScreenLook): Display =>
    nearestDisplay(seen, { x: home.x + home.width / 2, y: home.y + home.height / 2 })

  async function summon(window: DesktopWindow, settings: AppSettings): Promise<void> {
    const wasLeaving = isLeaving
    const mine = takeTurn()
    shape = 'shelf'
    const seen = await look()
    if (turn !== mine) return
    const active = activeDisplay(seen)
    const target = shelfBounds(settings, active.workArea)
    const start = { ...offScreen(target, settings, active, seen.displays) }
    home = target
    if (isMac) {
      await summonOnMac(window, start, target, seen)
      if (turn !== mine) return
    } else {
      // The shelf may follow a panel that was hidden a moment ago.
      void window.setAlwaysOnTop(true, 'pop-up-menu')
      const { width, height } = window.bounds
      // On its way out it turns back where it is, instead of blinking.
      if (wasLeaving && width === start.width && height === start.height) Object.assign(start, window.bounds)
      lockBounds(window, start)
      const shown = window.show()
      void window.focus()
      // A window that was lost meanwhile has ended this turn.
      await shown.catch(() => {})
      if (turn !== mine) return
    }
    motion.slideIn(window, start, target)
  }

  async function applyShelfBounds(settings: Partial<AppSettings>): Promise<void> {
    const window = overlayWindow.current
    if (!window) return
    shape = 'shelf'
    // Touched on its way out it would flash up once more and take the focus back. The next show places it anyway.
    if (isLeaving) return
    void window.setAlwaysOnTop(true, 'pop-up-menu')
    const mine = turn
    const seen = await look()
    if (turn === mine) moveShelf(window, settings, activeDisplay(seen), seen)
  }

  function moveShelf(window: DesktopWindow, settings: Partial<AppSettings>, display: Display, seen: ScreenLook): void {
    home = shelfBounds(settings, display.workArea)
    if (!motion.redirect(offScreen(home, settings, display, seen.displays), home)) lockBounds(window, home)
  }

  /** Moves the window when its display was removed or changed. */
  async function followDisplays(): Promise<void> {
    const window = overlayWindow.current
    if (!window || !isVisible) return
    const mine = turn
    const seen = await look()
    if (turn !== mine) return
    const settings = completed(getSettings())
    const display = ownDisplay(seen)
    if (shape === 'shelf') return moveShelf(window, settings, display, seen)
    home = panelBounds(shape, settings, display.workArea)
    lockBounds(window, home)
  }

  screen.on('displays-changed', () => {
    void followDisplays()
    setTimeout(() => void followDisplays(), DISPLAYS_SETTLE_MS).unref()
  })

  // Enter behind a password must paste nothing, and Plasma gives what was open then no keyboard any more.
  screen.on('lock', () => shape === 'shelf' && hideOverlay())

  async function placePanel(window: DesktopWindow, kind: PanelKind, settings: AppSettings): Promise<void> {
    const mine = takeTurn()
    const { workArea } = activeDisplay(await look())
    if (turn !== mine) return
    const bounds = panelBounds(kind, settings, workArea)
    home = bounds
    const isForeground = isMac && kind !== 'settings'
    void window.setAlwaysOnTop(kind === 'ai', 'pop-up-menu')
    if (isForeground) void window.setOnAllWorkspaces(true)
    if (isMac) conceal(window)
    lockBounds(window, bounds)
    void window.setClickThrough(false)
    void window.show()
    void window.focus()
    if (isForeground) void window.moveToFront()
    if (isMac) reveal(window, bounds, () => turn === mine)
  }

  async function showPanel(kind: PanelKind, settings: Partial<AppSettings>): Promise<void> {
    const window = overlayWindow.ensure()
    if (!window) return
    // A window cannot change its layer in view: it would be seen at its old place once more.
    if (!isMac && kind !== 'ai' && (shape === 'shelf' || shape === 'ai')) window.hide().catch(() => {})
    shape = kind
    isVisible = true
    if (kind === 'onboarding') events.toOverlay('app:navigate', '/')
    events.toOverlay('overlay:visibility', true)
    await placePanel(window, kind, completed(settings))
  }

  async function showOverlay(given: Partial<AppSettings> = getSettings()): Promise<void> {
    const window = overlayWindow.ensure()
    if (!window) return
    const settings = completed(given)
    const wasVisible = isVisible
    isVisible = true
    lastSummonAt = performance.now()
    events.toOverlay('app:navigate', '/')
    events.toOverlay('overlay:visibility', true)
    updates.requestBackgroundUpdateCheck()
    void verifyOverlayPainted(window, settings)
    void track({ type: 'overlay_open' })

    // The page draws the first steps then, which do not fit into the shelf's strip.
    if (!settings.hasOnboarded && shape !== 'onboarding') return showPanel('onboarding', settings)
    if (shape === 'onboarding' || shape === 'settings') return placePanel(window, 'onboarding', settings)
    if (!wasVisible || isMac) return summon(window, settings)
    // It is there already: sliding in once more would only make it flicker.
    void window.show()
    void window.focus()
    return applyShelfBounds(settings)
  }

  function hideOverlay(): void {
    const window = overlayWindow.current
    if (!window || !isVisible) return
    isVisible = false
    events.toOverlay('overlay:visibility', false)
    // The paste keystroke comes before the slide has ended.
    void window.yieldFocus()
    if (isMac) void window.setClickThrough(true, true)
    void leave(window)
  }

  async function leave(window: DesktopWindow): Promise<void> {
    const mine = takeTurn()
    isLeaving = true
    const settings = completed(getSettings())
    const panel = shape === 'shelf' ? null : window.bounds
    const seen = await look()
    if (turn !== mine) return
    const display = ownDisplay(seen)
    const shelf = shelfBounds(settings, display.workArea)
    motion.slideOut(window, offScreen(panel ?? shelf, settings, display, seen.displays), () => {
      isLeaving = false
      if (isMac) conceal(window, shelf)
      else window.hide().catch(() => {})
    })
  }

  /** Returns whether the overlay is there afterwards. What others cover is not there for the user: it comes forward. */
  const toggleOverlay = (settings: AppSettings) => pasteTurns.handOver(() => toggle(settings), keyboardArrives)

  /** Where keys go now: into the search, or back to the program in front. */
  async function keyboardArrives(): Promise<void> {
    if (!isVisible) return void (await desktop.keyboard.hasReturned())
    const window = overlayWindow.current
    if (!(await window?.hasKeyboard())) return
    await waitUntilDrawn(window!)
    // Who pressed twice while that took its time did not wish to close it.
    lastSummonAt = performance.now()
  }

  async function toggle(settings: AppSettings): Promise<boolean> {
    overlayLog('toggleOverlay fired')
    if (!overlayWindow.isUsable) {
      overlayLog('recreating window (lost/crashed)')
      if (!overlayWindow.ensure()) return false
    }
    if (!isVisible) {
      await showOverlay(settings)
      return true
    }
    const window = overlayWindow.current!
    const isRecent = performance.now() - lastSummonAt < SUMMON_GUARD_MS
    if (isRecent) overlayLog('toggle ignored — within summon debounce window')
    else {
      const mine = turn
      const isCovered = await window.isCovered().catch(() => false)
      if (turn !== mine) return isVisible
      if (!isCovered) {
        hideOverlay()
        return false
      }
      overlayLog('covered: brought forward')
      lastSummonAt = performance.now()
    }
    void window.focus()
    return true
  }

  /** A window whose page has stopped drawing is replaced. */
  async function verifyOverlayPainted(window: DesktopWindow, settings: AppSettings): Promise<void> {
    const answer = await askWhetherPainted(window)
    if (answer === 'true' || window !== overlayWindow.current || !isVisible) return
    const now = performance.now()
    if (now - lastPaintRebuildAt < PAINT_REBUILD_SPACING_MS) {
      overlayLog(`paint check failed (${answer}) but rebuild rate-limited`)
      return
    }
    lastPaintRebuildAt = now
    overlayLog(`paint check failed (${answer}); rebuilding overlay window`)
    overlayWindow.discard()
    const rebuilt = overlayWindow.ensure()
    if (!rebuilt) return overlayLog('paint-rebuild: window recreation failed')
    rebuilt.once('page-loaded', () => {
      overlayLog('paint-rebuild: renderer reloaded, re-summoning')
      void showOverlay(settings)
    })
  }

  return {
    setOverlayWindowProvider: (provider: () => DesktopWindow) => overlayWindow.setProvider(provider),
    createOverlayWindow: (settings: AppSettings) =>
      overlayWindow.create(shelfBounds(settings, screen.lastLook.primary.workArea)),
    ensureOverlayWindow: () => overlayWindow.ensure(),
    getOverlayWindow: (): DesktopWindow | null => overlayWindow.current,
    isOverlayVisible: () => isVisible,
    shelfDimensions: (settings: Partial<AppSettings>, display = screen.lastLook.primary): Bounds =>
      shelfBounds(settings, display.workArea),
    onboardingPanelDimensions: (settings: Partial<AppSettings>, display = screen.lastLook.primary): Bounds =>
      panelBounds('onboarding', settings, display.workArea),
    applyShelfBounds,
    restoreShelfBounds: (settings: Partial<AppSettings>) => applyShelfBounds(completed(settings)),
    async repositionShelf(settings: AppSettings) {
      if (shape === 'shelf') await applyShelfBounds(completed(settings))
      else if (isVisible) await showPanel(shape, settings)
    },
    showSettingsPanel: (settings: AppSettings) => showPanel('settings', settings),
    showOnboardingPanel: (settings: AppSettings) => showPanel('onboarding', settings),
    showAiResultPanel: (settings: AppSettings) => showPanel('ai', settings),
    showOverlay,
    hideOverlay,
    toggleOverlay,
  }
}

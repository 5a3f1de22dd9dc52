import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { DEFAULT_SETTINGS } from '../../../packages/shared/app-settings.ts'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import type { ScreenLook } from '../../../platform/screen.ts'
import type { MemoryWindow } from '../../../platform/memory/memory-windows.ts'
import { emptyDataFolder } from '../../../test/data-folder.ts'
import { updateSettings } from '../../core/settings-store.ts'
import { PasteTurns } from '../paste/paste-turns.ts'
import { createOverlay } from './overlay.ts'

const SETTINGS = { ...DEFAULT_SETTINGS, hasOnboarded: true }

emptyDataFolder()
beforeEach(() => {
  updateSettings({ hasOnboarded: true })
  vi.useFakeTimers()
})
afterEach(() => void vi.useRealTimers())

const SHELF = { width: 1152, height: 378, x: 144, y: 522 }
const AWAY = { ...SHELF, y: 900 }
const ONBOARDING = { width: 1152, height: 792, x: 144, y: 54 }
const AI_PANEL = { width: 760, height: 680, x: 340, y: 110 }
const SLIDE_MS = 400
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

function setUp(platform: NodeJS.Platform = 'linux') {
  const desktop = createMemoryDesktop({ info: { platform } })
  const toOverlay = vi.fn()
  const updates = { requestBackgroundUpdateCheck: vi.fn() }
  const overlay = createOverlay({
    desktop,
    events: { toOverlay },
    updates,
    pasteTurns: new PasteTurns(desktop.keyboard),
  })
  overlay.setOverlayWindowProvider(() => {
    const window = overlay.createOverlayWindow(SETTINGS)
    void window.loadUrl('http://localhost/')
    return window
  })
  overlay.ensureOverlayWindow()
  const told = () => toOverlay.mock.calls.splice(0).map((call) => call.join(' '))
  return { desktop, overlay, updates, told, window: () => overlay.getOverlayWindow() as MemoryWindow }
}

it('slides the shelf in from the edge and out again, and gives the focus back at once', async () => {
  const { desktop, overlay, updates, told, window } = setUp()
  expect(window()).toMatchObject({ bounds: SHELF, visible: false, resizable: false })

  expect(await overlay.toggleOverlay(SETTINGS)).toBe(true)
  expect(overlay.isOverlayVisible()).toBe(true)
  expect(told()).toEqual(['app:navigate /', 'overlay:visibility true'])
  expect(updates.requestBackgroundUpdateCheck).toHaveBeenCalledOnce()
  await pass()
  expect(window()).toMatchObject({ bounds: AWAY, visible: true, focused: true })
  await pass(192)
  expect(window().bounds.y).toBeGreaterThan(560)
  expect(window().bounds.y).toBeLessThan(575)
  await pass(SLIDE_MS)
  expect(window().bounds).toEqual(SHELF)

  expect(await overlay.toggleOverlay(SETTINGS)).toBe(false)
  expect(overlay.isOverlayVisible()).toBe(false)
  await pass()
  expect(window()).toMatchObject({ focused: false, visible: true })
  // Hiding what is on its way out changes nothing.
  overlay.hideOverlay()
  expect(told()).toEqual(['overlay:visibility false'])
  await pass(SLIDE_MS)
  expect(window()).toMatchObject({ bounds: AWAY, visible: false })
  expect(desktop.windows.all).toHaveLength(1)
})

it('is there and gone at once for users who want no animations', async () => {
  const { desktop, overlay, window } = setUp()
  desktop.screen.next = { ...desktop.screen.next, reducesMotion: true }
  void overlay.toggleOverlay(SETTINGS)
  await pass()
  expect(window()).toMatchObject({ bounds: SHELF, visible: true, focused: true })
  overlay.hideOverlay()
  await pass()
  expect(window()).toMatchObject({ bounds: AWAY, visible: false })
})

it('only takes the focus at a second press within half a second', async () => {
  const { overlay, window } = setUp()
  void overlay.toggleOverlay(SETTINGS)
  await pass(300)
  expect(await overlay.toggleOverlay(SETTINGS)).toBe(true)
  await pass(SLIDE_MS)
  expect(window()).toMatchObject({ bounds: SHELF, focused: true })
})

it('comes forward when others cover it, and is hidden only by the next press', async () => {
  const { overlay, window, told } = setUp()
  void overlay.showOnboardingPanel(SETTINGS)
  await pass(1000)
  told()
  Object.assign(window(), { covered: true, focused: false })
  expect(await overlay.toggleOverlay(SETTINGS)).toBe(true)
  expect(window()).toMatchObject({ bounds: ONBOARDING, visible: true, focused: true })
  expect(told()).toEqual([])
  await pass(500)
  expect(await overlay.toggleOverlay(SETTINGS)).toBe(false)
})

it('never stays half out, however shows and hides follow each other', async () => {
  const { overlay, window } = setUp()
  for (const gap of [0, 1, 17, 100, 250]) {
    for (let i = 0; i < 4; i++) {
      void overlay.showOverlay()
      await pass(gap)
      overlay.hideOverlay()
      await pass(gap)
    }
    void overlay.showOverlay()
    await pass(SLIDE_MS)
    expect(window()).toMatchObject({ bounds: SHELF, visible: true })
    overlay.hideOverlay()
    await pass(SLIDE_MS)
    expect(window().visible).toBe(false)
  }
})

it('does not slide in again while it is there', async () => {
  const { overlay, window } = setUp()
  void overlay.showOverlay()
  await pass(SLIDE_MS)
  void overlay.showOverlay({ ...SETTINGS, cardSize: 'small' })
  await pass()
  expect(window()).toMatchObject({ bounds: { ...SHELF, height: 310, y: 590 }, focused: true })
})

it('keeps the onboarding panel until its page leaves it', async () => {
  const { overlay, window, told } = setUp()
  void overlay.showOverlay()
  await pass(100)
  told()
  void overlay.showOnboardingPanel(SETTINGS)
  await pass(SLIDE_MS)
  expect(told()).toEqual(['app:navigate /', 'overlay:visibility true'])
  expect(window()).toMatchObject({ bounds: ONBOARDING, visible: true, onTop: undefined })

  overlay.hideOverlay()
  await pass(SLIDE_MS)
  expect(window()).toMatchObject({ bounds: { ...ONBOARDING, y: 900 }, visible: false })
  void overlay.showOverlay()
  await pass(SLIDE_MS)
  expect(window().bounds).toEqual(ONBOARDING)

  await overlay.restoreShelfBounds({})
  expect(window()).toMatchObject({ bounds: SHELF, onTop: 'pop-up-menu' })
})

it('comes as the onboarding panel while the first steps are to be done, also over a shelf that slides in', async () => {
  const { overlay, window } = setUp()
  void overlay.showOverlay()
  await pass(100)
  void overlay.showOverlay(DEFAULT_SETTINGS)
  await pass(SLIDE_MS)
  expect(window()).toMatchObject({ bounds: ONBOARDING, visible: true, focused: true })
  await overlay.repositionShelf({ ...DEFAULT_SETTINGS, cardSize: 'small' })
  expect(window().bounds).toEqual(ONBOARDING)
})

it('leaves a panel alone that is restored on its way out', async () => {
  const { overlay, window } = setUp()
  void overlay.showAiResultPanel(SETTINGS)
  await pass()
  expect(window()).toMatchObject({ bounds: AI_PANEL, onTop: 'pop-up-menu' })
  overlay.hideOverlay()
  await pass(100)
  const { y } = window().bounds
  // The page closes its panel as soon as it hears that it is hidden.
  await overlay.restoreShelfBounds(SETTINGS)
  expect(window().bounds).toMatchObject({ width: 760, y })
  await pass(SLIDE_MS)
  void overlay.showOverlay()
  await pass(SLIDE_MS)
  expect(window().bounds).toEqual(SHELF)
})

it('follows a changed layout in the shape it has, and shows nothing that is hidden', async () => {
  const { overlay, window } = setUp()
  const small = { ...SETTINGS, cardSize: 'small' } as const
  await overlay.repositionShelf(small)
  expect(window()).toMatchObject({ visible: false, bounds: { ...SHELF, height: 310, y: 590 } })
  // A slide under way ends where the shelf belongs now.
  void overlay.showOverlay(small)
  await pass(100)
  void overlay.repositionShelf(SETTINGS)
  await pass(SLIDE_MS)
  expect(window().bounds).toEqual(SHELF)

  await overlay.showAiResultPanel(SETTINGS)
  await overlay.repositionShelf(small)
  expect(window().bounds).toEqual(AI_PANEL)
  overlay.hideOverlay()
  await pass(SLIDE_MS)
  await overlay.repositionShelf(small)
  expect(window().visible).toBe(false)
})

it('comes up on the display where the pointer is', async () => {
  const { desktop, overlay, window } = setUp()
  const left = { x: -1280, y: 0, width: 1280, height: 800 }
  const { displays, primary } = desktop.screen.next
  desktop.screen.next = {
    pointer: { x: -100, y: 10 },
    displays: [...displays, { id: 2, bounds: left, workArea: left }],
    primary,
  }
  void overlay.showOverlay()
  await pass(SLIDE_MS)
  const there = { width: 1024, height: 378, x: -1152, y: 422 }
  expect(window().bounds).toEqual(there)

  desktop.screen.next = { ...desktop.screen.next, pointer: { x: 100, y: 10 } }
  overlay.hideOverlay()
  await pass(SLIDE_MS)
  expect(window()).toMatchObject({ bounds: { ...there, y: 800 }, visible: false })
})

it('comes along when its display goes away or changes', async () => {
  const { desktop, overlay, window } = setUp()
  const { displays, primary } = desktop.screen.next
  const right = { x: 1440, y: 0, width: 1280, height: 800 }
  const both = [...displays, { id: 2, bounds: right, workArea: right }]
  const change = (next: Partial<ScreenLook>) => {
    desktop.screen.next = { ...desktop.screen.next, ...next }
    desktop.screen.emit('displays-changed')
    return pass()
  }
  desktop.screen.next = { pointer: { x: 1500, y: 10 }, displays: both, primary }
  void overlay.showOverlay()
  await pass(SLIDE_MS)
  await change({ pointer: { x: 10, y: 10 } })
  expect(window().bounds).toEqual({ width: 1024, height: 378, x: 1568, y: 422 })
  await change({ displays })
  expect(window().bounds).toEqual(SHELF)
  // The desktop's panel finds its place a moment later.
  const lower = { ...primary, workArea: { ...primary.workArea, height: 860 } }
  desktop.screen.next = { ...desktop.screen.next, displays: [lower], primary: lower }
  await pass(1000)
  expect(window().bounds).toEqual({ ...SHELF, y: 482 })
})

it('is closed when the screen is locked, while the first steps stay', async () => {
  const { desktop, overlay } = setUp()
  void overlay.showOverlay()
  await pass(SLIDE_MS)
  desktop.screen.emit('lock')
  expect(overlay.isOverlayVisible()).toBe(false)
  void overlay.showOnboardingPanel(SETTINGS)
  await pass()
  desktop.screen.emit('lock')
  expect(overlay.isOverlayVisible()).toBe(true)
})

it('rebuilds a window whose page was lost, three times in two minutes', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { desktop, overlay, window } = setUp()
  void overlay.showOverlay()
  await pass(SLIDE_MS)
  for (let i = 0; i < 3; i++) {
    const lost = window()
    lost.losePage()
    expect(overlay.isOverlayVisible()).toBe(false)
    await pass(1)
    expect(lost.isDestroyed).toBe(true)
    expect(window()).not.toBe(lost)
  }
  window().losePage('oom')
  await pass(1000)
  expect(window()).toBeNull()
  // The next summon does it.
  expect(await overlay.toggleOverlay(SETTINGS)).toBe(true)
  await pass(SLIDE_MS)
  expect(window()).toMatchObject({ bounds: SHELF, visible: true })

  await pass(120_000)
  window().losePage('clean-exit')
  await pass(1)
  expect(window()).toBeNull()
  overlay.ensureOverlayWindow()
  desktop.app.quit()
  window().losePage()
  await pass(1)
  expect(window()).toBeNull()
})

it('replaces a window that draws nothing, at most once in 30 seconds', async () => {
  const { desktop, overlay, window } = setUp()
  await pass(1)
  const stuck = window()
  stuck.page = () => new Promise(() => {})
  void overlay.showOverlay()
  await pass(4999)
  expect(window()).toBe(stuck)
  await pass(1 + SLIDE_MS)
  expect(stuck.isDestroyed).toBe(true)
  expect(window()).toMatchObject({ bounds: SHELF, visible: true })

  const next = window()
  next.page = () => false
  void overlay.showOverlay()
  await pass(10_000)
  expect(window()).toBe(next)
  await pass(30_000)
  void overlay.showOverlay()
  await pass(SLIDE_MS)
  expect(window()).not.toBe(next)
  expect(desktop.windows.all).toHaveLength(1)
})

it('does nothing without a window', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { overlay, told, window } = setUp()
  await window().close()
  overlay.setOverlayWindowProvider(() => {
    overlay.createOverlayWindow(SETTINGS)
    throw new Error('no pages')
  })
  expect(await overlay.toggleOverlay(SETTINGS)).toBe(false)
  await overlay.showOverlay()
  await overlay.showAiResultPanel(SETTINGS)
  overlay.hideOverlay()
  expect([window(), overlay.isOverlayVisible(), told()]).toEqual([null, false, []])
})

it('conceals the overlay on macOS instead of hiding it, and tries twice to bring it up', async () => {
  const { desktop, overlay, window } = setUp('darwin')
  const isVisible = vi.spyOn(window(), 'isVisible').mockResolvedValue(false)
  void overlay.showOverlay()
  await pass()
  expect(window()).toMatchObject({ bounds: AWAY, opacity: 1, clickThrough: false, onTop: 'screen-saver' })
  await pass(SLIDE_MS)
  expect(window().bounds).toEqual(SHELF)

  isVisible.mockResolvedValue(true)
  overlay.hideOverlay()
  await pass()
  expect(window().clickThrough).toBe(true)
  await pass(SLIDE_MS)
  expect(window()).toMatchObject({ bounds: SHELF, opacity: 0, clickThrough: true, visible: true })
  expect(desktop.calls.of('window.hide')).toEqual([])

  void overlay.showAiResultPanel(SETTINGS)
  await pass()
  expect(window()).toMatchObject({ bounds: AI_PANEL, opacity: 1, clickThrough: false, onTop: 'pop-up-menu' })
})

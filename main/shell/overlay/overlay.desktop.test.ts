import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { until } from '../../../test/until.ts'
import { DEFAULT_SETTINGS } from '../../../packages/shared/app-settings.ts'
import type { Desktop } from '../../../platform/desktop.ts'
import { freePort } from '../../../test/free-port.ts'
import { startTestDisplay, type TestDisplay } from '../../../test/virtual-display.ts'
import { startBridge } from '../../bridge/bridge-transport.ts'
import { createPageEvents } from '../../services/page-events.ts'
import { loadRendererRoute, loadWindow, startRendererServer, stopRendererServer } from '../../bridge/page-server.ts'
import { getSettings, updateSettings } from '../../core/settings-store.ts'
import { createGlobalShortcuts } from '../global-shortcuts.ts'
import { createOverlay, type Overlay } from './overlay.ts'
import { PasteTurns } from '../paste/paste-turns.ts'
import { createSettingsWindow } from '../settings-window.ts'

const SETTINGS = { ...DEFAULT_SETTINGS, hasOnboarded: true }
const PAGE = '<!doctype html><title>Shelf</title><body style="background: gold"><main><input autofocus></main>'
const THIRD_PROGRAM = `
imports.gi.versions.Gtk = '3.0'
const { Gtk } = imports.gi
Gtk.init(null)
new Gtk.Window({ title: 'A third program' }).show_all()
Gtk.main()`
const SLIDE_MS = 380

let display: TestDisplay
let desktop: Desktop
let overlay: Overlay

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
const activeWindow = () => display.run('xdotool', 'getactivewindow', 'getwindowname')
const expectFront = (name: string, within?: number) =>
  until(async () => expect(await activeWindow()).toBe(name), within)

const overlayId = async () => (await display.run('xdotool', 'search', '--name', '^Vellumate$')).split('\n').at(-1)!
/** Whether the user finds it with Alt+Tab and in the task bar. */
const listed = async () =>
  !(await display.run('xprop', '-id', await overlayId(), '_NET_WM_STATE')).includes('SKIP_TASKBAR')

/** Where the window system says that the overlay is, and whether it can be seen. */
async function onScreen(): Promise<string> {
  const info = await display.run('xwininfo', '-id', await overlayId())
  const read = (label: string) => new RegExp(`${label}: +(\\S+)`).exec(info)?.[1]
  const place = `${read('Width')}×${read('Height')} at ${read('Absolute upper-left X')},${read('Absolute upper-left Y')}`
  return read('Map State') === 'IsViewable' ? place : 'hidden'
}
const expectOnScreen = (place: string) => until(async () => expect(await onScreen()).toBe(place))

beforeAll(async () => {
  display = await startTestDisplay()
  updateSettings({ hasOnboarded: true })
  const pages = join(display.home, 'pages')
  mkdirSync(pages)
  writeFileSync(join(pages, 'index.html'), PAGE)
  process.env.VELLUMATE_RENDERER_PORT = String(await freePort())
  await startRendererServer(pages)

  desktop = display.createDesktop()
  const bridge = startBridge(desktop)
  await desktop.app.ready()
  overlay = createOverlay({
    desktop,
    events: createPageEvents(bridge, () => overlay.getOverlayWindow()),
    updates: { requestBackgroundUpdateCheck: () => {} },
    pasteTurns: new PasteTurns(desktop.keyboard),
  })
  overlay.setOverlayWindowProvider(() => {
    const window = overlay.createOverlayWindow(SETTINGS)
    void loadWindow(window)
    return window
  })
  const window = overlay.ensureOverlayWindow()!
  await new Promise<void>((resolve) => void window.once('page-loaded', resolve))
  await display.openTextField()
  await expectFront('Another program')
})
afterAll(async () => {
  await overlay?.getOverlayWindow()?.destroy()
  stopRendererServer()
  await display?.stop()
})

it('stands along the bottom of the screen with the focus, and gives the focus back as soon as it leaves', async () => {
  expect(await overlay.toggleOverlay(SETTINGS)).toBe(true)
  await expectOnScreen('1152×378 at 144,522')
  await expectFront('Vellumate')
  await wait(500)

  const window = overlay.getOverlayWindow()!
  const at = { yieldFocus: 0, hide: 0 }
  for (const step of ['yieldFocus', 'hide'] as const) {
    const take = window[step].bind(window)
    onTestFinished(
      vi.spyOn(window, step).mockImplementation(() => {
        at[step] = performance.now()
        return take()
      }).mockRestore,
    )
  }
  expect(await overlay.toggleOverlay(SETTINGS)).toBe(false)
  await expectFront('Another program')
  await expectOnScreen('hidden')
  // While it slides away, the user types already.
  expect(at.hide - at.yieldFocus).toBeGreaterThan(SLIDE_MS - 80)
  expect(await activeWindow()).toBe('Another program')
})

it('takes the keyboard back at a click after another program had it', async () => {
  void overlay.showOverlay()
  await expectOnScreen('1152×378 at 144,522')
  await expectFront('Vellumate')
  const third = display.open('gjs', '-c', THIRD_PROGRAM)
  onTestFinished(() => void third.kill())
  await expectFront('A third program')
  // The helper has heard of it, and then seen that the focus stays there.
  await overlay.getOverlayWindow()!.isVisible()
  await wait(100)
  await overlay.getOverlayWindow()!.isVisible()
  await display.run('xdotool', 'mousemove', '400', '800', 'click', '1')
  await expectFront('Vellumate')
  // It goes back to where the user worked last, not to where the shelf was opened.
  overlay.hideOverlay()
  await expectFront('A third program')
  await expectOnScreen('hidden')
})

it('comes forward when asked for while a program covers it', async () => {
  await overlay.showOnboardingPanel(SETTINGS)
  await expectFront('Vellumate')
  const third = display.open('gjs', '-c', THIRD_PROGRAM)
  onTestFinished(() => void third.kill())
  await expectFront('A third program')
  expect(await listed()).toBe(true)
  expect(await overlay.toggleOverlay(SETTINGS)).toBe(true)
  await expectFront('Vellumate')
  // What is seen is hidden, also while the user works beside it.
  await display.run('xdotool', 'search', '--name', '^Another program$', 'windowmove', '0', '0', 'windowfocus')
  await expectFront('Another program')
  await wait(500)
  expect(await overlay.toggleOverlay(SETTINGS)).toBe(false)
  await expectOnScreen('hidden')
  await overlay.restoreShelfBounds(SETTINGS)
  await overlay.showOverlay()
  await expectFront('Vellumate')
  await until(async () => expect(await listed()).toBe(false))
  overlay.hideOverlay()
  await expectOnScreen('hidden')
})

it('is all there or all gone after quick toggling', async () => {
  for (const gap of [0, 5, 40, 150]) {
    for (let i = 0; i < 5; i++) {
      void overlay.showOverlay()
      await wait(gap)
      overlay.hideOverlay()
      await wait(gap)
    }
    await expectOnScreen('hidden')
    await expectFront('Another program')
    void overlay.showOverlay()
    await expectOnScreen('1152×378 at 144,522')
    await expectFront('Vellumate')
    overlay.hideOverlay()
    await expectFront('Another program')
  }
})

it('takes the shape of its panels and finds back to the shelf', async () => {
  await overlay.showOnboardingPanel(SETTINGS)
  await expectOnScreen('1152×792 at 144,54')
  await expectFront('Vellumate')
  overlay.hideOverlay()
  await expectFront('Another program')
  await expectOnScreen('hidden')
  await overlay.showOverlay()
  await expectOnScreen('1152×792 at 144,54')
  await overlay.restoreShelfBounds(SETTINGS)
  await expectOnScreen('1152×378 at 144,522')
  await overlay.showAiResultPanel(SETTINGS)
  await expectOnScreen('760×680 at 340,110')
  overlay.hideOverlay()
  await expectOnScreen('hidden')
  await expectFront('Another program')
})

it('comes at its shortcut, except while the shortcuts are paused', async () => {
  const shortcuts = createGlobalShortcuts({ desktop, overlay })
  const press = () => display.run('xdotool', 'key', 'ctrl+shift+v')
  onTestFinished(async () => {
    await shortcuts.pauseAllShortcuts()
    overlay.hideOverlay()
    await expectOnScreen('hidden')
  })
  expect((await shortcuts.registerAllShortcuts(getSettings())).overlay).toBe(true)
  await press()
  await expectOnScreen('1152×378 at 144,522')
  await expectFront('Vellumate')
  await wait(500)
  await press()
  await expectOnScreen('hidden')

  await shortcuts.pauseAllShortcuts()
  await shortcuts.reregisterShortcutIfLost()
  await press()
  await wait(100)
  expect(overlay.isOverlayVisible()).toBe(false)
  await shortcuts.resumeAllShortcuts()
  await press()
  await expectOnScreen('1152×378 at 144,522')
})

it('makes room for the settings at their keys, which also close them', async () => {
  const settings = createSettingsWindow({ desktop, events: { toWindow: () => {} } })
  settings.configureSettingsWindow(loadRendererRoute)
  const shelf = overlay.getOverlayWindow()!
  settings.attachSettingsShortcut(shelf, { beforeOpen: () => overlay.hideOverlay() })
  await overlay.showOverlay()
  await expectFront('Vellumate')
  await display.run('xdotool', 'key', 'ctrl+comma')
  await until(async () => expect(await settings.getSettingsWindow()?.isVisible()).toBe(true))
  await expectOnScreen('hidden')
  await expectFront('Shelf')
  await display.run('xdotool', 'key', 'ctrl+w')
  await until(async () => expect(settings.getSettingsWindow()).toBeNull())
  await expectFront('Another program')
})

it('is there again after all that stands behind its window was killed', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  void overlay.showOverlay()
  await wait(50)
  const old = overlay.getOverlayWindow()
  process.kill(Number(await display.run('pgrep', '-P', String(process.pid), 'vellumate')), 'SIGKILL')
  await until(async () => expect([null, old]).not.toContain(overlay.getOverlayWindow()))
  expect(overlay.isOverlayVisible()).toBe(false)
  expect(await overlay.toggleOverlay(SETTINGS)).toBe(true)
  await expectOnScreen('1152×378 at 144,522')
  await expectFront('Vellumate')
})

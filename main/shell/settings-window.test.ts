import { expect, it, vi } from 'vitest'
import { until } from '../../test/until.ts'
import type { AppInfo } from '../../platform/app.ts'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import type { MemoryWindow } from '../../platform/memory/memory-windows.ts'
import { emptyDataFolder } from '../../test/data-folder.ts'
import { createSettingsWindow } from './settings-window.ts'

emptyDataFolder()

function setUp(info: Partial<AppInfo> = {}) {
  const desktop = createMemoryDesktop({ info: { platform: 'linux', ...info } })
  const toWindow = vi.fn()
  const onClosed = vi.fn()
  const settings = createSettingsWindow({ desktop, events: { toWindow } })
  settings.configureSettingsWindow((window, route) => window.loadUrl(route), onClosed)
  const open = (target?: string) => settings.openSettingsWindow(target) as MemoryWindow
  const shown = async (window: MemoryWindow) => until(() => expect(window.visible).toBe(true))
  return { desktop, settings, toWindow, onClosed, open, shown }
}

it('opens one window, once its page can be seen, and leads it where later links point', async () => {
  const { desktop, toWindow, open, shown } = setUp()
  const window = open('vellumate://settings/sync')
  expect(window.url).toBe('/settings?setting=sync')
  expect(open()).toBe(window)
  expect(window.visible).toBe(false)
  await shown(window)
  expect(open('x'.repeat(600))).toBe(window)
  expect(open('/settings?setting=privacy')).toBe(window)
  expect(toWindow.mock.calls.map(([, , route]) => route)).toEqual(['/settings', '/settings?setting=privacy'])
  expect(desktop.windows.all).toHaveLength(1)
})

it.each([
  ['linux', '6.1.0', 'none', '#f7f7f8', '#0c0c0f'],
  ['win32', '10.0.19045', 'none', '#f7f7f8', '#0c0c0f'],
  ['win32', '10.0.22621', 'mica', '#00000000', '#00000000'],
  ['darwin', '24.0.0', 'vibrancy', '#00000000', '#00000000'],
] as const)('has the background of %s %s, light and dark', async (platform, osRelease, material, light, dark) => {
  const { settings, open } = setUp({ platform, osRelease })
  settings.applyNativeTheme('light')
  const window = open()
  expect(window).toMatchObject({ material, background: light })
  settings.applyNativeTheme('dark')
  await until(() => expect(window.background).toBe(dark))
})

it.each([
  ['linux', 'Control'],
  ['darwin', 'Command'],
] as const)('is opened and closed by keys on %s', async (platform, primary) => {
  const { desktop, settings, onClosed } = setUp({ platform })
  const shelf = desktop.windows.create('overlay', { bounds: { x: 0, y: 0, width: 9, height: 9 } })
  const beforeOpen = vi.fn()
  settings.attachSettingsShortcut(shelf, { beforeOpen })
  settings.attachSettingsShortcut(shelf)
  expect(shelf.press(`${primary}+,`)).toBe(true)
  expect(beforeOpen).toHaveBeenCalledOnce()
  const window = settings.getSettingsWindow() as MemoryWindow
  expect(window.press(`${primary}+W`)).toBe(true)
  await until(() => expect(onClosed).toHaveBeenCalledOnce())
  expect(settings.getSettingsWindow()).toBeNull()
})

it('ends with its page, so that it can be opened again and paused shortcuts work again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { onClosed, open, shown } = setUp()
  const window = open()
  await shown(window)
  window.losePage()
  await until(() => expect(onClosed).toHaveBeenCalledOnce())
  const next = open()
  expect(next).not.toBe(window)
  await shown(next)
})

import type { AppSettings } from '../../packages/shared/app-settings.ts'
import {
  formatSettingsDeepLink,
  parseSettingsDeepLink,
} from '../../packages/shared/settings-catalogue/settings-deep-links.ts'
import type { Desktop } from '../../platform/desktop.ts'
import type { Screen } from '../../platform/screen.ts'
import type { DesktopWindow, Material } from '../../platform/windows.ts'
import type { PageEvents } from '../services/page-events.ts'
import { reportPageGone } from './overlay/page-loss.ts'

const SETTINGS_WINDOW_SIZE = { width: 820, height: 600, minWidth: 680, minHeight: 460 }
const WINDOWS_MICA_MIN_BUILD = 22621
const MAX_TARGET_LENGTH = 512

export function settingsWindowMaterial(platform: string, release: string): Material {
  if (platform === 'darwin') return 'vibrancy'
  return platform === 'win32' && Number(release.split('.')[2]) >= WINDOWS_MICA_MIN_BUILD ? 'mica' : 'none'
}

export function settingsWindowBackground(material: Material, dark: boolean): string {
  if (material !== 'none') return '#00000000'
  return dark ? '#0c0c0f' : '#f7f7f8'
}

/** A route of the settings page, whatever was asked for. */
export function normalizeSettingsTarget(target: unknown): string {
  if (typeof target !== 'string' || !target.trim() || target.length > MAX_TARGET_LENGTH) return '/settings'
  const link = parseSettingsDeepLink(target, 'desktop')
  return link ? formatSettingsDeepLink(link, 'desktop') : '/settings'
}

interface SettingsWindowDeps {
  desktop: Pick<Desktop, 'app' | 'screen' | 'windows'>
  events: Pick<PageEvents, 'toWindow'>
}

/** Has the system draw frames and menus as the program looks. */
export function applyNativeTheme(screen: Screen, theme: AppSettings['theme']): void {
  const source = theme === 'dark' || theme === 'light' ? theme : 'system'
  if (screen.themeSource !== source) void screen.setThemeSource(source)
}

export type SettingsWindow = ReturnType<typeof createSettingsWindow>

export function createSettingsWindow({ desktop, events }: SettingsWindowDeps) {
  const { app, screen, windows } = desktop
  const { platform, osRelease } = app.info
  const primary = platform === 'darwin' ? 'Command' : 'Control'
  const withShortcut = new WeakSet<DesktopWindow>()
  let open: DesktopWindow | null = null
  /** Its page can be seen: shown earlier, the window would be blank. */
  let isReady = false
  let loadRoute: (window: DesktopWindow, route: string) => Promise<void> = async () => {}
  let onClosed = () => {}

  const getSettingsWindow = () => (open && !open.isDestroyed ? open : null)

  function reveal(window: DesktopWindow): void {
    void window.restore()
    void window.show()
    app.focusApp()
    void window.focus()
  }

  function create(): DesktopWindow {
    const material = settingsWindowMaterial(platform, osRelease)
    const background = () => settingsWindowBackground(material, screen.prefersDark)
    const window = windows.create('settings', {
      ...SETTINGS_WINDOW_SIZE,
      title: 'Vellumate Settings',
      background: background(),
      material,
      ...(material === 'vibrancy' && { buttonsAt: { x: 18, y: 18 } }),
    })
    const stopFollowing = screen.on('appearance-changed', () => {
      if (material === 'none' && !window.isDestroyed) void window.setBackground(background())
    })
    void window.consumeKeys([`${primary}+W`])
    window.on('key', (key) => {
      if (/\+w$/i.test(key)) void window.close()
    })
    isReady = false
    window.once('ready-to-show', () => {
      isReady = true
      reveal(window)
    })
    // An empty window helps nobody, and the shortcuts that its page may have paused have to work again.
    window.once('page-gone', (gone) => {
      reportPageGone('Settings', gone)
      void window.destroy()
    })
    window.once('closed', () => {
      stopFollowing()
      if (open === window) open = null
      onClosed()
    })
    return window
  }

  function openSettingsWindow(target?: string): DesktopWindow {
    const route = normalizeSettingsTarget(target)
    const present = getSettingsWindow()
    if (present) {
      if (isReady) reveal(present)
      if (target) events.toWindow(present, 'app:navigate', route)
      return present
    }
    open = create()
    void loadRoute(open, route)
    return open
  }

  return {
    configureSettingsWindow(load: typeof loadRoute, closed = () => {}) {
      loadRoute = load
      onClosed = closed
    },
    openSettingsWindow,
    getSettingsWindow,
    attachSettingsShortcut(window: DesktopWindow, { beforeOpen }: { beforeOpen?: () => void } = {}) {
      if (withShortcut.has(window)) return
      withShortcut.add(window)
      void window.consumeKeys([`${primary}+,`])
      window.on('key', (key) => {
        if (!key.endsWith('+,')) return
        beforeOpen?.()
        openSettingsWindow()
      })
    },
    applyNativeTheme: (theme: AppSettings['theme']) => applyNativeTheme(screen, theme),
  }
}

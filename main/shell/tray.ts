import { MASK } from '../../packages/shared/sensitive-content.ts'
import { cutText } from '../../packages/shared/cut-text.ts'
import { APP_VERSION } from '../../packages/shared/app-constants.ts'
import { DEFAULT_SETTINGS, type AppSettings } from '../../packages/shared/app-settings.ts'
import {
  type CapturePausePreset,
  capturePauseLabel,
  isCapturePaused,
  pauseUntilTimestamp,
} from '../../packages/shared/capture-policy.ts'
import type { ClipboardLightItem } from '../../packages/shared/clip.ts'
import type { UpdateState } from '../../packages/shared/vellumate-api.ts'
import type { Desktop } from '../../platform/desktop.ts'
import { builtPath } from '../../platform/folders.ts'
import type { MenuAction, MenuTemplate } from '../../platform/menus.ts'
import { getSettings } from '../core/settings-store.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import type { Overlay } from './overlay/overlay.ts'
import type { SettingsWindow } from './settings-window.ts'
import type { UpdateChecker } from './update-checker.ts'

const REBUILD_DELAY_MS = 300
const QUICK_ITEMS = 15
const MAX_PINNED = 8
const MAX_RECENT = 10
const MAX_LABEL = 48

const PAUSES: readonly [label: string, preset: CapturePausePreset][] = [
  ['For 15 minutes', '15m'],
  ['For 1 hour', '1h'],
  ['Until tomorrow', 'tomorrow'],
  ['Until I resume', 'resume'],
]

const iconPath = (isPaused: boolean) => builtPath(`icons/tray${isPaused ? '-paused' : ''}-24.png`)
const heading = (label: string): MenuAction => ({ label, enabled: false })

/** One line of a clip; what the shelf blurs stands in no menu either. */
export function labelFor({ title, preview, type, metadata }: ClipboardLightItem): string {
  if (metadata.sensitive) return MASK
  const text = (title || preview || '').replace(/\s+/g, ' ').trim()
  if (text.length > MAX_LABEL) return `${cutText(text, MAX_LABEL)}…`
  return text || (type === 'image' ? 'Image' : type === 'file' ? 'File' : 'Clip')
}

export function updateMenuLabel(state: UpdateState): string {
  if (!state.updateAvailable) return 'Check for Updates…'
  if (state.downloaded) return state.canBackgroundUpdate ? 'Restart & Update…' : 'Open Installer…'
  if (!state.downloading) return `Download Update (${state.latestVersion ?? 'new'})…`
  return state.downloadProgress === null ? 'Downloading Update…' : `Downloading Update (${state.downloadProgress}%)…`
}

interface TrayDeps {
  desktop: Pick<Desktop, 'app' | 'menus'>
  library: Pick<ClipboardDatabase, 'getRecentLightItems'>
  overlay: Overlay
  settingsWindow: Pick<SettingsWindow, 'openSettingsWindow'>
  updates: UpdateChecker
  /** Pastes a clip into the program in front. */
  quickPaste(id: string): void
}

interface TrayCaptureHandlers {
  pause(until: number): void
  resume(): void
  keep(): void
}

export type Tray = ReturnType<typeof createTrayMenu>

export function createTrayMenu(deps: TrayDeps) {
  const { desktop, overlay, updates } = deps
  const { app, menus } = desktop
  let isThere = false
  let rebuildTimer: NodeJS.Timeout | undefined
  let handlers: TrayCaptureHandlers = { pause() {}, resume() {}, keep() {} }

  menus.on('tray-double-click', () => {
    if (overlay.isOverlayVisible()) overlay.hideOverlay()
    else void overlay.showOverlay(getSettings())
  })

  function clipEntries(): MenuTemplate {
    const clips = deps.library.getRecentLightItems(QUICK_ITEMS)
    const entry = (clip: ClipboardLightItem, mark = ''): MenuAction => ({
      label: mark + labelFor(clip),
      pick: () => deps.quickPaste(clip.id),
    })
    const pinned = clips.filter(({ isPinned }) => isPinned).slice(0, MAX_PINNED)
    const recent = clips.filter(({ isPinned }) => !isPinned).slice(0, MAX_RECENT)
    return [
      ...(pinned.length > 0
        ? [heading('Pinned'), ...pinned.map((clip) => entry(clip, '★ ')), 'separator' as const]
        : []),
      ...(recent.length > 0 ? [heading('Recent'), ...recent.map((clip) => entry(clip))] : [heading('No clips yet')]),
    ]
  }

  function captureEntries({ captureMode, capturePausedUntil }: AppSettings): MenuTemplate {
    const keep: MenuAction = { label: 'Keep current clipboard', pick: () => handlers.keep() }
    if (isCapturePaused(capturePausedUntil))
      return [
        heading(capturePauseLabel(capturePausedUntil) ?? 'Paused'),
        { label: 'Resume capture', pick: () => handlers.resume() },
        keep,
      ]
    const mode = captureMode === 'manual' ? 'Manual' : captureMode === 'smart' ? 'Smart' : 'On'
    const submenu = PAUSES.map(([label, preset]) => ({
      label,
      pick: () => handlers.pause(pauseUntilTimestamp(preset)),
    }))
    return [heading(`Capture: ${mode}`), { label: 'Pause capture', submenu }, ...(mode === 'Manual' ? [keep] : [])]
  }

  function buildMenu(): MenuTemplate {
    const settings = getSettings()
    const update = updates.getUpdateState()
    return [
      heading(`Vellumate v${APP_VERSION}`),
      'separator',
      ...clipEntries(),
      'separator',
      ...captureEntries(settings),
      'separator',
      {
        label: 'Open Vellumate',
        accelerator: settings.globalShortcut || DEFAULT_SETTINGS.globalShortcut,
        pick: () => void overlay.showOverlay(getSettings()),
      },
      'separator',
      {
        label: 'Settings…',
        accelerator: 'CommandOrControl+,',
        pick: () => void deps.settingsWindow.openSettingsWindow(),
      },
      {
        label: updateMenuLabel(update),
        pick: () => void (update.updateAvailable ? updates.applyUpdate() : updates.checkForUpdates(true)),
      },
      'separator',
      { label: 'Quit Vellumate', pick: () => app.quit() },
    ]
  }

  function update(): void {
    const { capturePausedUntil } = getSettings()
    const isPaused = isCapturePaused(capturePausedUntil)
    const status = isPaused ? (capturePauseLabel(capturePausedUntil) ?? 'Capture paused') : 'Clipboard Manager'
    void menus.setTrayIcon(iconPath(isPaused))
    void menus.setTrayTooltip(`Vellumate — ${status}`)
    if (app.info.platform === 'darwin') void menus.setTrayTitle(isPaused ? 'Paused' : '')
    void menus.setTrayMenu(buildMenu())
  }

  return {
    createTray() {
      if (isThere) return
      isThere = true
      menus.createTray(iconPath(false)).catch((error: Error) => {
        isThere = false
        console.warn('[tray] there is no tray here; the shortcut and a second start open Vellumate:', error.message)
      })
      update()
    },
    destroyTray() {
      clearTimeout(rebuildTimer)
      rebuildTimer = undefined
      if (isThere) void menus.destroyTray()
      isThere = false
    },
    /** Rebuilds status and menu a moment later, once for many calls. */
    refreshTrayMenu() {
      if (!isThere || rebuildTimer) return
      rebuildTimer = setTimeout(() => {
        rebuildTimer = undefined
        if (isThere) update()
      }, REBUILD_DELAY_MS)
    },
    setTrayCaptureHandlers: (given: TrayCaptureHandlers) => void (handlers = given),
  }
}

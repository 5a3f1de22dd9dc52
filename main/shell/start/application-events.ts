/** What the system and other launches ask of the running program, and how it ends. */
import { basename } from 'node:path'
import { safeExternalUrl } from '../../../packages/shared/external-urls.ts'
import type { Desktop } from '../../../platform/desktop.ts'
import type { DesktopWindow } from '../../../platform/windows.ts'
import { addCrashBreadcrumb, markCrashSessionClean, recordError } from '../../core/crash-reporting.ts'
import { getSettings } from '../../core/settings-store.ts'
import { searchContextEnricher } from '../../library/ai/search-context-enricher.ts'
import type { CoreServices } from '../../services/core-services.ts'
import { overlayConsoleLog } from '../../core/overlay-log.ts'
import { captureReferralFromArgv, captureReferralFromUrl, tryReferral } from '../../core/referral.ts'

/** A start that ends early leaves the later services out. */
export type Running = Partial<CoreServices> & {
  /** How to stop what must not meet a closed library. */
  timers: (() => void)[]
}

function prepareNewWindow(window: DesktopWindow, { overlay, settingsWindow }: Running, { dialogs }: Desktop): void {
  setImmediate(() => {
    if (!window.isDestroyed && window !== overlay?.getOverlayWindow() && window.kind !== 'popup')
      settingsWindow?.attachSettingsShortcut(window)
  })
  window.on('bridge-error', ({ path, message }) =>
    recordError('bridge-script', new Error(`${basename(path)}: ${message}`), { process: 'desktop-renderer' }),
  )
  window.on('link-refused', (url) => {
    const safe = safeExternalUrl(url)
    if (safe) void dialogs.openExternal(safe)
  })
}

/** Puts everything away in order, without waiting for anything. */
function shutDown(running: Running): void {
  overlayConsoleLog('will-quit fired')
  markCrashSessionClean()
  void running.shortcuts?.pauseAllShortcuts()
  running.monitor?.stop()
  running.updates?.stopUpdateChecker()
  running.screenshotWatcher?.stop()
  running.screenRecordingWatcher?.stop()
  running.embeddingService?.dispose()
  searchContextEnricher.dispose()
  for (const stop of running.timers) stop()
  running.library?.close()
  running.tray?.destroyTray()
}

/** Installed at launch, before anything is there to be put away. */
export function installLifeCycle(desktop: Desktop, running: Running): void {
  const { app } = desktop
  app.on('before-quit', () => overlayConsoleLog('before-quit fired (defaultPrevented=false)'))
  app.once('will-quit', () => shutDown(running))
  app.on('child-gone', ({ type, reason, exitCode }) => {
    addCrashBreadcrumb('system', 'child_process_gone', type)
    recordError('child-process-gone', new Error(`${type} process exited: ${reason} (${exitCode})`), {
      fatal: reason === 'crashed' || reason === 'oom',
      process: 'desktop-child',
    })
  })
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP', 'SIGQUIT'] as const)
    process.on(signal, () => {
      overlayConsoleLog(`process received ${signal}`)
      app.quit()
    })
  // Node would open its debugger, and every user and program of this computer could connect to that.
  process.on('SIGUSR1', () => {})
  process.on('exit', (code) => console.log(`[overlay] process exit code=${code}`))
  desktop.windows.on('window-created', (window) => prepareNewWindow(window, running, desktop))
}

/** Installed when the program is up: from now on it answers to the outside. */
export function answerLaunches(desktop: Desktop, { overlay, shortcuts }: CoreServices): void {
  const { app } = desktop
  app.on('second-launch', (argv) => {
    tryReferral(() => captureReferralFromArgv(argv))
    const settings = getSettings()
    // Who starts it again during the first steps wants to see them.
    if (settings.hasOnboarded) void overlay.toggleOverlay(settings)
    else void overlay.showOverlay(settings)
  })
  app.on('open-url', (url) => tryReferral(() => captureReferralFromUrl(url)))
  app.on('activate', () => {
    void shortcuts.reregisterShortcutIfLost()
    const window = overlay.getOverlayWindow()
    if (!window || window.isDestroyed) return void overlay.showOverlay(getSettings())
    app.focusApp()
    if (overlay.isOverlayVisible()) void window.focus()
    else void overlay.showOverlay(getSettings())
  })
}

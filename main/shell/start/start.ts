/** From launch to a program that runs in the background: one line a step, in order. */
import { startSearchByMeaning } from '../../services/search-by-meaning.ts'
import type { AppSettings } from '../../../packages/shared/app-settings.ts'
import { legacyRetentionSetAt } from '../../../packages/shared/retention.ts'
import type { Desktop } from '../../../platform/desktop.ts'
import { appFolders, privateFolder } from '../../../platform/folders.ts'
import { type Bridge, startBridge } from '../../bridge/bridge-transport.ts'
import { keepOpenAtLogin } from '../../services/open-at-login.ts'
import { loadRendererRoute, loadWindow, startRendererServer } from '../../bridge/page-server.ts'
import { registerIpcHandlers } from '../../bridge/register-handlers.ts'
import { createSettingsChanges, type SettingsChanges } from '../../services/settings-changes.ts'
import { configureMonitor } from '../../services/settings-effects.ts'
import { registerClipMediaScheme } from '../../capture/sources/clip-media-scheme.ts'
import { applyFastScreenshotCapture, isFastScreenshotCaptureActive } from '../../capture/folder-watchers.ts'
import { track } from '../../core/analytics.ts'
import { SIGN_IN_HOSTS } from '../../core/configuration.ts'
import {
  addCrashBreadcrumb,
  installCrashHandlers,
  recordError,
  setCrashReportingEnabled,
  startCrashSession,
} from '../../core/crash-reporting.ts'
import { openKeyringForAccount } from '../../core/keyring.ts'
import { getSettings, updateSettings } from '../../core/settings-store.ts'
import { getBackupRestoredAt } from '../../core/sync-progress.ts'
import { startBackupSchedule } from '../../library/upkeep/backups.ts'
import { answerLaunches, installLifeCycle, type Running } from './application-events.ts'
import { captureShelf } from './capture-mode.ts'
import type { CoreServices } from '../../services/core-services.ts'
import { createServices } from './create-services.ts'
import { wireEvents } from './event-wiring.ts'
import { followInstallation } from './follow-installation.ts'
import { armMaintenance, checkIntegrity } from './maintenance.ts'
import { serveClipMedia } from './media-service.ts'
import { checkLibrary, keepHistoryWithoutSettings, openLibrary } from './open-library.ts'
import { overlayConsoleLog } from '../../core/overlay-log.ts'
import { shownText } from '../../core/shown-text.ts'
import { captureReferralFromArgv, tryReferral } from '../../core/referral.ts'
import { reportShortcuts } from './shortcut-notices.ts'
import { tellStartFailed } from './start-failure.ts'
import { unlockLibrary } from './unlock-library.ts'
import { watchUnnoticedSleep } from './unnoticed-sleep.ts'

const DAY_MS = 24 * 3_600_000
const FIRST_SHOW_MS = 900
/** Between putting a backup in place and the start that it sets off. */
const RESTART_LIMIT_MS = 60_000
const SHORTCUT_CHECK_MS = 5000
const KEYRING_CHECK_MS = 30_000
/** The shelf is drawn first. */
const TIDY_AFTER_MS = 3000

/** The whole life of one launch; a second one of the same user only shows the first one's shelf. */
export async function launch(desktop: Desktop, args = process.argv.slice(2)): Promise<void> {
  const { app, media } = desktop
  installCrashHandlers(app.info)
  privateFolder(appFolders().data)
  if (!(await app.lock(args))) return app.exit(0)
  const running: Running = { timers: [] }
  registerClipMediaScheme(media)
  installLifeCycle(desktop, running)
  const checked = checkLibrary(getSettings().databasePath) // The desktop takes some tenths of a second.
  checked.catch(() => {}) // `openLibrary` awaits it and reports the failure.
  await app.ready()
  overlayConsoleLog('step: whenReady entered')
  try {
    await startUp(desktop, running, args, checked)
  } catch (error) {
    const record = (failure: unknown) => recordError('startup', failure, { fatal: true, process: 'desktop-main' })
    record(error)
    // Some damage shows only when the library is used.
    if (running.library) await checkIntegrity({ desktop, library: running.library }).catch(record)
    // Half a program would do nothing but keep the next start from happening.
    await tellStartFailed(desktop, `Something went wrong while it started.\n\n${shownText(error, String(error))}`)
    app.quit()
  }
}

async function startUp(
  desktop: Desktop,
  running: Running,
  args: readonly string[],
  checked: ReturnType<typeof checkLibrary>,
): Promise<void> {
  const { app, windows } = desktop
  await prepare(desktop, args)
  const bridge = startBridge(desktop)
  windows.setPageRules({
    popupHosts: SIGN_IN_HOSTS,
    permissions: ['clipboard-read', 'clipboard-sanitized-write', 'notifications', 'media'],
  })

  await checked.catch(() => {}) // The key is tried on what the check has left there.
  if (!(await unlockLibrary(desktop, bridge))) return app.quit()
  const library = await openLibrary(desktop, getSettings().databasePath, checked)
  if (!library) return app.quit()
  keepHistoryWithoutSettings(desktop, library)
  const settings = getSettings()
  running.library = library
  const services = Object.assign(running, createServices(desktop, bridge, library))
  running.timers.push(startBackupSchedule(library))

  const pushes = wireEvents(services)
  running.timers.push(() => pushes.stop())
  startCapture(services, settings)
  startServices(services, settings)
  const changes = answerPages(services, bridge, settings)
  if (process.env.VELLUMATE_CAPTURE) {
    const window = services.overlay.ensureOverlayWindow()
    console.log(`CAPTURE_SAVED:${window && (await captureShelf(window, services.events))}`)
    return app.quit()
  }

  const opening = await takeShortcuts(services, settings)
  // Hidden, so that the first summon finds it painted. The desktop is busy with it for a while: the keys come first.
  services.overlay.ensureOverlayWindow()
  const sinceRestored = Math.abs(Date.now() - getBackupRestoredAt())
  if (!settings.hasOnboarded || sinceRestored < RESTART_LIMIT_MS) showShelfSoon(services)
  running.timers.push(armMaintenance(services))
  keepOpenAtLogin(desktop).catch((error: Error) => console.warn('[startup] no log-in item kept:', error.message))
  services.syncTrayVisibility(getSettings().showTrayIcon)
  running.timers.push(watchSystem(services), changes.watchFile())
  const isInUse = () => services.overlay.isOverlayVisible() || services.settingsWindow.getSettingsWindow() !== null
  if (app.info.isPackaged) running.timers.push(followInstallation(app, isInUse))
  answerLaunches(desktop, services)
  overlayConsoleLog('step: ready')
  // Heard by the script that starts it in a terminal.
  process.send?.(`Vellumate is running. ${opening}`)
  const tidying = setTimeout(() => tidyLibrary(services), TIDY_AFTER_MS)
  // It may run for months.
  const tidyingAgain = setInterval(() => tidyKeptFiles(services), DAY_MS)
  running.timers.push(() => {
    clearTimeout(tidying)
    clearInterval(tidyingAgain)
  })
}

/** Everything before the library: pages, media, crash record. */
async function prepare(desktop: Desktop, args: readonly string[]): Promise<void> {
  const { app } = desktop
  tryReferral(() => captureReferralFromArgv(args))
  app.hideDock()
  app.keepRunning()
  void track({ type: 'app_launch' })
  await startRendererServer()
  serveClipMedia(desktop)
  overlayConsoleLog('step: renderer server ready')

  const settings = getSettings()
  setCrashReportingEnabled(settings.sendCrashReports)
  startCrashSession()
  overlayConsoleLog('step: crash session started')
  addCrashBreadcrumb('app', 'renderer_server_ready')
}

/** What older runs and versions have left to do in the library; all of it goes on in the background. */
function tidyLibrary({ library, events, syncEngine }: CoreServices): void {
  library.finishChanges().then(
    (count) => count > 0 && events.toEveryWindow('clipboard:refresh'),
    (error: Error) => overlayConsoleLog(`an unfinished change waits for the next start: ${error.message}`),
  )
  library.purgeExpiredDeletedLocal().then(
    (purged) => purged.length > 0 && overlayConsoleLog(`purged ${purged.length} expired trash items`),
    (error: Error) => overlayConsoleLog(`trash purge failed: ${error.message}`),
  )
  library.retryFailedThumbnails().catch((error: Error) => console.warn('[thumbnails] not tried again:', error.message))
  library.backfillProvenance(() => library.backfillSearchContext())
  tidyKeptFiles({ syncEngine })
}

/** Removes the copies of files whose clips have been erased. */
function tidyKeptFiles({ syncEngine }: Pick<CoreServices, 'syncEngine'>): void {
  syncEngine.cleanupManagedAssets().catch((error: Error) => console.warn('[assets] not tidied:', error.message))
}

function startCapture(services: CoreServices, settings: AppSettings): void {
  const { monitor, screenshotWatcher, screenRecordingWatcher } = services
  const setAt = legacyRetentionSetAt(settings)
  if (setAt) updateSettings({ historyRetentionSetAt: setAt })
  configureMonitor(monitor, settings)
  monitor.start()
  void monitor.runRetention()
  // Whatever is older than this run, an earlier one has left.
  monitor.reconcileStuckFileTransfers(process.uptime() * 1000).then(
    (count) => count > 0 && overlayConsoleLog(`reconciled ${count} stuck file transfer(s)`),
    (error: Error) => overlayConsoleLog(`file-transfer reconciliation failed: ${error.message}`),
  )

  screenshotWatcher.setEnabled(settings.captureMacScreenshots)
  void screenshotWatcher.start()
  screenRecordingWatcher.setEnabled(settings.captureScreenRecordings)
  void screenRecordingWatcher.start()
  if (settings.fastScreenshotCapture)
    void isFastScreenshotCaptureActive().then((active) => (active ? undefined : applyFastScreenshotCapture(true)))
}

function startServices({ desktop, embeddingService, syncEngine, updates }: CoreServices, settings: AppSettings): void {
  void openKeyringForAccount(desktop.secrets).then(() => syncEngine.restoreAccount())
  if (settings.checkForUpdatesAutomatically) updates.startUpdateChecker()

  startSearchByMeaning({ embeddingService }, settings)
}

/** From now on there can be windows. */
function answerPages(services: CoreServices, bridge: Bridge, settings: AppSettings): SettingsChanges {
  const { desktop, monitor, overlay, settingsWindow, shortcuts, tray, expansion } = services
  settingsWindow.applyNativeTheme(settings.theme)
  settingsWindow.configureSettingsWindow(loadRendererRoute, () => void shortcuts.resumeAllShortcuts())
  const changes = createSettingsChanges(services)
  registerIpcHandlers(bridge, services, changes)
  tray.setTrayCaptureHandlers({
    pause: (until) => void changes.applyCapturePause(until),
    resume: () => void changes.applyCapturePause(0),
    keep: async () => {
      const answer = await monitor.keepCurrent()
      if (!answer.ok && desktop.dialogs.noticesSupported)
        void desktop.dialogs.notify({ title: 'Vellumate — nothing was kept', body: answer.error })
    },
  })
  expansion.syncTextExpansion()

  overlay.setOverlayWindowProvider(() => {
    const window = overlay.createOverlayWindow(getSettings())
    settingsWindow.attachSettingsShortcut(window, { beforeOpen: () => overlay.hideOverlay() })
    void loadWindow(window)
    return window
  })
  return changes
}

async function takeShortcuts(services: CoreServices, settings: AppSettings): Promise<string> {
  const { events, shortcuts, foregroundPaste, pasteQueue } = services
  shortcuts.setQuickPasteSlotHandler((slot) => void foregroundPaste.performQuickPaste(slot))
  shortcuts.setPasteQueueNextHandler(
    () => void pasteQueue.performPasteQueueNext().then((state) => events.toOverlay('queue:updated', state)),
  )
  return reportShortcuts(services, settings, await shortcuts.registerAllShortcuts(settings))
}

/** With the first steps still to do, or the backup that was just restored; other starts stay in the background. */
function showShelfSoon({ overlay }: CoreServices): void {
  setTimeout(() => void overlay.showOverlay(getSettings()), FIRST_SHOW_MS)
}

/** Sleep, locks and new displays take shortcuts, connections and secrets away. */
function watchSystem({ desktop, shortcuts, syncEngine, updates }: CoreServices): () => void {
  const { screen, secrets } = desktop
  const repair = () => void shortcuts.reregisterShortcutIfLost()
  const wake = () => {
    repair()
    // The account's credential may be readable only now.
    void openKeyringForAccount(secrets).then(() => syncEngine.connectivityRestored())
    updates.requestBackgroundUpdateCheck()
  }
  screen.on('resume', wake)
  screen.on('unlock', wake)
  screen.on('displays-changed', repair)
  const stopWatchingSleep = watchUnnoticedSleep(wake)
  const timer = setInterval(repair, SHORTCUT_CHECK_MS)
  const keyringTimer = setInterval(() => {
    if (secrets.available) return
    void openKeyringForAccount(secrets).then(() => secrets.available && syncEngine.connectivityRestored())
  }, KEYRING_CHECK_MS)
  return () => {
    clearInterval(timer)
    clearInterval(keyringTimer)
    stopWatchingSleep()
  }
}

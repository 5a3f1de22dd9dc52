/** What a changed setting means to the services that run. */
import { startSearchByMeaning } from './search-by-meaning.ts'
import { isCaptureMode } from '../../packages/shared/capture-policy.ts'
import type { AppSettings } from '../../packages/shared/app-settings.ts'
import type { ClipboardMonitor } from '../capture/clipboard-monitor.ts'
import { applyFastScreenshotCapture } from '../capture/folder-watchers.ts'
import { setCrashReportingEnabled } from '../core/crash-reporting.ts'
import { imageCaptioner } from '../library/ai/image-captioner.ts'
import { searchContextEnricher } from '../library/ai/search-context-enricher.ts'
import type { CoreServices } from './core-services.ts'

/** Makes capture follow the settings, all of them: to be called at start and after any change. */
export function configureMonitor(monitor: ClipboardMonitor, settings: AppSettings): void {
  const { captureMode, capturePausedUntil, historyRetentionDays, historyRetentionCount } = settings
  monitor.setRetention({ maxDays: historyRetentionDays, maxCount: historyRetentionCount })
  monitor.setMaxItemBytes(settings.maxItemBytes)
  monitor.setDetectSensitiveContent(settings.detectSensitiveContent)
  monitor.setPersistSensitiveContent(settings.persistSensitiveContent)
  monitor.setCapturePolicy({
    mode: isCaptureMode(captureMode) ? captureMode : undefined,
    pausedUntil: capturePausedUntil,
  })
  monitor.setAiEnabled(settings.aiEnabled)
  monitor.setAiImageCaptions(settings.aiImageCaptions)
  monitor.setLinkPreviews(settings.linkPreviews)
  monitor.setIgnoreSettings({
    apps: settings.ignoredApplications,
    fileTypes: settings.ignoredFileTypes,
    formats: settings.ignoredClipboardFormats,
    passwordManagers: settings.ignorePasswordManagers,
    websiteCaptureMode: settings.websiteCaptureMode,
    blockedWebsites: settings.blockedWebsites,
    allowedWebsites: settings.allowedWebsites,
  })
}

/** Gives the account the user's latest choice of how long the history is kept. */
export function pushRetentionToCloud({ syncEngine }: Pick<CoreServices, 'syncEngine'>, settings: AppSettings): void {
  const { historyRetentionDays: maxDays, historyRetentionCount: maxCount, historyRetentionSetAt: setAt } = settings
  if (setAt) void syncEngine.pushRetentionConfig({ maxDays, maxCount, setAt })
}

interface Effect {
  of: readonly (keyof AppSettings)[]
  apply(services: CoreServices, settings: AppSettings): unknown
}

const EFFECTS: readonly Effect[] = [
  {
    of: [
      'globalShortcut',
      'quickPasteEnabled',
      'quickPasteAcceleratorPrefix',
      'pasteQueueEnabled',
      'pasteQueueAccelerator',
    ],
    apply: ({ shortcuts }, settings) => shortcuts.registerAllShortcuts(settings),
  },
  {
    // The desktop's own window would take the keyboard from the first steps.
    of: ['hasOnboarded'],
    apply: ({ desktop }, { hasOnboarded }) => desktop.shortcuts.settle(hasOnboarded),
  },
  {
    // Set whenever the history is to be kept for another time than before.
    of: ['historyRetentionSetAt'],
    apply(services, settings) {
      void services.monitor.runRetention()
      pushRetentionToCloud(services, settings)
    },
  },
  {
    of: ['aiEnabled', 'aiImageCaptions'],
    apply: (_services, { aiEnabled, aiImageCaptions }) => imageCaptioner.nudge(aiEnabled && aiImageCaptions),
  },
  { of: ['aiEnabled'], apply: (_services, { aiEnabled }) => searchContextEnricher.nudge(aiEnabled) },
  { of: ['smartSearchEnabled'], apply: startSearchByMeaning },
  { of: ['osTextExpansion'], apply: ({ expansion }) => expansion.syncTextExpansion() },
  {
    of: ['websiteCaptureMode', 'blockedWebsites', 'allowedWebsites'],
    apply: ({ syncEngine }) => void syncEngine.pushCaptureRulesConfig(),
  },
  {
    of: ['shelfLayout', 'shelfSide', 'shelfSizePercent', 'cardSize', 'windowWidth', 'windowHeight'],
    apply: ({ overlay }, settings) => overlay.repositionShelf(settings),
  },
  {
    of: ['cloudSyncEnabled'],
    apply({ syncEngine }, { cloudSyncEnabled }) {
      if (cloudSyncEnabled) void syncEngine.enable()
      else syncEngine.disable()
    },
  },
  {
    of: ['captureMacScreenshots'],
    apply: ({ screenshotWatcher }, settings) => screenshotWatcher.setEnabled(settings.captureMacScreenshots),
  },
  {
    of: ['captureScreenRecordings'],
    apply: ({ screenRecordingWatcher }, settings) =>
      screenRecordingWatcher.setEnabled(settings.captureScreenRecordings),
  },
  {
    of: ['fastScreenshotCapture'],
    apply: (_services, settings) => void applyFastScreenshotCapture(settings.fastScreenshotCapture),
  },
  { of: ['sendCrashReports'], apply: (_services, settings) => setCrashReportingEnabled(settings.sendCrashReports) },
  {
    of: ['checkForUpdatesAutomatically'],
    apply: ({ updates }, { checkForUpdatesAutomatically }) =>
      checkForUpdatesAutomatically ? updates.startUpdateChecker() : updates.stopUpdateChecker(),
  },
  { of: ['showTrayIcon'], apply: ({ syncTrayVisibility }, settings) => syncTrayVisibility(settings.showTrayIcon) },
  { of: ['theme'], apply: ({ settingsWindow }, settings) => settingsWindow.applyNativeTheme(settings.theme) },
]

/** Brings every service up to date whose settings are among the keys. One that fails does not hold up the others. */
export async function applySettings(
  services: CoreServices,
  keys: readonly string[],
  settings: AppSettings,
): Promise<void> {
  configureMonitor(services.monitor, settings)
  for (const { of, apply } of EFFECTS) {
    if (!of.some((key) => keys.includes(key))) continue
    try {
      await apply(services, settings)
    } catch (error) {
      console.error(`[settings] ${of[0]} was stored but could not be applied:`, error)
    }
  }
}

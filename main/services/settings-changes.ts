import { watch } from 'node:fs'
import { isSettingValue, type AppSettings } from '../../packages/shared/app-settings.ts'
import { CAPTURE_PAUSE_UNTIL_RESUME, isCapturePaused } from '../../packages/shared/capture-policy.ts'
import { retentionPatchChanges, retentionResetPatch, sanitizeRetentionPatch } from '../../packages/shared/retention.ts'
import { normalizeWebsiteDomain, websiteMatchesDomain } from '../../packages/shared/website-rules.ts'
import { appFolders } from '../../platform/folders.ts'
import { Limiter } from '../core/limiter.ts'
import { getSettings, resetSettings, takeOutsideChanges, updateSettings } from '../core/settings-store.ts'
import type { CoreServices } from './core-services.ts'
import { setOpenAtLogin } from './open-at-login.ts'
import { applySettings } from './settings-effects.ts'
import { createSettingsTracking } from './settings-tracking.ts'

/** A timer takes no longer delay. */
const MAX_TIMER_MS = 2 ** 31 - 1
/** An editor may write a file in several steps. */
const FILE_SETTLES_MS = 300

export interface SettingsChanges {
  /** Stores a page's choices and makes the running services follow them. */
  update(request: Partial<AppSettings>): Promise<AppSettings>
  /** Back to the defaults, except for how long the history is kept. */
  reset(): Promise<AppSettings>
  /** Pauses capture until a time, or until it is resumed; 0 resumes it. */
  applyCapturePause(until: number): Promise<AppSettings>
  /** Ends a timed pause when its time has come, also one from an earlier run. */
  scheduleCapturePauseExpiry(until: number): void
  /** Stops keeping copies from a website; moves the clip that gave rise to it to Recently Deleted. */
  blockWebsiteDomain(domain: string, clipId?: string): Promise<AppSettings>
  /** Applies what somebody changes in the settings' file while the program runs; returns how to stop. */
  watchFile(): () => void
  /** Tells every window and the tray. */
  broadcastSettings(settings?: AppSettings): void
}

/** The settings of a request that can be stored: existing ones, with values of their kind. */
function readRequest(request: Partial<AppSettings>): Partial<AppSettings> {
  const patch = Object.entries(sanitizeRetentionPatch(request))
  return Object.fromEntries(patch.filter(([key, value]) => isSettingValue(key, value)))
}

/** The one road by which settings change while the program runs. Changes are carried out one after another. */
export function createSettingsChanges(services: CoreServices): SettingsChanges {
  const { desktop, events, library, syncEngine, tray } = services
  const trackChanges = createSettingsTracking()
  const turns = new Limiter(1)
  let pauseExpiryTimer: NodeJS.Timeout | undefined

  function broadcastSettings(settings = getSettings()): void {
    events.toEveryWindow('settings:changed', settings)
    tray.refreshTrayMenu()
  }

  function scheduleCapturePauseExpiry(until: number): void {
    clearTimeout(pauseExpiryTimer)
    if (until === CAPTURE_PAUSE_UNTIL_RESUME || !isCapturePaused(until)) return
    pauseExpiryTimer = setTimeout(
      () => {
        if (isCapturePaused(until)) scheduleCapturePauseExpiry(until)
        else void applyCapturePause(0)
      },
      Math.min(until - Date.now(), MAX_TIMER_MS),
    )
  }

  async function follow(keys: readonly string[], settings: AppSettings): Promise<AppSettings> {
    await applySettings(services, keys, settings)
    if (keys.includes('capturePausedUntil')) scheduleCapturePauseExpiry(settings.capturePausedUntil)
    broadcastSettings(settings)
    return settings
  }

  async function update(request: Partial<AppSettings>): Promise<AppSettings> {
    const partial = readRequest(request)
    const before = getSettings()
    const retentionChanges = retentionPatchChanges(before, partial)
    const isShelfNew = ['shelfLayout', 'shelfSizePercent', 'cardSize'].some((key) => key in partial)
    const isAiSwitched = partial.aiEnabled !== undefined && partial.aiEnabled !== before.aiEnabled
    const patch = {
      // Without AI no picture is described, and who turns it on again has agreed to that only if it is asked for too.
      ...(isAiSwitched && { aiImageCaptions: false }),
      ...partial,
      ...(retentionChanges && { historyRetentionSetAt: Date.now() }),
      ...(isShelfNew && { windowWidth: 0, windowHeight: 0 }),
    }
    const settings = updateSettings(patch)
    trackChanges(before, partial)
    return follow(Object.keys(patch), settings)
  }

  async function reset(): Promise<AppSettings> {
    const before = getSettings()
    resetSettings()
    const runOnStartup = await setOpenAtLogin(desktop, getSettings().runOnStartup)
    const settings = updateSettings({ ...(retentionResetPatch(before) as Partial<AppSettings>), runOnStartup })
    const changed = Object.keys(settings).filter(
      (key) => JSON.stringify(settings[key as never]) !== JSON.stringify(before[key as never]),
    )
    // Another program may have taken our keys, or the system its own look: a reset sets these right in any case.
    return follow([...changed, 'globalShortcut', 'theme'], settings)
  }

  async function takeOver(): Promise<void> {
    const keys = takeOutsideChanges()
    if (keys.length === 0) return
    if (keys.includes('runOnStartup')) await setOpenAtLogin(desktop, getSettings().runOnStartup)
    await follow(keys, getSettings())
  }

  function watchFile(): () => void {
    takeOutsideChanges()
    let timer: NodeJS.Timeout | undefined
    const hear = (_event: string, name: string | null) => {
      if (name !== 'settings.json') return
      clearTimeout(timer)
      timer = setTimeout(() => void turns.run(takeOver), FILE_SETTLES_MS)
    }
    try {
      const watcher = watch(appFolders().data, hear).on('error', () => watcher.close())
      return () => {
        clearTimeout(timer)
        watcher.close()
      }
    } catch (error) {
      console.warn('[settings] changes of the file count from the next start:', (error as Error).message)
      return () => {}
    }
  }

  const applyCapturePause = (until: number) =>
    turns.run(() => follow(['capturePausedUntil'], updateSettings({ capturePausedUntil: until })))

  async function blockWebsiteDomain(typed: string, clipId?: string): Promise<AppSettings> {
    const domain = normalizeWebsiteDomain(typed)
    const { websiteCaptureMode, allowedWebsites, blockedWebsites } = getSettings()
    if (!domain) return getSettings()
    const covers = (rule: string) => websiteMatchesDomain(domain, rule)
    const stillAllowed = allowedWebsites.filter((rule) => !covers(rule))
    const blocked = { blockedWebsites: [...blockedWebsites, ...(blockedWebsites.some(covers) ? [] : [domain])] }
    const settings = updateSettings(
      websiteCaptureMode !== 'allowlist'
        ? blocked
        : stillAllowed.length > 0
          ? { allowedWebsites: stillAllowed }
          : // An empty list would let every site in, this one too.
            { websiteCaptureMode: 'blocklist', allowedWebsites: [], ...blocked },
    )
    if (clipId) {
      const hash = library.getHashForId(clipId)
      library.softDeleteItem(clipId)
      if (hash) void syncEngine.deleteItem({ id: clipId, hash })
      events.toOverlay('clipboard:deleted', [clipId])
    }
    return follow(['blockedWebsites'], settings)
  }

  return {
    update: (request) => turns.run(() => update(request)),
    reset: () => turns.run(reset),
    applyCapturePause,
    scheduleCapturePauseExpiry,
    blockWebsiteDomain: (domain, clipId) => turns.run(() => blockWebsiteDomain(domain, clipId)),
    watchFile,
    broadcastSettings,
  }
}

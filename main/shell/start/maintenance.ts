/** Work that can wait until the program is up: repairs, checks and what an update leaves to say. */
import { join } from 'node:path'
import { APP_VERSION } from '../../../packages/shared/app-constants.ts'
import { versionGte } from '../../../packages/shared/compare-versions.ts'
import { markCrashSessionClean } from '../../core/crash-reporting.ts'
import { getSettings } from '../../core/settings-store.ts'
import { runBackgroundIntegrityCheck } from '../../library/upkeep/database-health.ts'
import type { CoreServices } from '../../services/core-services.ts'
import { isDone, markDone, readMarker } from './one-time-tasks.ts'
import { overlayConsoleLog } from '../../core/overlay-log.ts'

const MAINTENANCE_AFTER_MS = 15_000
const DECRYPTION_PROBE_AFTER_MS = 20_000
const DEFLATE_AFTER_MS = 2500
const COLLAPSE_AFTER_MS = 4000
const UPDATE_SHOWN_AFTER_MS = 900
const RECENT_IMAGES = 150
/** Fewer rows than this say nothing about the key. */
const MIN_PROBED = 10

const VACUUMED = join('vellumate-images', '.vacuumed')
const DEFLATED = 'timeline-local-deflate-v1.done'
const COLLAPSED = 'image-dhash-collapse-v1.done'
const LAST_VERSION = 'last-run-version'

type Services = Pick<CoreServices, 'desktop' | 'library' | 'events' | 'overlay' | 'syncEngine'>

/** Tells the next start to explain a restart that the user did not ask for. */
export const RESTORED_NOTICE = 'library-restored.notice'

/** What became of a damaged library. */
export type Restoration = 'restored' | 'saved' | 'unrecoverable'

export const restorationOf = (path: string, restoredFrom?: string): Restoration =>
  restoredFrom === path ? 'saved' : restoredFrom ? 'restored' : 'unrecoverable'

/** Looks for damage inside the library; where there is any, the program restarts with the newest whole backup. */
export async function checkIntegrity({ desktop, library }: Pick<Services, 'desktop' | 'library'>): Promise<void> {
  const isSound = await runBackgroundIntegrityCheck(library.path, ({ restoredFrom, isRepaired }) => {
    const outcome = isRepaired ? 'the search index is rebuilt' : `restored from ${restoredFrom ?? 'none'}`
    overlayConsoleLog(`background integrity check FAILED; ${outcome} — relaunching`)
    if (!isRepaired) markDone(RESTORED_NOTICE, restorationOf(library.path, restoredFrom))
    markCrashSessionClean()
    desktop.app.relaunch()
    desktop.app.exit(0)
  })
  if (isSound) overlayConsoleLog('background integrity check: ok')
}

function offloadImages({ library }: Services): void {
  const compact = () => {
    if (isDone(VACUUMED) || !library.vacuum()) return
    markDone(VACUUMED)
    overlayConsoleLog('post-migration VACUUM complete')
  }
  library.migrateImagesToDisk((done, total) => {
    if (done > 0) overlayConsoleLog(`image offload migration: ${done}/${total} rows moved to disk`)
    if (done === total) setImmediate(compact)
  })
}

/** Nothing is moved within a library that may be damaged: the check comes first. */
async function runDeferredMaintenance(services: Services): Promise<void> {
  await checkIntegrity(services).catch((error: Error) =>
    console.warn('[db-durability] the library was not checked:', error.message),
  )
  offloadImages(services)
}

function probeDecryption({ desktop, library }: Services): void {
  const { sampled, failed } = library.probeDecryptHealth()
  if (sampled < MIN_PROBED || failed * 2 <= sampled) return
  void desktop.dialogs.messageBox({
    type: 'warning',
    title: 'Vellumate encryption issue',
    message: 'Clipboard history can’t be decrypted',
    detail:
      'This device’s encryption key no longer matches your stored history (this can happen after an OS reinstall or keychain reset). New clips work normally. If you use cloud sync, use Settings → Sync → Re-sync to re-download your history; otherwise the affected local clips are unreadable.',
    buttons: ['OK'],
  })
}

async function deflateTimeline({ library, events }: Services): Promise<void> {
  if (isDone(DEFLATED)) return
  const changed = await library.deflateInflatedUpdatedAt()
  markDone(DEFLATED, `${Date.now()}\n${changed}\n`)
  overlayConsoleLog(`timeline local deflate: rewrote ${changed} inflated updated_at stamps`)
  if (changed > 0) events.toOverlay('clipboard:refresh')
}

async function collapseDuplicates({ library, events, syncEngine }: Services): Promise<void> {
  if (isDone(COLLAPSED)) return
  const rehashed = await library.rehashRecentImageDupKeys(RECENT_IMAGES)
  await library.dedupImages((removed) => {
    markDone(COLLAPSED, `${Date.now()}\n`)
    overlayConsoleLog(`image dhash collapse: rehashed=${rehashed} removed=${removed.length}`)
    if (removed.length === 0) return
    events.toOverlay('clipboard:refresh')
    if (getSettings().cloudSyncEnabled) void syncEngine.deleteItems(removed)
  })
}

/** The web engine draws what strangers made, and its faults become known: each half year's series is replaced soon. */
const ENGINE_SERVES_MS = 2 * 365 * 24 * 3_600_000
const ENGINE_WARNED = 'old-engine.notice'

/** Whether a WebKitGTK such as "2.50.6" is of a series that began years ago: 2.50 did in September 2025, 2.52 six months later. */
export function isEngineOutdated(version: string | undefined, now = Date.now()): boolean {
  const series = /^2\.(\d+)/.exec(version ?? '')?.[1]
  return series !== undefined && now - Date.UTC(2025, 8 + (Number(series) - 50) * 3) > ENGINE_SERVES_MS
}

/** Once for each version. */
function warnOfOldEngine({ desktop }: Services): void {
  const { webkit } = desktop.app.info.versions
  if (!webkit || !isEngineOutdated(webkit) || readMarker(ENGINE_WARNED) === webkit) return
  markDone(ENGINE_WARNED, webkit)
  const body = `Your system's web engine, WebKitGTK ${webkit}, is years old and has known security holes. Please update your system.`
  console.warn(`[startup] ${body}`)
  if (desktop.dialogs.noticesSupported) void desktop.dialogs.notify({ title: 'Vellumate', body })
}

/** After an update the shelf shows itself once, with the news. */
function welcomeNewVersion({ overlay, events }: Services, later: (ms: number, act: () => void) => void): void {
  const before = readMarker(LAST_VERSION)
  markDone(LAST_VERSION, APP_VERSION)
  if (!before || before === APP_VERSION || !versionGte(APP_VERSION, before)) return
  const tell = () => events.toOverlay('update:justUpdated', APP_VERSION)
  later(UPDATE_SHOWN_AFTER_MS, () => {
    void overlay.showOverlay(getSettings())
    const window = overlay.getOverlayWindow()
    if (window?.isLoading) window.once('page-loaded', () => later(1500, tell))
    else later(2500, tell)
  })
}

/** Arms everything that waits; returns how to disarm it, so that nothing meets a closed library. */
export function armMaintenance(services: Services): () => void {
  const timers = new Set<NodeJS.Timeout>()
  const later = (ms: number, act: () => unknown, task = 'deferred task') => {
    const timer = setTimeout(async () => {
      timers.delete(timer)
      try {
        await act()
      } catch (error) {
        overlayConsoleLog(`${task} failed: ${(error as Error).message}`)
      }
    }, ms)
    timers.add(timer)
  }
  later(MAINTENANCE_AFTER_MS, () => runDeferredMaintenance(services), 'image offload migration')
  later(DECRYPTION_PROBE_AFTER_MS, () => probeDecryption(services), 'decryption probe')
  later(DEFLATE_AFTER_MS, () => deflateTimeline(services), 'timeline local deflate')
  later(COLLAPSE_AFTER_MS, () => collapseDuplicates(services), 'image dhash collapse')
  later(MAINTENANCE_AFTER_MS, () => warnOfOldEngine(services), 'engine check')
  welcomeNewVersion(services, later)
  return () => {
    for (const timer of timers) clearTimeout(timer)
  }
}

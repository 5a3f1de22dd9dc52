import { dirname } from 'node:path'
import { appFolders } from '../../../platform/folders.ts'
import { addCrashBreadcrumb, recordError } from '../../core/crash-reporting.ts'
import { howSettingsWereFound, keepHistoryUntilChosen } from '../../core/settings-store.ts'
import { forgetPullCursors } from '../../core/sync-progress.ts'
import { ClipboardDatabase, libraryPath } from '../../library/clipboard-database.ts'
import {
  type DatabaseHealthResult,
  ensureDatabaseHealthy,
  isNativeModuleLoadError,
  nativeSqliteLoadUserMessage,
  repairWithoutIndex,
  runBackgroundIntegrityCheck,
} from '../../library/upkeep/database-health.ts'
import { shownText } from '../../core/shown-text.ts'
import { isDiskFull, removeUnfinishedFiles } from '../../core/whole-files.ts'
import type { Desktop } from '../../../platform/desktop.ts'
import { RESTORED_NOTICE, restorationOf, type Restoration } from './maintenance.ts'
import { clearMarker, readMarker } from './one-time-tasks.ts'
import { overlayConsoleLog } from '../../core/overlay-log.ts'
import { tellStartFailed } from './start-failure.ts'

const WHAT_HAPPENED: Record<Restoration, string> = {
  restored:
    'Your clipboard database had an integrity problem. Vellumate restored the most recent daily backup automatically — at most the last day of local-only clips may be missing. Synced clips re-download automatically.',
  saved:
    'Your clipboard database was damaged and there was no local backup. Vellumate saved every clip that could still be read. The damaged file was preserved next to the database. If you use cloud sync, missing clips will re-download automatically.',
  unrecoverable:
    'Your clipboard database was corrupted and no local backup was usable, so Vellumate started fresh. The damaged file was preserved next to the database. If you use cloud sync, your history will re-download automatically.',
}

const DISK_FULL =
  'The disk with your clipboard library is full. Your library is as it was: free some space, then start Vellumate again.'
const SETTINGS_LOST =
  'The file with your settings was damaged, so they are back to the defaults. No clip is deleted for its age, and no usage is reported, until you choose otherwise. Please check in Settings which applications and websites are ignored, and how long your history is kept.'
const LIBRARY_FOUND =
  'This computer has a library, but no settings yet. No clip is deleted for its age until you choose in Settings how long your history is kept.'

/** The usual limits would delete clips that the user wanted to keep, before anybody could say so. */
export function keepHistoryWithoutSettings({ dialogs }: Pick<Desktop, 'dialogs'>, library: ClipboardDatabase): void {
  const found = howSettingsWereFound()
  if (found === 'kept' || (found === 'none' && library.countActiveItems() === 0)) return
  overlayConsoleLog(`step: settings ${found}; every clip is kept until the user chooses`)
  if (found === 'none') keepHistoryUntilChosen()
  void dialogs.messageBox({
    type: 'warning',
    title: 'Vellumate settings',
    message: found === 'lost' ? 'Your settings could not be read' : 'Your clips are all kept',
    detail: found === 'lost' ? SETTINGS_LOST : LIBRARY_FOUND,
    buttons: ['OK'],
  })
}

const FOLDER_REFUSED = (folder: string) =>
  `Vellumate can’t write into the folder with your clipboard library, ${folder}. Your library is as it was: make the folder writable, then start Vellumate again.`
const isRefused = (error: unknown) =>
  /^(?:SQLITE_(?:CANTOPEN|READONLY|PERM)|EACCES|EPERM|EROFS)/.test(String((error as { code?: unknown }).code))

async function reportOpenFailure(desktop: Desktop, path: string, error: unknown): Promise<void> {
  const text = error instanceof Error ? error.message : String(error)
  overlayConsoleLog(`step: database open FAILED: ${text}`)
  recordError('database_open', error, { fatal: true, process: 'desktop-main' })
  const message = isNativeModuleLoadError(error)
    ? nativeSqliteLoadUserMessage(error)
    : isDiskFull(error)
      ? DISK_FULL
      : isRefused(error)
        ? FOLDER_REFUSED(dirname(path))
        : `Could not open the clipboard database.\n\n${shownText(error, text)}`
  await tellStartFailed(desktop, message)
}

/** A file that looks well from outside can still be damaged where opening it first looks. */
async function openOrRestore(
  path: string,
  health: DatabaseHealthResult,
  open: () => ClipboardDatabase,
): Promise<ClipboardDatabase> {
  try {
    return open()
  } catch (error) {
    if (isNativeModuleLoadError(error)) throw error
    overlayConsoleLog(`step: database did not open (${(error as Error).message}); looking into it`)
    await runBackgroundIntegrityCheck(path, ({ restoredFrom, isRepaired }) => {
      if (!isRepaired) Object.assign(health, restoredFrom ? { restoredFrom } : { unrecoverable: true })
    })
    await ensureDatabaseHealthy(path)
    try {
      return open()
    } catch (error) {
      // The check ignores an index that only has to be rebuilt, which some damage to it prevents.
      if ((error as { code?: string }).code?.startsWith('SQLITE_CORRUPT') && (await repairWithoutIndex(path)))
        return open()
      throw error
    }
  }
}

/** Checks the library's file, and brings back the newest backup of a damaged one. */
export function checkLibrary(databasePath: string): Promise<DatabaseHealthResult> {
  removeUnfinishedFiles(appFolders().data)
  return ensureDatabaseHealthy(libraryPath(databasePath))
}

/** Opens the library once it is checked; null when it can't be opened. */
export async function openLibrary(
  desktop: Desktop,
  databasePath: string,
  checked = checkLibrary(databasePath),
): Promise<ClipboardDatabase | null> {
  const path = libraryPath(databasePath)
  let health: DatabaseHealthResult
  let library: ClipboardDatabase
  try {
    health = await checked
    library = await openOrRestore(path, health, () => new ClipboardDatabase(path, { secrets: desktop.secrets }))
  } catch (error) {
    await reportOpenFailure(desktop, path, error)
    return null
  }
  const restored = Boolean(health.restoredFrom)
  const unrecoverable = Boolean(health.unrecoverable)
  overlayConsoleLog(`step: db health check done (ok=${health.ok} restored=${restored} unrecoverable=${unrecoverable})`)
  overlayConsoleLog('step: database opened')
  addCrashBreadcrumb('database', restored ? 'restored_backup' : unrecoverable ? 'recovery_failed' : 'opened')

  // A check in the background that failed has reported it, restarted the program and left word.
  const earlier = readMarker(RESTORED_NOTICE)
  clearMarker(RESTORED_NOTICE)
  const restoration =
    restored || unrecoverable ? restorationOf(path, health.restoredFrom) : (earlier as Restoration | '')
  // Otherwise the account would send only what is new since the damage.
  if (restoration || library.getStats().totalItems === 0) forgetPullCursors()
  if (restoration) {
    void desktop.dialogs.messageBox({
      type: 'warning',
      title: 'Vellumate database recovered',
      message: 'Clipboard database recovered',
      detail: WHAT_HAPPENED[restoration],
      buttons: ['OK'],
    })
  }
  return library
}

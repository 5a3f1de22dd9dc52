import { mkdir } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { appFolders } from '../../platform/folders.ts'
import { markCrashSessionClean } from '../core/crash-reporting.ts'
import { getSettings, keepHistoryUntilChosen } from '../core/settings-store.ts'
import { noteRestoredBackup } from '../core/sync-progress.ts'
import { shownText } from '../core/shown-text.ts'
import { replaceLibrary } from '../library/upkeep/replace-library.ts'
import { configureMonitor } from '../services/settings-effects.ts'
import type { CoreServices } from '../services/core-services.ts'
import type { RequestHandlers } from './bridge-transport.ts'
import { readHistory, writeHistory } from './history-transfer.ts'

const JSON_FILES = [{ name: 'JSON', extensions: ['json'] }]
const SQLITE_FILES = [{ name: 'SQLite', extensions: ['db'] }]

const libraryPath = () => getSettings().databasePath || join(appFolders().data, 'vellumate.db')

type DataServices = Pick<
  CoreServices,
  'desktop' | 'library' | 'syncEngine' | 'monitor' | 'events' | 'tray' | 'embeddingService' | 'expansion'
>

export function dataHandlers(services: DataServices) {
  const { desktop, library, syncEngine, monitor, events, tray, embeddingService, expansion } = services
  const { app, dialogs } = desktop

  /** The program restarts with the library that is there now. */
  function restart(): never {
    markCrashSessionClean()
    app.relaunch()
    return app.exit(0)
  }

  return {
    'data:export': async (asking) => {
      const defaultPath = join(appFolders().documents, 'vellumate-export.json')
      const path = await dialogs.saveFile(
        { title: 'Export Clipboard History', defaultPath, filters: JSON_FILES },
        asking,
      )
      if (!path) return null
      await writeHistory(path, library.historyToWrite())
      return path
    },
    'data:import': async (asking) => {
      const path = await dialogs.openFile({ title: 'Import Clipboard History', filters: JSON_FILES }, asking)
      if (!path) return null
      const read = await library.importHistory(() => readHistory(path))
      const { historyRetentionDays: maxDays, historyRetentionCount: maxCount } = getSettings()
      // What was just brought back would go with the next copy.
      if ((await library.countRetentionCandidates({ maxDays, maxCount })) > 0) {
        keepHistoryUntilChosen()
        configureMonitor(monitor, getSettings())
        events.toEveryWindow('settings:changed', getSettings())
      }
      events.toEveryWindow('clipboard:refresh')
      events.toEveryWindow('collections:updated')
      events.toEveryWindow('snippets:updated')
      expansion.syncTextExpansion()
      tray.refreshTrayMenu()
      embeddingService.scheduleIndex()
      void syncEngine.uploadImported()
      return read
    },
    'data:backup': async (asking) => {
      const defaultPath = join(appFolders().documents, 'vellumate-backup.db')
      const path = await dialogs.saveFile({ title: 'Back Up Library', defaultPath, filters: SQLITE_FILES }, asking)
      if (!path) return null
      // A copy put there would cut the open library off from its file.
      if (resolve(path) === resolve(libraryPath())) throw new Error('This is the library itself. Choose another file.')
      await library.backup(path, { withFiles: true })
      return path
    },
    'data:restore': async (asking) => {
      const backup = await dialogs.openFile({ title: 'Restore Library Backup', filters: SQLITE_FILES }, asking)
      if (!backup) return false as const
      await library.prepareRestore(backup)
      keepHistoryUntilChosen()

      // From here to the end nothing else runs, unless the swap fails.
      monitor.stop()
      library.close()
      try {
        noteRestoredBackup()
        replaceLibrary(library.path, 'replaced')
      } catch (error) {
        const reason = shownText(error, 'The file could not be put in place.')
        await dialogs.errorBox('Restore failed', `Vellumate restarts with the library that you had.\n\n${reason}`)
      }
      return restart()
    },
    'data:stats': () => library.getStats(),
    'data:openLogs': async () => {
      const folder = join(appFolders().data, 'logs')
      await mkdir(folder, { recursive: true })
      return dialogs.openPath(folder)
    },
  } satisfies Partial<RequestHandlers>
}

import { mkdirSync, readdirSync, renameSync, rmSync, statSync, utimesSync } from 'node:fs'
import { basename, join } from 'node:path'
import { appFolders } from '../../../platform/folders.ts'
import { freeBytes, removeUnfinishedFiles } from '../../core/whole-files.ts'
import type { ClipboardDatabase } from '../clipboard-database.ts'
import { examineWhole } from './database-probes.ts'

const BACKUP_DIR = 'backups'
const KEEP_BACKUPS = 7
const HOUR_MS = 3_600_000
const BACKUP_INTERVAL_MS = 24 * HOUR_MS
const FIRST_RUN_AFTER_MS = 90_000
/** Timers stand still while the computer sleeps: looking often finds the right hour also where it is used briefly. */
const LOOK_EVERY_MS = HOUR_MS / 6
/** After a copy that failed; each costs as much as one that succeeds. */
const RETRY_AFTER_MS = 6 * HOUR_MS

const backupFolder = () => join(appFolders().data, BACKUP_DIR)

/** The daily copies of the library, newest first: their names are times. */
export function listBackups(): string[] {
  const folder = backupFolder()
  try {
    return readdirSync(folder)
      .filter((name) => name.startsWith('vellumate-') && name.endsWith('.db'))
      .toSorted()
      .toReversed()
      .map((name) => join(folder, name))
  } catch {
    return [] // No copy was made yet.
  }
}

const pathFor = (time: number) =>
  join(backupFolder(), `vellumate-${new Date(time).toISOString().slice(0, 19).replaceAll(':', '-')}.db`)

/**
 * Copies of a day to come were made while the clock was ahead. Left so, they would pass for the newest, and none would be
 * made until then: they get the last places before now.
 */
function dateBack(now: number): void {
  const ahead = listBackups().filter((path) => basename(path) > basename(pathFor(now + BACKUP_INTERVAL_MS)))
  for (const [at, path] of ahead.entries()) {
    const earlier = pathFor(now - (at + 1) * 1000)
    try {
      renameSync(path, earlier)
      utimesSync(earlier, new Date(now), new Date(now - BACKUP_INTERVAL_MS))
    } catch (error) {
      console.warn(`[db-durability] a backup keeps its wrong date: ${(error as Error).message}`)
    }
  }
}

const isDue = (now: number) => {
  const [newest] = listBackups()
  return !newest || now - (statSync(newest, { throwIfNoEntry: false })?.mtimeMs ?? 0) >= BACKUP_INTERVAL_MS
}

/** Making a copy takes almost twice the library's size for some seconds: other programs would find the disk full. */
const hasRoom = (folder: string, library: ClipboardDatabase): boolean =>
  freeBytes(folder) > 2 * statSync(library.path).size

/**
 * Copies the library when the last copy is a day old, checks the copy, and lets go of the oldest ones. What else the
 * library leaves behind goes at the same time.
 */
export async function runRotatingBackup(library: ClipboardDatabase, now = Date.now()): Promise<void> {
  try {
    dateBack(now)
    if (!isDue(now)) return
    const folder = backupFolder()
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    removeUnfinishedFiles(folder)
    library.removeOldPlainCopy()
    await library.shrinkIfMostlyFree()
    if (!hasRoom(folder, library)) return console.warn('[db-durability] the disk has no room for a backup')

    const path = pathFor(now)
    await library.backup(path)
    if ((await examineWhole(path)) === 'damaged') {
      console.error('[db-durability] freshly written backup failed verification, discarding')
      rmSync(path)
      return
    }
    console.log(`[db-durability] wrote ${path}`)
    for (const old of listBackups().slice(KEEP_BACKUPS)) {
      try {
        rmSync(old)
      } catch (error) {
        console.warn(`[db-durability] an old backup stays: ${(error as Error).message}`)
      }
    }
  } catch (error) {
    console.error('[db-durability] rotating backup failed:', error)
  }
}

/** Sees to the daily copies from now on; returns how to stop. */
export function startBackupSchedule(library: ClipboardDatabase): () => void {
  let triedAt = -Infinity
  const run = () => {
    const now = Date.now()
    if (Math.abs(now - triedAt) < RETRY_AFTER_MS) return
    dateBack(now)
    if (!isDue(now)) return
    triedAt = now
    void runRotatingBackup(library, now)
  }
  const first = setTimeout(run, FIRST_RUN_AFTER_MS).unref()
  const next = setInterval(run, LOOK_EVERY_MS).unref()
  return () => {
    clearTimeout(first)
    clearInterval(next)
  }
}

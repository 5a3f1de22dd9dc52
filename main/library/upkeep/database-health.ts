import { existsSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { copyFile } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { workOnDatabase } from '../store/database-thread.ts'
import { isDiskFull, makeWhole, removeUnfinishedFiles } from '../../core/whole-files.ts'
import { listBackups } from './backups.ts'
import { examineReadable, examineWhole, opensReadable, passesQuickCheck } from './database-probes.ts'
import { finishReplacement, replaceLibrary, setAside, successorOf } from './replace-library.ts'

export { isNativeModuleLoadError } from './database-probes.ts'

export interface DatabaseHealthResult {
  ok: boolean
  /** The backup that took the place of a damaged library; without one, the library itself: its readable clips were saved. */
  restoredFrom?: string
  /** The library was damaged and nothing could take its place. */
  unrecoverable?: boolean
}

/** Most clips that came since the backup can still be read in the library that it replaces. Returns how many. */
async function addWhatCameSince(damaged: string, copy: string): Promise<number> {
  try {
    const count = await workOnDatabase('addReadable', damaged, copy)
    console.warn(`[db-durability] ${count} clips that no backup has came from the damaged library`)
    return count
  } catch (error) {
    if (isDiskFull(error)) throw error
    console.warn(`[db-durability] nothing of the damaged library is readable: ${(error as Error).message}`)
    return 0
  }
}

/**
 * Puts the newest usable backup in the place of a damaged library, which is set aside; returns the backup's path, that of the
 * library where its own readable clips are all there is, or null when there is nothing. Fails when the disk is full or the
 * library cannot be renamed, and then leaves it where it is.
 */
async function replaceDamaged(path: string, isUsable: (backup: string) => Promise<boolean>): Promise<string | null> {
  for (const source of [...listBackups(), path]) {
    const isBackup = source !== path
    if (isBackup && !(await isUsable(source))) continue
    try {
      await makeWhole(successorOf(path), async (unfinished) => {
        if (isBackup) await copyFile(source, unfinished)
        const count = await addWhatCameSince(path, unfinished)
        if (!isBackup && count === 0) throw new Error('it holds no readable clip')
      })
    } catch (error) {
      if (isDiskFull(error)) throw error
      console.error(`[db-durability] ${source} could not be restored:`, error)
      continue
    }
    replaceLibrary(path, 'corrupt')
    return source
  }
  setAside(path, 'corrupt')
  return null
}

/** Left beside a library that is open, and whose next start has to do without its full-text index. */
const indexMark = (path: string) => `${path}.index-damaged`

/**
 * Replaces a closed library by a copy without its full-text index, which is made from the clips and can be made again.
 * Returns false when that does not make it whole.
 */
export async function repairWithoutIndex(path: string): Promise<boolean> {
  try {
    await workOnDatabase('copyWithoutIndex', path, successorOf(path))
    replaceLibrary(path, 'corrupt')
  } catch (error) {
    console.warn(`[db-durability] there is more to it than the index: ${(error as Error).message}`)
    return false
  }
  console.warn('[db-durability] the full-text index was damaged and is rebuilt; no clip was lost')
  return true
}

const PAGE_BYTES = 4096

/** A first start that ended early leaves a file with nothing in it, or with the first page of an empty database. */
const isJustBegun = async (path: string) =>
  statSync(path).size <= PAGE_BYTES && (await workOnDatabase('readSchema', path).catch(() => null)) === 0

/** Run before the library is opened: a file that does not open makes room for the newest backup that does. */
export async function ensureDatabaseHealthy(path: string): Promise<DatabaseHealthResult> {
  removeUnfinishedFiles(dirname(path), basename(path))
  finishReplacement(path)
  if (!existsSync(path)) return { ok: true }
  // Beside backups, an empty file is what is left of a library.
  if (listBackups().length === 0 && (await isJustBegun(path))) return { ok: true }
  const isIndexDamaged = existsSync(indexMark(path))
  rmSync(indexMark(path), { force: true })
  if (isIndexDamaged && (await repairWithoutIndex(path))) return { ok: true }
  if ((await examineReadable(path)) !== 'damaged') return { ok: true }

  console.error('[db-durability] DB would not open — attempting restore from backup')
  try {
    const restoredFrom = await replaceDamaged(path, opensReadable)
    if (restoredFrom) return { ok: true, restoredFrom }
    console.error('[db-durability] there is no usable backup; a fresh database will be started')
  } catch (error) {
    if (isDiskFull(error)) throw error
    console.error('[db-durability] the damaged database could not be set aside:', error)
  }
  return { ok: false, unrecoverable: true }
}

/** What the next start opens in place of a damaged library; neither for a new one. */
export interface Recovery {
  restoredFrom?: string
  /** Every clip is still there. */
  isRepaired?: boolean
}

async function recover(path: string): Promise<Recovery | null> {
  const trial = `${path}.trial.part` // Removed by the next start if this one ends early.
  try {
    await workOnDatabase('copyWithoutIndex', path, trial)
    // The library is open and goes on changing: its next start makes the copy that counts.
    writeFileSync(indexMark(path), '')
    return { isRepaired: true }
  } catch (error) {
    // Otherwise more than the index is damaged.
    if (isDiskFull(error)) return null
  } finally {
    rmSync(trial, { force: true })
  }
  try {
    const restoredFrom = await replaceDamaged(path, passesQuickCheck)
    return restoredFrom ? { restoredFrom } : {}
  } catch (error) {
    // Restarting into the same damaged file would never end.
    console.error('[db-durability] the damaged database stays in its place:', error)
    return null
  }
}

/**
 * Run while the library is open: looks for damage inside it and prepares what the next start opens. Returns whether the
 * library is sound.
 */
export async function runBackgroundIntegrityCheck(
  path: string,
  onCorruption: (recovery: Recovery) => void,
): Promise<boolean> {
  if (!existsSync(path) || (await examineWhole(path)) !== 'damaged') return true
  console.error('[db-durability] background quick_check FAILED')
  const recovery = await recover(path)
  if (recovery) onCorruption(recovery)
  return false
}

const REBUILD_NOTE =
  'For developers: run “npm rebuild better-sqlite3” in the source folder, then restart the development build, not the installed application.'

/** What the user reads when the database engine cannot be loaded. */
export function nativeSqliteLoadUserMessage(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error)
  const paragraphs = /incompatible architecture/i.test(message)
    ? [
        'The clipboard database module is built for the wrong CPU architecture, so Vellumate never finishes startup and the overlay shortcut never registers.',
        REBUILD_NOTE,
      ]
    : [
        'Vellumate could not load the clipboard database module, so the overlay shortcut never registers.',
        REBUILD_NOTE,
        message,
      ]
  return paragraphs.join('\n\n')
}

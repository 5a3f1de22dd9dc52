import { copyFileSync, existsSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { workOnDatabase } from '../store/database-thread.ts'
import { isDiskFull } from '../../core/whole-files.ts'
import { listBackups } from './backups.ts'
import { examineReadable, examineWhole, opensReadable, passesQuickCheck } from './database-probes.ts'

export { isNativeModuleLoadError } from './database-probes.ts'

export interface DatabaseHealthResult {
  ok: boolean
  /** The backup that took the place of a damaged library. */
  restoredFrom?: string
  /** The library was damaged and nothing could take its place. */
  unrecoverable?: boolean
}

const SIDE_FILES = ['-wal', '-shm']

/**
 * Renames a damaged library, never deleting it. Its side files go along: the engine would write what they hold into the
 * library that comes next. Returns whether it is out of the way.
 */
function setAside(path: string): boolean {
  const name = `${path}.corrupt-${new Date().toISOString().replace(/[:.]/g, '-')}`
  const moved: string[] = []
  try {
    for (const suffix of ['', ...SIDE_FILES]) {
      if (!existsSync(path + suffix)) continue
      renameSync(path + suffix, name + suffix)
      moved.push(suffix)
    }
    return true
  } catch (error) {
    console.error('[db-durability] the damaged database could not be set aside:', error)
    for (const suffix of moved.toReversed()) renameSync(name + suffix, path + suffix)
    return false
  }
}

/** Copies a backup into the library's place, whole or not at all. */
function restore(backup: string, path: string): boolean {
  const unfinished = `${path}.part`
  try {
    copyFileSync(backup, unfinished)
    renameSync(unfinished, path)
    return true
  } catch (error) {
    console.error(`[db-durability] ${backup} could not be restored:`, error)
    rmSync(unfinished, { force: true })
    return false
  }
}

/** Left beside a library that is open, and whose next start has to do without its full-text index. */
const indexMark = (path: string) => `${path}.index-damaged`

/**
 * Replaces a closed library by a copy without its full-text index, which is made from the clips and can be made again.
 * Returns false when that does not make it whole.
 */
export async function repairWithoutIndex(path: string): Promise<boolean> {
  const repaired = `${path}.repaired`
  try {
    await workOnDatabase('copyWithoutIndex', path, repaired)
  } catch {
    return false // There is more to it; what is wrong has been logged.
  }
  if (!setAside(path)) return false
  renameSync(repaired, path)
  console.warn('[db-durability] the full-text index was damaged and is rebuilt; no clip was lost')
  return true
}

/** Run before the library is opened: a file that does not open makes room for the newest backup that does. */
export async function ensureDatabaseHealthy(path: string): Promise<DatabaseHealthResult> {
  if (!existsSync(path)) return { ok: true }
  // A first start that ended early leaves an empty file; beside backups it is what is left of a library.
  if (statSync(path).size === 0 && listBackups().length === 0) return { ok: true }
  const isIndexDamaged = existsSync(indexMark(path))
  rmSync(indexMark(path), { force: true })
  if (isIndexDamaged && (await repairWithoutIndex(path))) return { ok: true }
  if ((await examineReadable(path)) !== 'damaged') return { ok: true }

  console.error('[db-durability] DB would not open — attempting restore from backup')
  if (!setAside(path)) return { ok: false, unrecoverable: true }
  for (const backup of listBackups())
    if ((await opensReadable(backup)) && restore(backup, path)) return { ok: true, restoredFrom: backup }
  console.error('[db-durability] there is no usable backup; a fresh database will be started')
  return { ok: false, unrecoverable: true }
}

/** What the next start opens in place of a damaged library; neither for a new one. */
export interface Recovery {
  restoredFrom?: string
  /** Every clip is still there. */
  isRepaired?: boolean
}

async function recover(path: string): Promise<Recovery | null> {
  const trial = `${path}.trial`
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
  // Restarting into the same damaged file would never end.
  if (!setAside(path)) return null
  for (const backup of listBackups()) {
    if (!(await passesQuickCheck(backup))) continue
    return restore(backup, path) ? { restoredFrom: backup } : {}
  }
  return {}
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

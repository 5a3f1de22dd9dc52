import { existsSync, renameSync, rmSync } from 'node:fs'
import Database from 'better-sqlite3'
import { workOnDatabase } from '../store/database-thread.ts'

const SIDE_FILES = ['-wal', '-shm']

function holdsClips(path: string): boolean {
  const db = new Database(path, { readonly: true, fileMustExist: true })
  try {
    return (
      db.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = 'clipboard_items'").get() !== undefined
    )
  } finally {
    db.close()
  }
}

/**
 * A backup may come from anywhere, and triggers and views in it could change what is copied from now on. The next start
 * makes those of the library anew.
 */
function removeCode(path: string): void {
  const db = new Database(path)
  try {
    const code = db.prepare("SELECT type, name FROM sqlite_schema WHERE type IN ('trigger', 'view')")
    for (const { type, name } of code.all() as { type: string; name: string }[])
      db.exec(`DROP ${type} IF EXISTS "${name.replaceAll('"', '""')}"`)
    // Whoever brings a backup back wants its clips, and not the end of a clear that was under way.
    db.exec('DROP TABLE IF EXISTS unfinished_changes')
  } finally {
    db.close()
  }
}

const REFUSALS: Record<string, string> = {
  SQLITE_NOTADB: 'This file is not a Vellumate library.',
  SQLITE_CORRUPT: 'This backup is damaged.',
}
const fault = (code: string) => Object.assign(new Error(code), { code })

/**
 * Copies a backup beside the library and makes sure that it is a whole library; answers the copy's path. The backup is
 * only read, the library not touched.
 */
export async function prepareRestore(backup: string, path: string): Promise<string> {
  const copy = `${path}.restored`
  try {
    await workOnDatabase('copy', backup, copy)
    if (!holdsClips(copy)) throw fault('SQLITE_NOTADB')
    const findings = await workOnDatabase('quickCheck', copy)
    // The index is made from the clips, and the next start makes a damaged one anew.
    if (findings.some((finding) => finding !== 'ok' && !/fts5/i.test(finding))) throw fault('SQLITE_CORRUPT')
    removeCode(copy)
    return copy
  } catch (error) {
    for (const left of [copy, `${copy}.part`]) rmSync(left, { force: true })
    const { code = '', message } = error as { code?: string; message: string }
    throw new Error(`${REFUSALS[code] ?? message} Your library is as it was.`, { cause: error })
  }
}

/** Puts a prepared copy in the place of the closed library, which is kept under another name; all or nothing. */
export function replaceLibrary(copy: string, path: string): void {
  const aside = `${path}.replaced-${new Date().toISOString().replace(/[:.]/g, '-')}`
  const moved: string[] = []
  try {
    for (const suffix of ['', ...SIDE_FILES]) {
      if (!existsSync(path + suffix)) continue
      renameSync(path + suffix, aside + suffix)
      moved.push(suffix)
    }
    renameSync(copy, path)
  } catch (error) {
    for (const suffix of moved) renameSync(aside + suffix, path + suffix)
    rmSync(copy, { force: true })
    throw error
  }
}

import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import { clearCopiesFolder } from './clear-copies.ts'

/** Another program may still be about to read a file that it was given. */
const MIN_AGE_MS = 24 * 60 * 60_000

function listedPaths(database: ClipboardDatabase): Set<string> {
  const trashed = database.listRecentlyDeletedLocal().flatMap(({ id, type }) => (type === 'file' ? id : []))
  const clips = [...database.getFileItems(), ...database.getItemsByIds(trashed)]
  return new Set(clips.flatMap(({ metadata }) => metadata.paths ?? []))
}

/** Removes the pictures in the clear that no clip lists, one in Recently Deleted included. Answers how many. */
export async function sweepClearCopies(database: ClipboardDatabase, now = Date.now()): Promise<number> {
  const folder = await clearCopiesFolder()
  const entries = await readdir(folder, { recursive: true })
  const old: string[] = []
  for (const entry of entries) {
    const path = join(folder, entry)
    const status = await stat(path).catch(() => null)
    if (status?.isFile() && now - status.mtimeMs > MIN_AGE_MS) old.push(path)
  }
  if (old.length === 0 || !database.store.db.open) return 0
  const listed = listedPaths(database)
  const unlisted = old.filter((path) => !listed.has(path))
  for (const path of unlisted) await rm(path, { force: true })
  return unlisted.length
}

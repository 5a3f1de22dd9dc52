import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { ClipboardDatabase } from '../../library/clipboard-database.ts'
import { clearCopiesFolder } from './clear-copies.ts'

/** Another program may still be about to read a file that it was given. */
const MIN_AGE_MS = 24 * 60 * 60_000

async function listedPaths(database: ClipboardDatabase): Promise<Set<string>> {
  const listed = new Set<string>()
  for await (const { metadata } of database.eachFileItem({ bin: true }))
    for (const path of metadata.paths ?? []) listed.add(path)
  return listed
}

/** Removes the pictures in the clear that no clip lists, one in Recently Deleted included. Returns how many. */
export async function sweepClearCopies(database: ClipboardDatabase, now = Date.now()): Promise<number> {
  const folder = await clearCopiesFolder()
  const entries = await readdir(folder, { recursive: true })
  const old: string[] = []
  for (const entry of entries) {
    const path = join(folder, entry)
    const status = await stat(path).catch(() => null)
    if (status?.isFile() && now - status.mtimeMs > MIN_AGE_MS) old.push(path)
  }
  if (old.length === 0 || !database.isOpen) return 0
  const listed = await listedPaths(database)
  if (!database.isOpen) return 0 // Not all of them were looked at.
  const unlisted = old.filter((path) => !listed.has(path))
  for (const path of unlisted) await rm(path, { force: true })
  return unlisted.length
}

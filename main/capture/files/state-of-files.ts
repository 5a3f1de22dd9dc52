import { createHash } from 'node:crypto'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { FILE_TREE_MAX_ENTRIES } from './asset-store.ts'

/**
 * Names how files are now, and all that is in folders: when anything there is edited, added or removed, the name is another
 * one. Nothing is read of the files themselves.
 */
export async function stateOfFiles(paths: readonly string[]): Promise<string> {
  let left = FILE_TREE_MAX_ENTRIES
  const stateOf = async (path: string): Promise<string> => {
    if (left-- <= 0) return ''
    const found = await lstat(path).catch(() => null)
    if (!found) return '-' // Gone, which is a state as well.
    const names = found.isDirectory() ? await readdir(path).catch(() => []) : []
    const within = await Promise.all(names.map((name) => stateOf(join(path, name))))
    const state = `${found.ctimeMs} ${found.size} ${within.join()}`
    return names.length > 0 ? createHash('sha256').update(state).digest('hex') : state
  }
  return (await Promise.all(paths.map(stateOf))).join()
}

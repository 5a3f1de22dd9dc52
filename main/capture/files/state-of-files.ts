import { createHash } from 'node:crypto'
import { lstat, readdir } from 'node:fs/promises'
import { FILE_TREE_MAX_ENTRIES } from './asset-store.ts'
import { findOnDisk, pathIn } from './paths-on-disk.ts'

/**
 * Names how files are now, and all that is in folders: when anything there is edited, added or removed, the name is another
 * one. Nothing is read of the files themselves, and one is looked at after the other: thousands at once would hold up all
 * else that waits for the disk.
 */
export async function stateOfFiles(paths: readonly string[]): Promise<string> {
  const state = createHash('sha256')
  let left = FILE_TREE_MAX_ENTRIES
  const add = async (path: string | Buffer): Promise<void> => {
    if (left-- <= 0) return
    const found = await lstat(path).catch(() => null)
    state.update(found ? `${found.ctimeMs} ${found.size}\n` : 'gone\n')
    const names = found?.isDirectory() ? await readdir(path, { encoding: 'buffer' }).catch(() => []) : []
    for (const name of names) await add(pathIn(path, name))
  }
  for (const path of paths) await add(await findOnDisk(path))
  return state.digest('hex')
}

import { chmod, stat } from 'node:fs/promises'
import { appFolders } from '../../platform/folders.ts'
import { isWithin } from './safe-segment.ts'

const OWNER_WRITES = 0o200

/**
 * Work that an editor saves into a file of the data folder goes with its clip, and changes what the clip holds. So such a
 * file is opened to read only; who gets it to keep may change it again. Other files and folders stay as they are.
 */
export async function letChange(path: string, isAllowed: boolean): Promise<void> {
  if (!isWithin(appFolders().data, path)) return
  try {
    const found = await stat(path)
    const mode = isAllowed ? found.mode | OWNER_WRITES : found.mode & ~OWNER_WRITES
    if (found.isFile() && mode !== found.mode) await chmod(path, mode)
  } catch (error) {
    console.warn(`[files] ${path} keeps its rights: ${(error as Error).message}`)
  }
}

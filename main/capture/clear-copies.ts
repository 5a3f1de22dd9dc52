import { mkdir, rename, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { appFolders } from '../../platform/folders.ts'

/** Pictures that must lie in the clear, because other programs are given their paths; readable by their user alone. */
export async function clearCopiesFolder(part = ''): Promise<string> {
  const folder = join(appFolders().data, 'vellumate-multi', part)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  return folder
}

/** Writes a file whose name stands for its content: one that is there already is the same. */
export async function writeClearCopy(folder: string, name: string, bytes: Uint8Array): Promise<string> {
  const path = join(folder, name)
  if (await stat(path).catch(() => null)) return path
  const unfinished = `${path}.${process.pid}.part`
  try {
    await writeFile(unfinished, bytes, { mode: 0o600 })
    await rename(unfinished, path)
  } catch (error) {
    await rm(unfinished, { force: true })
    throw error
  }
  return path
}

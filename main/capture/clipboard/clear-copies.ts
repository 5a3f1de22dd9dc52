import { mkdir, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { appFolders } from '../../../platform/folders.ts'
import { makeWhole } from '../../core/whole-files.ts'

/** Pictures that must lie in the clear, because other programs are given their paths; readable by their user alone. */
export async function clearCopiesFolder(part = ''): Promise<string> {
  const folder = join(appFolders().data, 'vellumate-multi', part)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  return folder
}

/** Writes a file. Unless told to replace it, one of the same name counts as the same: names stand for contents. */
export async function writeClearCopy(
  folder: string,
  name: string,
  bytes: Uint8Array,
  { replace = false } = {},
): Promise<string> {
  const path = join(folder, name)
  if (!replace && (await stat(path).catch(() => null))) return path
  await makeWhole(path, (unfinished) => writeFile(unfinished, bytes, { mode: 0o600 }))
  return path
}

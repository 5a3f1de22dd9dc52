import { cp, lstat, mkdir, readdir } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import { withRoom } from '../core/disk-room.ts'
import { makeWhole } from '../core/whole-files.ts'

const isThere = (path: string) =>
  lstat(path).then(
    () => true,
    () => false,
  )

/** "report.pdf", or "report (2).pdf" where that is taken. */
async function freePath(folder: string, name: string): Promise<string> {
  const extension = extname(name)
  const stem = basename(name, extension)
  let path = join(folder, name)
  for (let number = 2; await isThere(path); number++) path = join(folder, `${stem} (${number})${extension}`)
  return path
}

async function sizeOf(path: string): Promise<number> {
  const found = await lstat(path)
  if (!found.isDirectory()) return found.size
  let size = 0
  for (const name of await readdir(path)) size += await sizeOf(join(path, name))
  return size
}

/** Copies a file or a whole folder to a path that is free or may be replaced; it is there whole or not at all. */
export async function copyTo(source: string, path: string): Promise<string> {
  await mkdir(dirname(path), { recursive: true })
  await withRoom(dirname(path), await sizeOf(source), () =>
    makeWhole(path, (unfinished) => cp(source, unfinished, { recursive: true, verbatimSymlinks: true })),
  )
  return path
}

/** Copies a file or folder into a folder without replacing anything there; returns where it is now. */
export async function copyInto(source: string, folder: string): Promise<string> {
  return copyTo(source, await freePath(folder, basename(source)))
}

/** As the user chose in a dialog that asks before it replaces a file. A folder that is there is never replaced. */
export async function copyAs(source: string, path: string): Promise<string> {
  const isReplaceable = await lstat(path).then(
    (found) => found.isFile(),
    () => true,
  )
  return copyTo(source, isReplaceable ? path : await freePath(dirname(path), basename(path)))
}

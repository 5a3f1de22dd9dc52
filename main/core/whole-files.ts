import {
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  statfsSync,
  writeFileSync,
} from 'node:fs'
import { mkdir, open, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'

/** Ends the names of files that are still being written. */
const UNFINISHED = '.part'

let count = 0
const unfinishedName = (path: string) => `${path}.${process.pid}-${++count}${UNFINISHED}`
/** The name that the user knows. */
export const nameWhenWhole = (path: string) => path.replace(/(?:\.\d+-\d+)?\.part$/, '')

/**
 * Writes a file that is either there whole or not at all, whatever ends the program or fills the disk. With `isLasting`
 * false it does not wait for the disk, and a power cut can take the file.
 */
export function writeWholeFile(
  path: string,
  content: string | Uint8Array,
  { mode = 0o600, isLasting = true } = {},
): void {
  mkdirSync(dirname(path), { recursive: true })
  const unfinished = unfinishedName(path)
  try {
    const file = openSync(unfinished, 'w', mode)
    try {
      writeFileSync(file, content)
      if (isLasting) fsyncSync(file)
    } finally {
      closeSync(file)
    }
    renameSync(unfinished, path)
  } catch (error) {
    rmSync(unfinished, { force: true })
    throw error
  }
}

const isWindows = process.platform === 'win32'

/** Waits until a file or folder lies on the disk. Windows does so only for files that may be written. */
export async function bringToDisk(path: string): Promise<void> {
  try {
    const made = await open(path, isWindows ? 'r+' : 'r')
    await made.sync().finally(() => made.close())
  } catch (error) {
    if (!isWindows) throw error
  }
}

/** The same without holding anything up; `make` writes a file or a folder under the name that it is given. */
export async function makeWhole(path: string, make: (unfinished: string) => Promise<unknown>): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  const unfinished = unfinishedName(path)
  try {
    await make(unfinished)
    await bringToDisk(unfinished)
    await rename(unfinished, path)
  } catch (error) {
    await rm(unfinished, { recursive: true, force: true })
    throw error
  }
}

/**
 * Removes what a program that was killed left of files in this folder, or of those whose names begin so. The database
 * engine keeps a journal beside the files that it writes.
 */
export function removeUnfinishedFiles(folder: string, beginning = ''): void {
  try {
    for (const name of readdirSync(folder))
      if (name.startsWith(beginning) && /\.part(?:-journal)?$/.test(name)) rmSync(join(folder, name), { force: true })
  } catch (error) {
    console.warn(`[files] some unfinished ones stay: ${(error as Error).message}`)
  }
}

/** What can still be written to the disk that a folder lies on. Some network drives don't tell. */
export function freeBytes(folder: string): number {
  const { bavail, blocks, bsize } = statfsSync(folder)
  return blocks > 0 ? bavail * bsize : Infinity
}

/** Whether a write failed because the disk takes nothing at the moment; the database engine has many words for it. */
export const isDiskFull = (error: unknown): boolean =>
  /^(?:SQLITE_FULL|SQLITE_IOERR(?!_(?:READ|SHORT_READ|DATA|CORRUPTFS))|ENOSPC|EDQUOT)/.test(
    String((error as { code?: unknown }).code),
  )

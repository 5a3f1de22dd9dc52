/**
 * Another file takes the library's place, such as a backup. It waits beside the library first: a program that is ended at
 * any moment finds the one or the other at its next start.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, rmdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { appFolders } from '../../../platform/folders.ts'

const SIDE_FILES = ['-wal', '-shm', '-journal']

/** The whole file that is to become the library. */
export const successorOf = (path: string) => `${path}.next`

/** Where pictures and files of the successor wait, on the disk that they go to. */
export const waitingFiles = () => join(appFolders().data, 'restored-files')

/**
 * Renames a library, never deleting it. Its side files go along: the engine would write what they hold into the library
 * that comes next.
 */
export function setAside(path: string, why: 'corrupt' | 'replaced'): { undo(): void } {
  const name = `${path}.${why}-${new Date().toISOString().replace(/[:.]/g, '-')}`
  const moved: string[] = []
  const undo = () => {
    for (const suffix of moved.toReversed()) renameSync(name + suffix, path + suffix)
  }
  try {
    for (const suffix of ['', ...SIDE_FILES]) {
      if (!existsSync(path + suffix)) continue
      renameSync(path + suffix, name + suffix)
      moved.push(suffix)
    }
    return { undo }
  } catch (error) {
    undo()
    throw error
  }
}

/** Puts the successor in the place of the closed library, which is kept under another name; all or nothing. */
export function replaceLibrary(path: string, why: 'corrupt' | 'replaced'): void {
  const old = setAside(path, why)
  try {
    renameSync(successorOf(path), path)
  } catch (error) {
    old.undo()
    throw error
  }
  bringWaitingFiles()
}

function bringWaitingFiles(): void {
  try {
    moveInto(waitingFiles(), appFolders().data)
  } catch (error) {
    console.error('[db-durability] some restored pictures and files wait for the next start:', error)
  }
}

/** Moves all that a folder holds to the same places in another one. */
function moveInto(from: string, to: string): void {
  if (!existsSync(from)) return
  for (const entry of readdirSync(from, { withFileTypes: true })) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)]
    if (entry.isDirectory()) {
      mkdirSync(target, { recursive: true, mode: 0o700 })
      moveInto(source, target)
    } else renameSync(source, target)
  }
  rmdirSync(from)
}

export function discardSuccessor(path: string): void {
  // The files go first: those that wait without a successor belong to the library.
  rmSync(waitingFiles(), { recursive: true, force: true })
  for (const suffix of ['', ...SIDE_FILES]) rmSync(successorOf(path) + suffix, { force: true })
}

/** Finishes what the end of the program cut short; to be run before the library is opened. */
export function finishReplacement(path: string): void {
  if (!existsSync(successorOf(path))) bringWaitingFiles()
  else if (existsSync(path)) discardSuccessor(path)
  else replaceLibrary(path, 'replaced')
}

import { lstatSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { appFolders } from '../folders.ts'

/** Makes the folder where it is missing. Returns whether it is one that only this user can use. */
function isPrivate(folder: string): boolean {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    const { uid, mode } = lstatSync(folder)
    return uid === process.getuid?.() && (mode & 0o077) === 0
  } catch {
    return false
  }
}

/** For what lasts as long as the login; nobody else can read or write it. */
export function runtimeFolder(): string {
  const session = process.env.XDG_RUNTIME_DIR
  const ours = session && join(session, 'vellumate')
  // After "su" the session is another user's, and in one that is open to all somebody else may have made our folder.
  return ours && isPrivate(ours) ? ours : dataRunFolder()
}

/** The same beside the library: every program that opens it finds this folder, whatever its session says. */
export function dataRunFolder(): string {
  const folder = join(appFolders().data, 'run')
  if (!isPrivate(folder)) throw new Error(`${folder} must be a folder that only this user can use.`)
  return folder
}

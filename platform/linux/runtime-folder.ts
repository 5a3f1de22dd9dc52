import { lstatSync, mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** For what lasts as long as the login; nobody else can read or write it. */
export function runtimeFolder(): string {
  const given = process.env.XDG_RUNTIME_DIR
  const folder = given ? join(given, 'vellumate') : join(tmpdir(), `vellumate-${process.getuid?.() ?? 0}`)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const status = lstatSync(folder)
  // The temporary folder is open to all: somebody else may have made this one to listen in.
  if (!status.isDirectory() || status.uid !== process.getuid?.() || (status.mode & 0o077) !== 0)
    throw new Error(`${folder} must be a folder that only this user can use`)
  return folder
}

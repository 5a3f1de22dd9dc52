import { appendFile } from 'node:fs'
import { join } from 'node:path'
import { appFolders, privateFolder } from '../../platform/folders.ts'

/** Writes down what capture sees, never what was copied, when `VELLUMATE_DEBUG_CAPTURE` is set. */
export function debugCapture(line: () => string): void {
  if (!process.env.VELLUMATE_DEBUG_CAPTURE) return
  const entry = `[${new Date().toISOString()}] ${line()}\n`
  try {
    const folder = privateFolder(join(appFolders().data, 'logs'))
    appendFile(join(folder, 'capture-debug.log'), entry, { mode: 0o600 }, () => {})
  } catch {
    // Diagnostics never get in the way.
  }
}

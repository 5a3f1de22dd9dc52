import { appendFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { appFolders } from '../../platform/folders.ts'
import { addCrashBreadcrumb } from './crash-reporting.ts'

let isBroken = false

/** One line in "overlay.log" for each event of overlay, shortcuts and pastes. Clips are named by id, never by content. */
export function overlayLog(message: string): void {
  const folder = join(appFolders().data, 'logs')
  try {
    mkdirSync(folder, { recursive: true })
    appendFileSync(join(folder, 'overlay.log'), `[${new Date().toISOString()}] ${message}\n`, { mode: 0o600 })
    isBroken = false
  } catch (error) {
    if (!isBroken) console.warn('[overlay] overlay.log cannot be written:', (error as Error).message)
    isBroken = true
  }
}

/** One line on the console and in the trace of a crash: start, quit, signals and deferred tasks. */
export function overlayConsoleLog(message: string): void {
  console.log(`[overlay] ${message}`)
  addCrashBreadcrumb('system', message)
}

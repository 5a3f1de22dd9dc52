import { addCrashBreadcrumb } from './crash-reporting.ts'
import { appendToLog } from './log-files.ts'

let isBroken = false

/** One line in "overlay.log" for each event of overlay, shortcuts and pastes. Clips are named by id, never by content. */
export function overlayLog(message: string): void {
  try {
    appendToLog('overlay.log', message)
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

import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { appFolders } from '../../../platform/folders.ts'

const markerPath = (name: string) => join(appFolders().data, name)

/** Whether a task that an installation needs once has been done. */
export const isDone = (marker: string) => existsSync(markerPath(marker))

export function readMarker(marker: string): string {
  try {
    return readFileSync(markerPath(marker), 'utf8').trim()
  } catch {
    return '' // Not written yet.
  }
}

/** A marker that cannot be written lets its task run again at the next start, which does no harm. */
export function markDone(marker: string, content = String(Date.now())): void {
  try {
    writeFileSync(markerPath(marker), content)
  } catch (error) {
    console.warn(`[startup] "${marker}" could not be written:`, (error as Error).message)
  }
}

export const clearMarker = (marker: string): void => rmSync(markerPath(marker), { force: true })

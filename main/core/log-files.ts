import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { appFolders } from '../../platform/folders.ts'

const MAX_BYTES = 2 * 1024 * 1024

export const logFile = (name: string): string => join(appFolders().data, 'logs', name)

/** Adds an entry with its time. A log that has grown long begins anew; what it held before is kept beside it. */
export function appendToLog(name: string, entry: string): void {
  const path = logFile(name)
  mkdirSync(dirname(path), { recursive: true })
  const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0
  if (size > MAX_BYTES) renameSync(path, `${path}.1`)
  appendFileSync(path, `[${new Date().toISOString()}] ${entry}\n`, { mode: 0o600 })
}

import type { EventSource } from './events.ts'

export interface UpdaterEvents {
  available: [update: { version: string; notes: string | null }]
  none: [current: { version: string }]
  progress: [progress: { percent: number }]
  downloaded: [update: { version: string }]
  error: [error: Error]
}

export interface UpdaterOptions {
  feed: string
  autoDownload: boolean
  installOnQuit: boolean
}

/** The system's own way of replacing a running program. */
export interface Updater extends EventSource<UpdaterEvents> {
  /** False where there is none (Linux, unpackaged programs): the other operations then do nothing. */
  configure(options: UpdaterOptions): Promise<boolean>
  check(): Promise<void>
  download(): Promise<void>
  quitAndInstall(): Promise<void>
  /** Whether we signed a downloaded installer as a version after this one. Nothing is opened before this returned true. */
  verifyInstaller(path: string, currentVersion: string): Promise<boolean>
}

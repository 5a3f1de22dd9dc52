import type { EventSource } from './events.ts'

/** What stays as it is for the whole run; known before `ready()`. */
export interface AppInfo {
  /** "darwin", "win32" or "linux"; any other system's name as Node gives it. */
  platform: NodeJS.Platform
  osRelease: string
  architecture: string
  hostName: string
  /** A BCP 47 tag, such as "en-GB". */
  locale: string
  timeZone: string
  version: string
  /** Versions of the runtime and, once `ready()` has resolved, of the web engine, by name. */
  versions: Record<string, string>
  /** True for an installed program, false when it runs from its sources. */
  isPackaged: boolean
  execPath: string
  /** Milliseconds since the epoch. */
  startedAt: number
}

export interface ChildGone {
  /** What the process was for: "helper" is the one behind all windows on Linux. */
  type: string
  reason: 'clean-exit' | 'crashed' | 'killed' | 'oom' | 'launch-failed'
  exitCode: number
}

export interface AppEvents {
  /** The program was started again; its arguments came over and the other process has ended. */
  'second-launch': [argv: string[]]
  'before-quit': []
  /** The one moment to put things away: whatever the listeners leave unfinished is lost. */
  'will-quit': []
  /** macOS: the dock icon was clicked or the program opened again. */
  activate: []
  /** macOS: a link of the program's own scheme. Elsewhere it comes as a launch argument. */
  'open-url': [url: string]
  'child-gone': [gone: ChildGone]
}

export interface App extends EventSource<AppEvents> {
  readonly info: AppInfo
  /**
   * Claims to be the only running Vellumate of this data folder. False: another one runs and has been handed the
   * arguments, and this process has to end without any further step.
   */
  lock(argv: readonly string[]): Promise<boolean>
  /** Starts what stands behind windows, clipboard and the rest; resolves once, when all of it can be used. */
  ready(): Promise<void>
  /** Tells `before-quit` and `will-quit`, then ends the process. Nothing is awaited in between. */
  quit(): void
  /** Ends the process at once, without the quit events. */
  exit(code: number): never
  /** Restarts the program; the new process waits until this one is gone. `quit()` or `exit()` has to follow. */
  relaunch(): void
  /** macOS: brings the program to the front, taking the focus from the active one. */
  focusApp(): void
  /** macOS: no dock icon. */
  hideDock(): void
  /** Keeps the system from suspending the program in the background, for the whole run. */
  keepRunning(): void
  /** macOS: whether the program may send keystrokes; `prompt` lets the system ask the user. True elsewhere. */
  isTrusted(prompt: boolean): boolean
}

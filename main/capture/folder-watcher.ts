import { watch, type FSWatcher } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { LandingFolder } from './landing-folders.ts'
import { TimeLimitError, withinLimit } from '../core/time-limit.ts'

const POLL_MS = 1000
/** While a file is being written. */
const RETRY_MS = 200
const DIR_READ_TIMEOUT_MS = 2500
export const FILE_READ_TIMEOUT_MS = 3000
/** A file older than the watcher by more than this was there before, however late a listing shows it. */
const PREEXISTING_GRACE_MS = 2000
/** Cloud folders can stall: one that did is left alone for a while. */
const HUNG_DIR_COOLDOWN_MS = 15_000
/** A folder's time of change is coarse: a file may come right after a listing and leave it as it was. */
const QUIET_FOLDER_MS = 1000
/** The system tells of every change but those that other computers make: a quiet folder is seldom looked at. */
const REST_MS = 10_000

/** What is looked for in the folders, and when a file of it is whole. */
export interface FileKind {
  /** Stands in log lines. */
  tag: string
  /** What folders that are not dedicated are called in the log. */
  otherFolders: string
  /** A file that does not grow is given up after so many looks. */
  maxLooks: number
  isOfType(name: string): boolean
  isNamedSo(name: string): boolean
  resolveDirs(): Promise<LandingFolder[]>
  /** `restedMs`: how long the file has kept its size. */
  isWhole(path: string, size: number, restedMs: number): Promise<boolean>
  /** The folder is looked at again later. */
  onListingError?(folder: string, error: NodeJS.ErrnoException): void
}

interface PendingFile {
  size: number
  grownAt: number
  /** Since it has grown last. */
  looks: number
}

const watching = new Set<() => void>()
let clock: NodeJS.Timeout | undefined

/** One clock for all watchers: to wake up costs an idle program more than to look around. Returns how to stop. */
function eachSecond(lookAround: () => void): () => void {
  watching.add(lookAround)
  clock ??= setInterval(() => {
    for (const look of watching) look()
  }, POLL_MS)
  return () => {
    watching.delete(lookAround)
    if (watching.size > 0) return
    clearInterval(clock)
    clock = undefined
  }
}

/** Hands on each file of one kind that lands in certain folders, once it is whole. */
export class FolderWatcher {
  readonly #kind: FileKind
  readonly #onFile: (path: string) => Promise<void>
  #enabled = true
  #run: object | null = null
  #dirs: LandingFolder[] = []
  #listeners: FSWatcher[] = []
  #stopPolling = () => {}
  #retry: NodeJS.Timeout | undefined
  #startedAt = 0
  /** Handled, given up or there from the start; kept over a restart. */
  readonly #seen = new Set<string>()
  readonly #pending = new Map<string, PendingFile>()
  readonly #inflight = new Set<string>()
  readonly #hungUntil = new Map<string, number>()
  /** When folders had changed last, as of their last listing. */
  readonly #listed = new Map<string, number>()
  /** Until when folders that the system watches need no look. */
  readonly #restsUntil = new Map<string, number>()
  /** Folders that are not there yet. */
  readonly #awaited = new Set<string>()

  constructor(kind: FileKind, onFile: (path: string) => Promise<void>) {
    this.#kind = kind
    this.#onFile = onFile
  }

  get isRunning(): boolean {
    return this.#run !== null
  }

  /** Files that land while it is off are never handed on, not even later. */
  setEnabled(enabled: boolean): void {
    this.#enabled = enabled
  }

  async start(): Promise<void> {
    const run = (this.#run = {})
    this.#startedAt = Date.now()
    const dirs = await this.#kind.resolveDirs()
    if (this.#run !== run) return
    this.#dirs = dirs
    const names = dirs.map(({ path, dedicated }) => `${path} (${dedicated ? 'dedicated' : this.#kind.otherFolders})`)
    console.log(`[${this.#kind.tag}] watching: ${names.join(', ') || '(no dirs)'}`)
    for (const { path } of dirs) this.#listen(path)
    this.#stopPolling = eachSecond(() => void this.#lookAround())
    await Promise.all(dirs.map((folder) => this.#runExclusively(folder, () => this.#seed(folder))))
  }

  stop(): void {
    this.#run = null
    this.#stopPolling()
    clearTimeout(this.#retry)
    this.#retry = undefined
    for (const listener of this.#listeners) listener.close()
    this.#listeners = []
    this.#pending.clear()
    this.#hungUntil.clear()
    this.#listed.clear()
    this.#restsUntil.clear()
    this.#awaited.clear()
  }

  #listen(path: string): void {
    const look = () => {
      this.#listed.delete(path)
      this.#restsUntil.set(path, 0)
      void this.#lookAround()
    }
    const hear = (folder: string, heard: (name: string | null) => void) => {
      const listener = watch(folder, (_event, name) => heard(name))
      listener.on('error', () => this.#restsUntil.delete(path)) // The poll goes on.
      this.#listeners.push(listener)
      this.#restsUntil.set(path, 0)
    }
    try {
      hear(path, look)
    } catch {
      this.#awaited.add(path)
      try {
        hear(dirname(path), (name) => {
          if (name !== basename(path) || !this.#awaited.delete(path)) return
          this.#listen(path)
          look()
        })
      } catch {
        // Where nothing is there yet, the poll finds it.
      }
    }
  }

  #names({ path, dedicated }: LandingFolder): Promise<string[]> {
    const { isOfType, isNamedSo } = this.#kind
    return withinLimit(readdir(path), DIR_READ_TIMEOUT_MS).then((names) =>
      names.filter((name) => isOfType(name) && (dedicated || isNamedSo(name))),
    )
  }

  async #seed(folder: LandingFolder): Promise<void> {
    const names = await this.#names(folder).catch(() => []) // Their age tells them from new files.
    for (const name of names) this.#seen.add(`${folder.path}|${name}`)
  }

  async #runExclusively({ path }: LandingFolder, work: () => Promise<void>): Promise<void> {
    if (this.#inflight.has(path)) return
    this.#inflight.add(path)
    try {
      await work()
    } finally {
      this.#inflight.delete(path)
    }
  }

  async #lookAround(): Promise<void> {
    const run = this.#run
    const due = this.#dirs.filter(({ path }) => (this.#restsUntil.get(path) ?? 0) <= Date.now())
    if (due.length === 0) return
    await Promise.all(due.map((folder) => this.#runExclusively(folder, () => this.#scan(folder))))
    if (run === null || run !== this.#run || this.#pending.size === 0 || this.#retry) return
    this.#retry = setTimeout(() => {
      this.#retry = undefined
      void this.#lookAround()
    }, RETRY_MS)
  }

  /** Listing a folder of many thousand pictures every second would be felt. */
  async #isUnchanged(path: string): Promise<boolean> {
    const { mtimeMs } = await withinLimit(stat(path), DIR_READ_TIMEOUT_MS)
    const isQuiet = mtimeMs === this.#listed.get(path) && Date.now() - mtimeMs > QUIET_FOLDER_MS
    this.#listed.set(path, mtimeMs)
    if (!isQuiet || [...this.#pending.keys()].some((key) => key.startsWith(`${path}|`))) return false
    if (this.#restsUntil.has(path)) this.#restsUntil.set(path, Date.now() + REST_MS)
    return true
  }

  async #scan(folder: LandingFolder): Promise<void> {
    const { path } = folder
    if ((this.#hungUntil.get(path) ?? 0) > Date.now()) return
    const run = this.#run
    try {
      if (await this.#isUnchanged(path)) return
      const names = await this.#names(folder)
      for (const name of names) {
        if (this.#run !== run) return
        const key = `${path}|${name}`
        if (!this.#seen.has(key)) await this.#examine(join(path, name), key)
      }
    } catch (error) {
      this.#listed.delete(path)
      if (this.#awaited.has(path) && this.#restsUntil.has(path)) this.#restsUntil.set(path, Date.now() + REST_MS)
      // A folder that was deleted and made again is not the one that the system watches.
      else this.#restsUntil.delete(path)
      if (error instanceof TimeLimitError) this.#hungUntil.set(path, Date.now() + HUNG_DIR_COOLDOWN_MS)
      this.#kind.onListingError?.(path, error as NodeJS.ErrnoException)
    }
  }

  async #examine(path: string, key: string): Promise<void> {
    const run = this.#run
    const outcome = this.#enabled ? await this.#look(path, key) : 'over'
    if (this.#run !== run || outcome === 'pending') return
    this.#pending.delete(key)
    this.#seen.add(key)
    if (outcome === 'whole' && this.#enabled) await this.#onFile(path)
  }

  async #look(path: string, key: string): Promise<'whole' | 'over' | 'pending'> {
    const status = await withinLimit(stat(path), FILE_READ_TIMEOUT_MS).catch(() => null)
    if (status && (!status.isFile() || status.mtimeMs < this.#startedAt - PREEXISTING_GRACE_MS)) return 'over'
    const now = Date.now()
    const before = this.#pending.get(key)
    const size = status?.size ?? before?.size ?? 0
    const file = before?.size === size ? { ...before, looks: before.looks + 1 } : { size, grownAt: now, looks: 1 }
    this.#pending.set(key, file)
    if (status && (await this.#kind.isWhole(path, size, now - file.grownAt))) return 'whole'
    return file.looks >= this.#kind.maxLooks ? 'over' : 'pending'
  }
}

import { spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { hostname, release } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { App, AppEvents, AppInfo } from '../app.ts'
import { Emitter } from '../events.ts'
import { programFolder } from '../folders.ts'
import { offerProgram } from './desktop-entry.ts'
import { launchCommand } from './launch-command.ts'
import { claimInstance, type Release } from './single-instance.ts'

/** Tells a program started by `relaunch` whose end to wait for: it needs the lock and the port of the old one. */
const PREDECESSOR = 'VELLUMATE_PREDECESSOR'
const PREDECESSOR_LIMIT_MS = 5000

function readInfo(): AppInfo {
  const folder = programFolder()
  const { version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as { version: string }
  const { locale, timeZone } = Intl.DateTimeFormat().resolvedOptions()
  return {
    platform: process.platform,
    osRelease: release(),
    architecture: process.arch,
    hostName: hostname(),
    locale,
    timeZone,
    version,
    versions: { node: process.versions.node },
    isPackaged: !existsSync(join(folder, 'tsconfig.json')),
    execPath: process.execPath,
    startedAt: Math.round(performance.timeOrigin),
  }
}

async function predecessorGone(): Promise<void> {
  const pid = Number(process.env[PREDECESSOR])
  delete process.env[PREDECESSOR]
  for (let waited = 0; pid > 0 && waited < PREDECESSOR_LIMIT_MS; waited += 20) {
    try {
      process.kill(pid, 0)
    } catch {
      return
    }
    await wait(20)
  }
}

export class LinuxApp extends Emitter<AppEvents> implements App {
  readonly info = readInfo()
  #release: Release | undefined
  #ready: Promise<void> | undefined

  /** `start` brings the helper up; `end` ends it, without giving way to anything else of ours. */
  constructor(
    readonly start: () => Promise<void>,
    readonly end: () => void,
  ) {
    super()
  }

  async lock(argv: readonly string[]): Promise<boolean> {
    await predecessorGone()
    this.#release = await claimInstance(argv, (theirs) => this.emit('second-launch', theirs))
    if (this.#release && (this.info.isPackaged || process.env.WAYLAND_DISPLAY))
      offerProgram(this.info).catch((error: Error) =>
        console.warn(`[desktop] not among the programs: ${error.message}`),
      )
    return this.#release !== undefined
  }

  ready(): Promise<void> {
    return (this.#ready ??= this.start().catch((error: Error) => {
      console.error(error.message)
      this.exit(1)
    }))
  }

  quit(): void {
    this.emit('before-quit')
    this.emit('will-quit')
    this.exit(0)
  }

  exit(code: number): never {
    this.#release?.()
    this.end()
    process.exit(code)
  }

  relaunch(): void {
    this.#release?.()
    this.#release = undefined
    const [file, ...args] = launchCommand()
    const env = { ...process.env, [PREDECESSOR]: String(process.pid) }
    spawn(file!, [...args, ...process.argv.slice(2)], { env, detached: true, stdio: 'inherit' }).unref()
  }

  focusApp(): void {}
  hideDock(): void {}
  keepRunning(): void {}
  isTrusted(): boolean {
    return true
  }
}

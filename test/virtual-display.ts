import { execFile, spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Desktop } from '../platform/desktop.ts'
import type { LinuxApp } from '../platform/linux/linux-app.ts'
import { createLinuxDesktop } from '../platform/linux/linux-desktop.ts'
import { startSessionBus, startVirtualDisplay } from '../scripts/virtual-display.mjs'
import { removeFolder } from './remove-folder.ts'

const runFile = promisify(execFile)

export interface TestDisplay {
  /** The folder that stands for the user's home. */
  home: string
  /** Runs a tool on this display and answers what it prints, trimmed. */
  run(file: string, ...args: string[]): Promise<string>
  /** Starts another program, ended with the display. */
  open(file: string, ...args: string[]): ChildProcess
  /** Whether anything on the screen has this colour, given as "#rrggbb". */
  shows(colour: string): Promise<boolean>
  /** The program's desktop on this display. */
  createDesktop(): Desktop
  /** Opens another program's window with a text field; answers what stands in it. */
  openTextField(): Promise<{ text(): string; program: ChildProcess }>
  /** Has something ended with the display, before all that was there when it came. */
  endAtStop(end: () => void): void
  /** Ends what was started here and puts the environment back. */
  stop(): Promise<void>
}

const TEXT_FIELD = `
imports.gi.versions.Gtk = '3.0'
const { Gtk } = imports.gi
Gtk.init(null)
const window = new Gtk.Window({ title: 'Another program' })
const field = new Gtk.Entry()
field.connect('changed', () => print(JSON.stringify(field.text)))
field.connect('focus-in-event', () => print(JSON.stringify(field.text)))
window.add(field)
window.show_all()
Gtk.main()`

/**
 * A desktop for one test file: its own X server with a window manager, its own home and folders, and a session bus when
 * wanted. While it runs, the environment of this process points at it.
 */
export async function startTestDisplay({ bus = false, size = '1440x900' } = {}): Promise<TestDisplay> {
  const home = mkdtempSync(join(tmpdir(), 'vellumate-home-'))
  const runtime = join(home, 'run')
  mkdirSync(runtime, { mode: 0o700 })
  const { display, stop: stopDisplay } = await startVirtualDisplay(size)
  const session = bus ? await startSessionBus() : undefined
  // A desktop that outlived its display would start again on the developer's own.
  const ends = [stopDisplay, () => session?.stop()]
  const endAtStop = (end: () => void) => void ends.push(end)
  const endAll = () => {
    for (const end of ends.splice(0).toReversed()) end()
  }
  // Test runs that are cut short must leave nothing behind either.
  process.once('exit', endAll)

  const before = { ...process.env }
  Object.assign(process.env, {
    DISPLAY: display,
    HOME: home,
    XDG_CONFIG_HOME: join(home, '.config'),
    XDG_DATA_HOME: join(home, '.local/share'),
    XDG_CACHE_HOME: join(home, '.cache'),
    XDG_RUNTIME_DIR: runtime,
    // An address where nobody answers keeps programs from starting a bus of their own.
    DBUS_SESSION_BUS_ADDRESS: session?.address ?? `unix:path=${runtime}/no-bus`,
    NO_AT_BRIDGE: '1',
  })
  delete process.env.WAYLAND_DISPLAY

  const run = async (file: string, ...args: string[]) => (await runFile(file, args)).stdout.trim()
  while (!(await run('xprop', '-root', '_NET_SUPPORTING_WM_CHECK')).includes('window id'))
    await new Promise((resolve) => setTimeout(resolve, 20))

  const shows = async (colour: string) => {
    const grab = ['-loglevel', 'error', '-f', 'x11grab', '-video_size', size, '-i', display, '-frames:v', '1']
    const { stdout: pixels } = await runFile('ffmpeg', [...grab, '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'], {
      encoding: 'buffer',
      maxBuffer: 1 << 26,
    })
    const wanted = Buffer.from(colour.slice(1), 'hex')
    let at = pixels.indexOf(wanted)
    while (at % 3 > 0) at = pixels.indexOf(wanted, at + 1)
    return at >= 0
  }

  const open = (file: string, ...args: string[]) => {
    const program = spawn(file, args, { stdio: ['ignore', 'pipe', 'ignore'] })
    endAtStop(() => program.kill())
    return program
  }

  return {
    home,
    run,
    open,
    shows,
    endAtStop,
    createDesktop() {
      const desktop = createLinuxDesktop()
      endAtStop(() => (desktop.app as LinuxApp).end())
      return desktop
    },
    async openTextField() {
      // Without a language, `print` has no letters but Latin ones.
      const program = open('env', 'LC_ALL=C.UTF-8', 'gjs', '-c', TEXT_FIELD)
      let last = ''
      program.stdout!.on('data', (text: Buffer) => (last = String(text).trim().split('\n').at(-1)!))
      // Its first line says that it has the focus.
      await once(program.stdout!, 'data')
      return { program, text: () => JSON.parse(last) as string }
    },
    async stop() {
      process.off('exit', endAll)
      endAll()
      for (const name of Object.keys(process.env)) if (!(name in before)) delete process.env[name]
      Object.assign(process.env, before)
      removeFolder(home)
    },
  }
}

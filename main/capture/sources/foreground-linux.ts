import { readFile, readlink } from 'node:fs/promises'
import { basename } from 'node:path'
import type { ActiveWindow } from '../../../platform/screen.ts'
import type { Tools } from '../../core/processes.ts'
import { linuxAppName } from './app-icons-linux.ts'
import { UNKNOWN_SOURCE } from './foreground-record.ts'
import type { ForegroundSource } from './foreground-source.ts'

const LIMIT_MS = 1200
/** The kernel cuts command names to this length. */
const MAX_COMM = 15

/** The kernel has followed every link already; an executable replaced by an update is marked as deleted. */
const executableOf = async (pid: string): Promise<string> =>
  (await readlink(`/proc/${pid}/exe`).catch(() => '')).replace(/ \(deleted\)$/, '')

async function commandOf(pid: string, executable: string): Promise<string> {
  const name = (await readFile(`/proc/${pid}/comm`, 'utf8').catch(() => '')).trim()
  const file = basename(executable)
  return !name || (name.length === MAX_COMM && file.startsWith(name)) ? file : name
}

let askDesktop: () => Promise<ActiveWindow | null> = async () => null

/** Under Wayland tools see only some windows: the desktop is asked first. */
export function setWindowLookup(ask: typeof askDesktop): void {
  askDesktop = ask
}

interface Named extends Omit<ActiveWindow, 'program'> {
  /** What the window's program calls itself, the more exact name first. */
  classes(): Promise<readonly string[]>
}

async function describeWindow({ pid, classes, title }: Named): Promise<ForegroundSource> {
  const appPath = pid ? await executableOf(String(pid)) : ''
  // In a sandbox processes have other numbers: outside, that number belongs to a part of the system without a program.
  const processName = appPath ? await commandOf(String(pid), appPath) : ''
  const windowTitle = title || null
  // Our own windows belong to a helper process; its interpreter says nothing to anyone.
  if (processName === 'vellumate') return { ...UNKNOWN_SOURCE, appName: 'Vellumate', windowTitle }
  return {
    ...UNKNOWN_SOURCE,
    appName: (await nameOf(processName, classes)) || null,
    processName: processName || null,
    appPath: appPath || null,
    windowTitle,
  }
}

/** Some programs run under names that no user knows, or inside an interpreter: the desktop knows their windows. */
async function nameOf(processName: string, classes: Named['classes']): Promise<string> {
  if (await linuxAppName(processName)) return processName
  const names = await classes()
  for (const name of names) {
    const known = await linuxAppName(name)
    if (known) return known
  }
  return processName || (names[0] ?? '')
}

/** Starting a tool for each of several copies in a row would be felt. Numbers of windows are used again: only the last. */
let lastWindow = { key: '', classes: [] as readonly string[] }

export async function getLinuxForegroundSource(tools: Tools): Promise<ForegroundSource> {
  const window = await askDesktop()
  if (window) return describeWindow({ ...window, classes: async () => [window.program].filter(Boolean) })
  const ask = async (file: string, args: readonly string[]) =>
    (await tools.run(file, args, { limit: LIMIT_MS })).stdout.toString('utf8').trim()

  const front = await ask('xdotool', ['getactivewindow'])
  if (/^\d+$/.test(front)) {
    // Of this very window: another may have come to the front, and a title would go with another program's name.
    const [pid, title] = await Promise.all([
      ask('xdotool', ['getwindowpid', front]),
      ask('xdotool', ['getwindowname', front]),
    ])
    const key = [front, pid, title].join('|')
    const classes = async () => {
      if (lastWindow.key === key) return lastWindow.classes
      const answer = await ask('xprop', ['-id', front, 'WM_CLASS'])
      // The class stands behind the name of the one window.
      lastWindow = { key, classes: [...answer.matchAll(/"([^"]+)"/g)].map(([, name]) => name!).toReversed() }
      return lastWindow.classes
    }
    return describeWindow({ pid: /^\d+$/.test(pid) ? Number(pid) : null, title, classes })
  }
  // Without `--norc` bash would read the user's own set-up first, as its input is a socket: that can take seconds.
  const windowClass = await ask('bash', ['--norc', '-c', 'xprop -id "$(xdotool getactivewindow)" WM_CLASS 2>/dev/null'])
  return { ...UNKNOWN_SOURCE, appName: /"([^"]+)"$/.exec(windowClass)?.[1] ?? null }
}

import { readFile, readlink } from 'node:fs/promises'
import { basename } from 'node:path'
import type { ActiveWindow } from '../../../platform/screen.ts'
import type { Tools } from '../../core/processes.ts'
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

/** A program without a known process goes by what it calls itself. */
async function describeWindow({ pid, program, title }: ActiveWindow): Promise<ForegroundSource> {
  const appPath = pid ? await executableOf(String(pid)) : ''
  const appName = pid ? await commandOf(String(pid), appPath) : program
  const windowTitle = title || null
  // Our own windows belong to a helper process; its interpreter says nothing to anyone.
  if (appName === 'vellumate') return { ...UNKNOWN_SOURCE, appName: 'Vellumate', windowTitle }
  return { ...UNKNOWN_SOURCE, appName: appName || null, appPath: appPath || null, windowTitle }
}

export async function getLinuxForegroundSource(tools: Tools): Promise<ForegroundSource> {
  const window = await askDesktop()
  if (window) return describeWindow(window)
  const ask = async (file: string, args: readonly string[]) =>
    (await tools.run(file, args, { limit: LIMIT_MS })).stdout.toString('utf8').trim()

  if (/^\d+$/.test(await ask('xdotool', ['getactivewindow']))) {
    const [pid, title] = await Promise.all([
      ask('xdotool', ['getactivewindow', 'getwindowpid']),
      ask('xdotool', ['getactivewindow', 'getwindowname']),
    ])
    return describeWindow({ pid: /^\d+$/.test(pid) ? Number(pid) : null, program: '', title })
  }
  const windowClass = await ask('bash', ['-c', 'xprop -id "$(xdotool getactivewindow)" WM_CLASS 2>/dev/null'])
  return { ...UNKNOWN_SOURCE, appName: /"([^"]+)"$/.exec(windowClass)?.[1] ?? null }
}

import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, rmSync, symlinkSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { builtPath } from '../folders.ts'
import { runtimeFolder } from './runtime-folder.ts'
import { isClaimed } from './single-instance.ts'

/** Where the program is on PATH, if it is there. */
export function findTool(name: string): string | undefined {
  return (process.env.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .map((folder) => join(folder, name))
    .find(existsSync)
}

/** Starts the process behind all windows, which then waits for its first call. */
export function spawnHelper(): ChildProcess {
  const gjs = findTool('gjs')
  if (!gjs) throw new Error('Vellumate needs GJS: install the package "gjs".')
  // Transparent pages are put together by the graphics card; drawing their parts without it costs 50 MiB less.
  const env = {
    ...process.env,
    GDK_BACKEND: process.env.WAYLAND_DISPLAY ? 'wayland,x11' : 'x11',
    WEBKIT_SKIA_ENABLE_CPU_RENDERING: '1',
  }
  const stdio = ['ignore', 'inherit', 'inherit', 'pipe'] as const
  // In a group of its own, so that Ctrl+C in a terminal reaches only the core, which ends things in order.
  return spawn(ownName(gjs), ['-m', builtPath('linux-helper.js')], { env, stdio: [...stdio], detached: true })
}

/**
 * Starts it while the program itself is still being read. Undefined when that fails, which the program's own attempt
 * explains, and when another instance seems to run: that one has a helper.
 */
export function spawnHelperAhead(): ChildProcess | undefined {
  try {
    if (isClaimed()) return undefined
    const child = spawnHelper()
    child.on('error', () => {})
    return child.pid ? child : undefined
  } catch {
    return undefined
  }
}

/** The system names a process after the file it was started by, and windows after their process. */
function ownName(gjs: string): string {
  const link = join(runtimeFolder(), 'vellumate')
  rmSync(link, { force: true })
  symlinkSync(gjs, link)
  return link
}

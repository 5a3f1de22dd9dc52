import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import type { Tools } from '../core/processes.ts'

/** In a dedicated folder every file of the right type counts, elsewhere only those named like what is looked for. */
export interface LandingFolder {
  path: string
  dedicated: boolean
}

const DEFAULTS_LIMIT_MS = 3000

/** Where macOS saves screenshots, when the user has chosen a folder. */
export async function macScreencaptureLocation(tools: Tools): Promise<string | null> {
  if (tools.platform !== 'darwin') return null
  const args = ['read', 'com.apple.screencapture', 'location']
  const { stdout } = await tools.run('defaults', args, { limit: DEFAULTS_LIMIT_MS })
  const location = stdout.toString('utf8').trim()
  return location ? location.replace(/^~(?=\/|$)/, () => homedir()) : null
}

/** The first entry for a path wins. */
const distinct = (folders: readonly LandingFolder[]): LandingFolder[] =>
  folders.filter(({ path }, at) => folders.findIndex((folder) => folder.path === path) === at)

const inHome = (dedicated: boolean, ...paths: string[]): LandingFolder[] =>
  paths.map((path) => ({ path: join(homedir(), path), dedicated }))

const SCREENSHOTS: Partial<Record<NodeJS.Platform, () => LandingFolder[]>> = {
  darwin: () => [...inHome(true, 'Pictures/Screenshots'), ...inHome(false, 'Desktop')],
  win32: () => [...inHome(true, 'Pictures/Screenshots', 'OneDrive/Pictures/Screenshots'), ...inHome(false, 'Pictures')],
  linux: () => [...inHome(true, 'Pictures/Screenshots'), ...inHome(false, 'Pictures', 'Desktop')],
}

const RECORDINGS: Partial<Record<NodeJS.Platform, () => LandingFolder[]>> = {
  darwin: () => [...inHome(true, 'Movies/Screen Recordings'), ...inHome(false, 'Pictures/Screenshots', 'Desktop')],
  win32: () => [...inHome(true, 'Videos/Captures'), ...inHome(false, 'Videos', 'Desktop')],
  linux: () => [...inHome(true, 'Videos/Screencasts'), ...inHome(false, 'Videos', 'Desktop')],
}

export async function resolveScreenshotDirs(tools: Tools): Promise<LandingFolder[]> {
  const chosen = await macScreencaptureLocation(tools)
  const usual = SCREENSHOTS[tools.platform]?.() ?? []
  return distinct([...(chosen ? [{ path: resolve(chosen), dedicated: true }] : []), ...usual])
}

export async function resolveRecordingDirs(tools: Tools): Promise<LandingFolder[]> {
  const chosen = await macScreencaptureLocation(tools)
  const usual = RECORDINGS[tools.platform]?.() ?? []
  const isDesktop = chosen && resolve(chosen) === join(homedir(), 'Desktop')
  return distinct([...(chosen ? [{ path: resolve(chosen), dedicated: !isDesktop }] : []), ...usual])
}

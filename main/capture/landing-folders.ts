import { readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { userFolder } from '../../platform/folders.ts'
import type { Tools } from '../core/processes.ts'
import { withinLimit } from '../core/time-limit.ts'

/** In a dedicated folder every file of the right type counts, elsewhere only those named like what is looked for. */
export interface LandingFolder {
  path: string
  dedicated: boolean
}

const DEFAULTS_LIMIT_MS = 3000
const LISTING_LIMIT_MS = 2500

/** What systems call a screenshot, and folders of them, in the languages that they speak. */
const SCREENSHOT_NAMES = [
  'screen ?shot',
  "captures? d['’][eé]?cran",
  'capturas? de (?:pantalla|tela|ecrã)',
  'captura desde',
  'bildschirmfoto',
  'schermat[ae]',
  'immagine dello schermo',
  'scherm(?:afdruk|foto)',
  'skärmbild',
  'skærmbillede',
  'skjermbilde',
  'kuvakaappau[sk]',
  'zrzuty? ekranu',
  'sním(?:ek|ky) obrazovky',
  'képernyő(?:kép|fotó)',
  'captur[aă] de ecran',
  'ekran (?:görüntü|resm)',
  'сним(?:ок|ки) экрана',
  'знім(?:ок|ки) екрана',
  'στιγμιότυπ',
  'スクリーンショット',
  '스크린샷',
  '屏幕快照',
  '截图',
  '截圖',
  '螢幕快照',
]
const RECORDING_NAMES = [
  'screen ?recording',
  'screenrecord',
  'screencast',
  "capture d['’]?écran",
  'grabación de pantalla',
  'enregistrement',
  'bildschirmauf(?:nahme|zeichnung)',
]
const startsLike = (names: readonly string[]) => {
  const pattern = new RegExp(`^(?:${names.join('|')})`, 'i')
  // macOS takes accented letters apart.
  return (name: string) => pattern.test(name.normalize('NFC'))
}
export const isScreenshotName = startsLike(SCREENSHOT_NAMES)
export const isRecordingName = startsLike(RECORDING_NAMES)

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
}

const RECORDINGS: Partial<Record<NodeJS.Platform, () => LandingFolder[]>> = {
  darwin: () => [...inHome(true, 'Movies/Screen Recordings'), ...inHome(false, 'Pictures/Screenshots', 'Desktop')],
  win32: () => [...inHome(true, 'Videos/Captures'), ...inHome(false, 'Videos', 'Desktop')],
}

const GETTEXT_LIMIT_MS = 1000

/**
 * The folder that a Linux desktop makes for what it saves carries a name of the user's language, as does the folder
 * around it.
 */
async function linuxFolders(tools: Tools, around: string, usual: string, isNamedSo: (name: string) => boolean) {
  const args = ['-d', 'gnome-shell', usual]
  const { stdout } = await tools.run('gettext', args, { limit: GETTEXT_LIMIT_MS })
  const there = await withinLimit(readdir(around, { withFileTypes: true }), LISTING_LIMIT_MS).catch(() => [])
  const named = there.flatMap((entry) => (entry.isDirectory() && isNamedSo(entry.name) ? entry.name : []))
  const names = [usual, stdout.toString('utf8').trim(), ...named].filter((name) => name && !name.includes('/'))
  const desktop = userFolder(homedir(), 'DESKTOP', 'Desktop')
  return [
    ...names.map((name) => ({ path: join(around, name), dedicated: true })),
    ...[around, desktop].map((path) => ({ path, dedicated: false })),
  ]
}

export async function resolveScreenshotDirs(tools: Tools): Promise<LandingFolder[]> {
  const chosen = await macScreencaptureLocation(tools)
  const pictures = userFolder(homedir(), 'PICTURES', 'Pictures')
  const usual =
    tools.platform === 'linux'
      ? await linuxFolders(tools, pictures, 'Screenshots', isScreenshotName)
      : (SCREENSHOTS[tools.platform]?.() ?? [])
  return distinct([...(chosen ? [{ path: resolve(chosen), dedicated: true }] : []), ...usual])
}

export async function resolveRecordingDirs(tools: Tools): Promise<LandingFolder[]> {
  const chosen = await macScreencaptureLocation(tools)
  const videos = userFolder(homedir(), 'VIDEOS', 'Videos')
  const usual =
    tools.platform === 'linux'
      ? await linuxFolders(tools, videos, 'Screencasts', isRecordingName)
      : (RECORDINGS[tools.platform]?.() ?? [])
  const isDesktop = chosen && resolve(chosen) === join(homedir(), 'Desktop')
  return distinct([...(chosen ? [{ path: resolve(chosen), dedicated: !isDesktop }] : []), ...usual])
}

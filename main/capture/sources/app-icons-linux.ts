import { readFile, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, extname, isAbsolute, join } from 'node:path'
import type { Icon } from './favicons.ts'
import { MIME_BY_EXT } from './icon-types.ts'

const LINUX_ICON_MAX_BYTES = 1024 * 1024
/** From what is sharp on a card down to what must be enlarged; vector files last, as they cost the most to draw. */
const ICON_SIZES = ['256x256', '128x128', '96x96', '64x64', '48x48', 'scalable']

const dataHome = () => process.env.XDG_DATA_HOME || join(homedir(), '.local/share')
const dataDirs = () => (process.env.XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':').filter(Boolean)

export const linuxAppDirs = (): string[] => [
  ...[dataHome(), ...dataDirs()].map((folder) => join(folder, 'applications')),
  '/var/lib/flatpak/exports/share/applications',
  join(homedir(), '.local/share/flatpak/exports/share/applications'),
  '/var/lib/snapd/desktop/applications',
]

export const linuxIconBases = (): string[] => [
  join(homedir(), '.local/share/icons'),
  join(homedir(), '.icons'),
  ...[dataHome(), ...dataDirs()].map((folder) => join(folder, 'icons')),
  '/var/lib/flatpak/exports/share/icons',
]

/** The facts of a desktop entry, in no particular language. */
export function parseDesktopEntry(text: string): Map<string, string> {
  const entry = new Map<string, string>()
  let isEntry = false
  for (const line of text.split(/\r?\n/).map((raw) => raw.trim())) {
    const equals = line.indexOf('=')
    const key = line.slice(0, equals).trim()
    if (line.startsWith('[')) isEntry = line === '[Desktop Entry]'
    else if (isEntry && equals > 0 && !line.startsWith('#') && !key.includes('['))
      entry.set(key, line.slice(equals + 1).trim())
  }
  return entry
}

/** Whether an entry is that of a program known by one of these names, all in lower case. */
export function desktopEntryMatches(
  fileName: string,
  entry: ReadonlyMap<string, string>,
  candidates: readonly string[],
): boolean {
  const lower = (key: string) => (entry.get(key) ?? '').toLowerCase()
  const stem = basename(fileName, '.desktop').toLowerCase()
  const program = basename(lower('Exec').split(/\s+/)[0]!.replace(/^"|"$/g, ''))
  const names = [stem, program, lower('StartupWMClass'), lower('Name')]
  return candidates.some((candidate) => names.includes(candidate) || stem.endsWith(`.${candidate}`))
}

/** A fact of the first entry that has it and is that of a program known by one of these names, in lower case. */
async function findInEntries(key: 'Icon' | 'Name', candidates: readonly string[]): Promise<string | null> {
  for (const folder of linuxAppDirs()) {
    for (const file of await readdir(folder).catch(() => [])) {
      if (!file.endsWith('.desktop')) continue
      const entry = parseDesktopEntry(await readFile(join(folder, file), 'utf8').catch(() => ''))
      const fact = entry.get(key)
      if (fact && desktopEntryMatches(file, entry, candidates)) return fact
    }
  }
  return null
}

/** Applications come and go, but rarely. */
const NAME_KEPT_MS = 10 * 60_000
const names = new Map<string, { name: Promise<string | null>; at: number }>()

/** What the desktop calls a program or a class of windows; null for one that it doesn't list. */
export function linuxAppName(program: string, now = Date.now()): Promise<string | null> {
  const candidate = program.trim().toLowerCase()
  if (!candidate) return Promise.resolve(null)
  const known = names.get(candidate)
  if (known && now >= known.at && now - known.at < NAME_KEPT_MS) return known.name
  const name = findInEntries('Name', [candidate])
  names.set(candidate, { name, at: now })
  return name
}

function iconFiles(name: string): string[] {
  if (isAbsolute(name)) return [name]
  const folders = linuxIconBases().flatMap((base) => ICON_SIZES.map((size) => join(base, 'hicolor', size, 'apps')))
  return [...folders, '/usr/share/pixmaps'].flatMap((folder) =>
    [`${name}.png`, `${name}.svg`].map((file) => join(folder, file)),
  )
}

/** The icon that the desktop shows for an application, found by its program or its name. */
export async function findLinuxDesktopIcon(appName: string, appPath: string): Promise<Icon | null> {
  const candidates = [basename(appPath), appName].map((name) => name.trim().toLowerCase()).filter(Boolean)
  const iconName = candidates.length > 0 ? await findInEntries('Icon', candidates) : null
  for (const path of iconName ? iconFiles(iconName) : []) {
    const mime = MIME_BY_EXT.get(extname(path).toLowerCase())
    const found = mime ? await stat(path).catch(() => null) : null
    if (!mime || !found?.isFile() || found.size > LINUX_ICON_MAX_BYTES) continue
    const data = await readFile(path).catch(() => null)
    if (data?.length) return { data, mime }
  }
  return null
}

import { chmodSync, existsSync, mkdirSync, readFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { dirname, isAbsolute, join } from 'node:path'
import { fileURLToPath } from 'node:url'

interface AppFolders {
  /** Everything that Vellumate keeps for its user. */
  data: string
  home: string
  documents: string
  downloads: string
  temp: string
  /** What comes with the program: icons, models. */
  resources: string
}

function configHome(home: string): string {
  const wish = process.env.XDG_CONFIG_HOME
  return wish && isAbsolute(wish) ? wish : join(home, '.config')
}

function dataFolder(home: string): string {
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support', 'Vellumate')
  if (process.platform === 'win32') return join(process.env.APPDATA || join(home, 'AppData', 'Roaming'), 'Vellumate')
  return join(configHome(home), 'Vellumate')
}

type UserFolder = 'DOCUMENTS' | 'DOWNLOAD' | 'DESKTOP' | 'PICTURES' | 'VIDEOS'

/** On Linux the user's folders carry names of their language, listed in one small file. */
export function userFolder(home: string, key: UserFolder, usual: string): string {
  if (process.platform === 'linux') {
    try {
      const list = readFileSync(join(configHome(home), 'user-dirs.dirs'), 'utf8')
      const path = new RegExp(`^\\s*XDG_${key}_DIR="(.+)"`, 'm').exec(list)?.[1]?.replace(/^\$HOME/, () => home)
      if (path && isAbsolute(path)) return path
    } catch {
      // Most systems without a desktop have no such list.
    }
  }
  return join(home, usual)
}

/** The folder of the whole program: it stands some levels above this code, in its sources and built alike. */
export function programFolder(): string {
  const start = dirname(fileURLToPath(import.meta.url))
  for (let folder = start; dirname(folder) !== folder; folder = dirname(folder))
    if (existsSync(join(folder, 'package.json'))) return folder
  return start
}

/** A file or folder that the build makes, such as "pages". */
export function builtPath(name: string): string {
  return join(programFolder(), 'build', name)
}

/** Read from the environment at each call. */
export function appFolders(): AppFolders {
  const home = homedir()
  return {
    data: dataFolder(home),
    home,
    temp: tmpdir(),
    // These look into the disk, and most callers want the data folder, some of them many times a second.
    get documents() {
      return userFolder(home, 'DOCUMENTS', 'Documents')
    },
    get downloads() {
      return userFolder(home, 'DOWNLOAD', 'Downloads')
    },
    get resources() {
      return join(programFolder(), 'resources')
    },
  }
}

/** Makes sure that a folder is there, and its user's alone: names of files alone tell of sites and copies. */
export function privateFolder(path: string): string {
  mkdirSync(path, { recursive: true, mode: 0o700 })
  try {
    chmodSync(path, 0o700) // Something else may have made it.
  } catch (error) {
    console.warn(`[folders] others may be able to look into ${path}: ${(error as Error).message}`)
  }
  return path
}

/** A folder by the name that pages ask with; "userData" is the data folder. */
export function folderPath(name: string): string {
  const folders: Record<string, string> = { ...appFolders() }
  folders.userData = folders.data!
  if (!Object.hasOwn(folders, name)) throw new Error(`There is no folder named "${name}"`)
  return folders[name]!
}

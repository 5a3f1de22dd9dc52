import { spawn } from 'node:child_process'
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { appFolders, builtPath } from '../folders.ts'
import type { LoginItem } from '../login.ts'
import { installedCommand, launchCommand } from './launch-command.ts'

/** GNOME lends keys only to programs whose entry has a dot in its name. */
const ENTRY = 'com.brennavik.vellumate.desktop'
/** Stands in a command for the links that the program is opened with. */
const LINKS = '%U'

/** A word of a command, as desktop entries quote it: once for the command and once more for the file. */
function quoteWord(word: string): string {
  const quoted = word.replace(/(["`$\\])/g, '\\$1').replace(/%/g, '%%')
  return `"${quoted.replace(/\\/g, '\\\\')}"`
}

const SCHEME_TYPE = 'x-scheme-handler/vellumate'

function entryText(command: readonly string[], ...more: string[]): string {
  const icon = join(builtPath('icons'), 'icon-256.png')
  const exec = command.map((word) => (word === LINKS ? word : quoteWord(word))).join(' ')
  return ['[Desktop Entry]', 'Type=Application', ...more, `Exec=${exec}`, `Icon=${icon}`, 'Terminal=false', ''].join(
    '\n',
  )
}

async function writeEntry(file: string, text: string): Promise<void> {
  await mkdir(dirname(file), { recursive: true })
  await writeFile(`${file}.new`, text)
  await rename(`${file}.new`, file)
}

/**
 * Shows the program among the others. A packaged one is also handed the system's links of its own, as launch arguments.
 * Desktops lend keys only to programs that they know by such an entry.
 */
export async function offerProgram({ isPackaged }: { isPackaged: boolean }): Promise<void> {
  const share = process.env.XDG_DATA_HOME || join(appFolders().home, '.local/share')
  const file = join(share, 'applications', ENTRY)
  // An installed package has brought its entry, and one of a run from the sources would go before it.
  if (installedCommand()) return rm(file, { force: true })
  const links = isPackaged ? [`MimeType=${SCHEME_TYPE};`] : []
  await writeEntry(file, entryText([...launchCommand(), LINKS], 'Name=Vellumate', ...links))
  if (!isPackaged) return
  const tool = spawn('xdg-mime', ['default', ENTRY, SCHEME_TYPE], { stdio: 'ignore' })
  tool.on('error', () => console.warn('[desktop] links open no Vellumate: xdg-utils is missing'))
}

/** How the desktops' own lists of start-up programs turn an entry off. */
const TURNED_OFF = /^(?:Hidden\s*=\s*true|X-(?:GNOME|MATE)-Autostart-enabled\s*=\s*false)\s*$/im

const autostartFile = () => join(dirname(appFolders().data), 'autostart', ENTRY)

export class LinuxLoginItem implements LoginItem {
  async setLoginItem(on: boolean, name: string): Promise<void> {
    if (!on) return rm(autostartFile(), { force: true })
    // A line end in the name would begin an entry of its own.
    const title = `Name=${name.replace(/[\r\n]+/g, ' ')}`
    const command = launchCommand()
    // The entry stays behind when the program is taken off the system, and then does nothing.
    const onlyWhileThere = `TryExec=${command[0]}`
    await writeEntry(autostartFile(), entryText(command, title, onlyWhileThere, 'X-GNOME-Autostart-enabled=true'))
  }

  async getLoginItem(): Promise<boolean> {
    const entry = await readFile(autostartFile(), 'utf8').catch(() => 'Hidden=true')
    return !TURNED_OFF.test(entry)
  }
}

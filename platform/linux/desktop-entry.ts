import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { appFolders } from '../folders.ts'
import type { LoginItem } from '../login.ts'
import { launchCommand } from './linux-app.ts'

/** A word of a command, as desktop entries quote it: once for the command and once more for the file. */
function quoteWord(word: string): string {
  const quoted = word.replace(/(["`$\\])/g, '\\$1').replace(/%/g, '%%')
  return `"${quoted.replace(/\\/g, '\\\\')}"`
}

/** One line each; a line end in a name would begin a key of its own. */
function entryText(name: string, command: readonly string[]): string {
  const oneLine = name.replace(/[\r\n]+/g, ' ')
  const lines = ['[Desktop Entry]', 'Type=Application', `Name=${oneLine}`, `Exec=${command.map(quoteWord).join(' ')}`]
  return [...lines, 'Icon=vellumate', 'Terminal=false', 'X-GNOME-Autostart-enabled=true', ''].join('\n')
}

function autostartFile(): string {
  return join(dirname(appFolders().data), 'autostart', 'vellumate.desktop')
}

export class LinuxLoginItem implements LoginItem {
  async setLoginItem(on: boolean, name: string): Promise<void> {
    const file = autostartFile()
    if (!on) return rm(file, { force: true })
    await mkdir(dirname(file), { recursive: true })
    await writeFile(`${file}.new`, entryText(name, launchCommand()))
    await rename(`${file}.new`, file)
  }

  async getLoginItem(): Promise<boolean> {
    return readFile(autostartFile()).then(
      () => true,
      () => false,
    )
  }
}

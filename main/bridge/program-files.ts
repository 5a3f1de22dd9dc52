import { stat } from 'node:fs/promises'
import { extensionOf } from '../../packages/shared/clip-media.ts'

/** What the systems start when it is opened. */
const PROGRAM_EXTENSIONS = new Set(
  (
    'exe com bat cmd msi msix appx scr pif cpl hta lnk url reg jar vbs vbe js jse wsf wsh ps1 psm1 ' +
    'app command tool workflow scpt scptd applescript pkg mpkg terminal sh bash zsh fish csh run ' +
    'desktop appimage deb rpm flatpakref py pyw pl rb'
  ).split(' '),
)

/** Whether opening a file may run it. */
export async function isProgramFile(path: string): Promise<boolean> {
  if (PROGRAM_EXTENSIONS.has(extensionOf(path))) return true
  if (process.platform === 'win32') return false
  const found = await stat(path).catch(() => null)
  // Files from a FAT or network disk all carry the mark of a program: only without an extension does it tell.
  return Boolean(found?.isFile() && found.mode & 0o111 && !extensionOf(path))
}

import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile, rename } from 'node:fs/promises'
import { dirname, extname, join } from 'node:path'
import { systemTools, type Tools } from '../../core/processes.ts'
import { clearCopiesFolder } from './clear-copies.ts'

/** Prints the file of each item on the macOS pasteboard; pictures without one are written into the folder given. */
const PASTEBOARD_PICTURES_JXA = `
ObjC.import('AppKit')
function run(argv) {
  const items = $.NSPasteboard.generalPasteboard.pasteboardItems
  if (items.isNil()) return ''
  const kinds = [['public.png', 'png'], ['public.tiff', 'tiff'], ['public.jpeg', 'jpg'], ['public.image', 'png']]
  const paths = []
  const add = (path) => { if (!paths.includes(path)) paths.push(path) }
  for (let at = 0; at < items.count; at++) {
    const item = items.objectAtIndex(at)
    const address = item.stringForType('public.file-url')
    // The Finder names files by number: only this property has their path.
    const file = address.isNil() ? address : $.NSURL.URLWithString(address).filePathURL
    if (!file.isNil()) { add(ObjC.unwrap(file.path)); continue }
    for (const [type, extension] of kinds) {
      const picture = item.dataForType(type)
      if (picture.isNil() || Number(picture.length) === 0) continue
      const path = argv[0] + '/new-' + ObjC.unwrap($.NSUUID.UUID.UUIDString) + '.' + extension
      if (picture.writeToFileAtomically(path, true)) add(path)
      break
    }
  }
  return paths.join('\\n')
}`

/** Names a new picture after its bytes, so that no later copy overwrites a file that an earlier clip lists. */
async function nameByContent(path: string): Promise<string> {
  const digest = createHash('sha256')
    .update(await readFile(path))
    .digest('hex')
  const lasting = join(dirname(path), `picture-${digest.slice(0, 32)}${extname(path)}`)
  await rename(path, lasting)
  return lasting
}

/** Several pictures copied at once on macOS come without a file list. Empty elsewhere. */
export async function readMultipleImagesMac(tools: Tools = systemTools): Promise<string[]> {
  if (tools.platform !== 'darwin') return []
  try {
    const folder = await clearCopiesFolder('capture')
    const args = ['-l', 'JavaScript', '-e', PASTEBOARD_PICTURES_JXA, folder]
    const { stdout } = await tools.run('osascript', args, { limit: 5000 })
    const paths = stdout
      .toString('utf8')
      .trim()
      .split('\n')
      .filter((path) => path.startsWith('/') && existsSync(path))
    const named: string[] = []
    for (const path of paths) named.push(path.startsWith(join(folder, 'new-')) ? await nameByContent(path) : path)
    return [...new Set(named)]
  } catch {
    return [] // Without them the copy is still read as one picture or as text.
  }
}

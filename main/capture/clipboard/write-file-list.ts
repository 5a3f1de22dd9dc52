import { spawn } from 'node:child_process'
import { isAbsolute } from 'node:path'
import { pathToFileURL } from 'node:url'
import { filenamesPlist, readFilePathsMacFast } from './copied-files.ts'
import { hasLinuxTool } from '../../core/installed-tools.ts'
import type { SharedClipboard } from './shared-clipboard.ts'

/** How long a clipboard tool may take to become the clipboard's owner. */
const OWNER_CHANGE_MS = 500

/** What other programs can paste afterwards: the files themselves, or only their paths as text. */
export type WrittenFiles = 'files' | 'text' | 'nothing'

/** Puts the files named by its arguments on the macOS pasteboard, small pictures and documents with their contents. */
const WRITE_FILES_JXA = `
ObjC.import('AppKit')
function run(paths) {
  const TYPES = {
    png: 'public.png', jpg: 'public.jpeg', jpeg: 'public.jpeg', tif: 'public.tiff', tiff: 'public.tiff',
    gif: 'com.compuserve.gif', webp: 'org.webmproject.webp', pdf: 'com.adobe.pdf',
  }
  const MAPPED = 1
  const items = paths.map((path) => {
    const item = $.NSPasteboardItem.alloc.init
    item.setStringForType($.NSURL.fileURLWithPath(path).absoluteString, 'public.file-url')
    const name = path.slice(path.lastIndexOf('/') + 1)
    if (name) item.setStringForType(name, 'public.utf8-plain-text')
    const type = TYPES[path.slice(path.lastIndexOf('.') + 1).toLowerCase()]
    if (!type) return item
    const bytes = $.NSData.dataWithContentsOfFileOptionsError(path, MAPPED, null)
    if (!bytes.isNil() && Number(bytes.length) < 52428800) item.setDataForType(bytes, type)
    return item
  })
  const pasteboard = $.NSPasteboard.generalPasteboard
  pasteboard.clearContents
  return pasteboard.writeObjects($(items)) ? 'ok' : 'fail'
}`

/** The paths come as base64 on standard input: no character of a file's name can become a part of the command. */
const WRITE_FILES_POWERSHELL = `
$encoded = [Console]::In.ReadToEnd()
$paths = [Text.Encoding]::UTF8.GetString([Convert]::FromBase64String($encoded)).Split([char]0)
Set-Clipboard -LiteralPath $paths -ErrorAction Stop`

async function writeAsText({ port }: SharedClipboard, paths: readonly string[]): Promise<WrittenFiles> {
  try {
    await port.write({ text: paths.join('\n') })
    return 'text'
  } catch (error) {
    console.error('[clipboard] copied files could not be written:', (error as Error).message)
    return 'nothing'
  }
}

async function macHasAll({ port }: SharedClipboard, count: number): Promise<boolean> {
  const snapshot = await port.snapshot()
  await port.load(snapshot, ['NSFilenamesPboardType'])
  return readFilePathsMacFast(snapshot).length === count
}

export async function writeFilePathsMac(clipboard: SharedClipboard, paths: readonly string[]): Promise<WrittenFiles> {
  try {
    const args = ['-l', 'JavaScript', '-e', WRITE_FILES_JXA, ...paths]
    const { stdout } = await clipboard.tools.run('osascript', args, { limit: 15_000 })
    if (stdout.toString('utf8').trim() === 'ok' && (await macHasAll(clipboard, paths.length))) return 'files'
    await clipboard.port.write({ raw: { NSFilenamesPboardType: Buffer.from(filenamesPlist(paths)) } })
    if (await macHasAll(clipboard, paths.length)) return 'files'
  } catch (error) {
    console.error('[clipboard] files could not be written as files:', (error as Error).message)
  }
  return writeAsText(clipboard, paths)
}

export async function writeFilePathsWin(clipboard: SharedClipboard, paths: readonly string[]): Promise<WrittenFiles> {
  const input = Buffer.from(paths.join('\0')).toString('base64')
  const args = ['-NoProfile', '-NonInteractive', '-Command', WRITE_FILES_POWERSHELL]
  const { ok } = await clipboard.tools.run('powershell.exe', args, { input, limit: 5000 })
  if (ok) return 'files'
  try {
    const names = paths.map((path) => `${path}\0`).join('')
    await clipboard.port.write({ raw: { FileNameW: Buffer.from(`${names}\0`, 'utf16le') } })
    return 'files'
  } catch {
    return writeAsText(clipboard, paths)
  }
}

/** Hands the list to a tool that lives on as the clipboard's owner. Resolves when the clipboard has changed hands. */
function writeThroughTool({ port }: SharedClipboard, file: string, args: readonly string[], list: string) {
  return new Promise<boolean>((resolve) => {
    const settle = (written: boolean) => {
      clearTimeout(timer)
      stopListening()
      resolve(written)
    }
    const timer = setTimeout(settle, OWNER_CHANGE_MS, true)
    const stopListening = port.on('changed', () => settle(true))
    const tool = spawn(file, args, { detached: true, stdio: ['pipe', 'ignore', 'ignore'] })
    tool.on('error', () => settle(false))
    tool.stdin.on('error', () => {}) // A tool that ends early: the read-back shows what came of it.
    tool.stdin.end(list)
    tool.unref()
  })
}

const LINUX_TOOLS = {
  'wl-copy': ['--type', 'text/uri-list'],
  xclip: ['-selection', 'clipboard', '-t', 'text/uri-list'],
}

export async function writeFilePathsLinux(clipboard: SharedClipboard, paths: readonly string[]): Promise<WrittenFiles> {
  // A Windows path copied from a text has no address here; made one, it would name a file in the working directory.
  if (!paths.every((path) => isAbsolute(path))) return writeAsText(clipboard, paths)
  const addresses = paths.map((path) => pathToFileURL(path).href)
  const list = addresses.map((address) => `${address}\n`).join('')
  try {
    // Many file managers paste only what is in their own format, which tools cannot offer beside the list.
    const raw = {
      'x-special/gnome-copied-files': Buffer.from(['copy', ...addresses].join('\n')),
      'text/uri-list': Buffer.from(list),
    }
    await clipboard.port.write({ text: paths.join('\n'), raw })
    return 'files'
  } catch (error) {
    console.error('[clipboard] files are written through a tool:', (error as Error).message)
  }
  const order = process.env.WAYLAND_DISPLAY ? (['wl-copy', 'xclip'] as const) : (['xclip', 'wl-copy'] as const)
  for (const tool of order) {
    if (!(await hasLinuxTool(tool, clipboard.tools))) continue
    if (await writeThroughTool(clipboard, tool, LINUX_TOOLS[tool], list)) return 'files'
  }
  return writeAsText(clipboard, paths)
}

/** Puts files on the clipboard, so that other programs can paste them. Never rejects. */
export async function writeFileObjects(clipboard: SharedClipboard, paths: readonly string[]): Promise<WrittenFiles> {
  if (paths.length === 0) return 'nothing'
  const { platform } = clipboard.tools
  if (platform === 'win32') return writeFilePathsWin(clipboard, paths)
  return platform === 'darwin' ? writeFilePathsMac(clipboard, paths) : writeFilePathsLinux(clipboard, paths)
}

import { access } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import type { ClipboardSnapshot } from '../../../platform/clipboard.ts'
import { computeClipHash } from '../../core/content-hash.ts'
import type { Tools } from '../../core/processes.ts'
import type { SeenClipboard } from './seen-clipboard.ts'
import { TimeLimitError, withinLimit } from '../../core/time-limit.ts'

export const FILE_LIST_FORMATS = [
  'text/uri-list',
  'public.file-url',
  'NSFilenamesPboardType',
  'x-special/gnome-copied-files',
]

const EXISTS_LIMIT_MS = 1500

/** A drive that wakes up says nothing for a while, and one that was taken away for minutes: what they hold is not gone. */
const exists = (path: string | Buffer): Promise<boolean> =>
  withinLimit(access(path), EXISTS_LIMIT_MS).then(
    () => true,
    (error: unknown) => error instanceof TimeLimitError,
  )

async function existing(paths: readonly string[]): Promise<string[]> {
  const found = await Promise.all(paths.map(exists))
  return paths.filter((_, at) => found[at])
}

interface ListedFile {
  path: string
  /** Its name as the disk has it: one in another encoding than UTF-8 cannot be written as text. */
  bytes: Buffer
}

function localFile(uri: string): ListedFile[] {
  try {
    const path = fileURLToPath(uri)
    return [{ path, bytes: Buffer.from(path) }]
  } catch (error) {
    const encoded = error instanceof URIError && /^file:\/\/(\/.*)$/i.exec(uri)?.[1]
    if (!encoded) return [] // A file of another machine, or no address at all.
    const decoded = Buffer.from(encoded)
      .toString('latin1')
      .replace(/%([\da-f]{2})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
    const bytes = Buffer.from(decoded, 'latin1')
    return [{ path: bytes.toString('utf8'), bytes }]
  }
}

/**
 * The files of a "text/uri-list", or of what file managers offer beside it with "copy" or "cut" on top. Where some are
 * there, the others are listed too: the clip tells which are missing.
 */
export async function parseUriList(bytes: Uint8Array): Promise<string[]> {
  const lines = Buffer.from(bytes).toString('utf8').split(/\r?\n/)
  const files = lines.map((line) => line.trim()).flatMap((line) => (/^file:\/\//i.test(line) ? localFile(line) : []))
  const found = await Promise.all(files.map((file) => exists(file.bytes)))
  return found.includes(true) ? files.map(({ path }) => path) : []
}

/** Reads the list of file names that macOS programs have offered since before file addresses. */
export function parseFilenamesPlist(text: string): string[] {
  const values = text.matchAll(/<string>([^<]*)<\/string>/g)
  return [...values]
    .map(([, value]) =>
      value!
        .replaceAll('&lt;', '<')
        .replaceAll('&gt;', '>')
        .replaceAll('&quot;', '"')
        .replace(/&#(\d+);/g, (reference, code) => (code <= 0x10ffff ? String.fromCodePoint(Number(code)) : reference))
        .replaceAll('&amp;', '&'),
    )
    .filter((path) => path.startsWith('/'))
}

export function filenamesPlist(paths: readonly string[]): string {
  const escaped = paths.map((path) => path.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;'))
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">',
    `<plist version="1.0"><array>${escaped.map((path) => `<string>${path}</string>`).join('')}</array></plist>`,
  ].join('\n')
}

export function parseWindowsFileNameW(bytes: Uint8Array): string[] {
  const names = Buffer.from(bytes).toString('utf16le').split('\0')
  return names.flatMap((name) => name.trim() || [])
}

/** Prints a path a line for what the pasteboard holds as addresses of files. */
const PASTEBOARD_FILES = `
use framework "AppKit"
set pasteboard to current application's NSPasteboard's generalPasteboard()
set addresses to pasteboard's readObjectsForClasses:{current application's NSURL} options:(missing value)
if addresses is missing value then return ""
return ((addresses's valueForKey:"path")'s componentsJoinedByString:linefeed) as text`

const CLIPBOARD_FILES =
  '[Console]::OutputEncoding = [Text.Encoding]::UTF8; Get-Clipboard -Format FileDropList | ForEach-Object { $_.FullName }'

const outputLines = (output: Buffer): string[] =>
  output
    .toString('utf8')
    .trim()
    .split(/\r?\n/)
    .filter((line) => line.trim())

/** What macOS programs call the copied files in the old way; empty when they don't. */
export const readFilePathsMacFast = (snapshot: ClipboardSnapshot): string[] =>
  parseFilenamesPlist(snapshot.bytes('NSFilenamesPboardType').toString('utf8'))

export async function readFilePathsMac(tools: Tools): Promise<string[]> {
  const { stdout } = await tools.run('osascript', ['-e', PASTEBOARD_FILES], { limit: 1500 })
  return outputLines(stdout)
}

export async function readFilePathsWin(tools: Tools): Promise<string[]> {
  const args = ['-NoProfile', '-NonInteractive', '-Command', CLIPBOARD_FILES]
  const { stdout } = await tools.run('powershell.exe', args, { limit: 3000 })
  return outputLines(stdout).map((line) => line.trim())
}

const selectionSignature = (bytes: Buffer) => `${bytes.length}:${computeClipHash('file', bytes.toString('hex'))}`

async function macFilePaths(snapshot: ClipboardSnapshot, seen: SeenClipboard, tools: Tools): Promise<string[]> {
  const named = readFilePathsMacFast(snapshot)
  if (named.length > 0) return named
  const signature = selectionSignature(snapshot.bytes('public.file-url'))
  if (signature !== seen.lastFileBufSig || !seen.lastFileBufPaths) {
    seen.lastFileBufPaths = await existing(await readFilePathsMac(tools))
    seen.lastFileBufSig = signature
  }
  return [...seen.lastFileBufPaths]
}

async function windowsFilePaths(snapshot: ClipboardSnapshot, seen: SeenClipboard, tools: Tools): Promise<string[]> {
  const bytes = snapshot.bytes('FileNameW')
  if (bytes.length === 0) return []
  const signature = selectionSignature(bytes)
  if (signature !== seen.lastFileBufSig || !seen.lastFileBufPaths?.length) {
    const listed = await readFilePathsWin(tools)
    seen.lastFileBufPaths = listed.length > 0 ? listed : parseWindowsFileNameW(bytes)
    seen.lastFileBufSig = signature
  }
  return [...seen.lastFileBufPaths]
}

async function linuxFilePaths(snapshot: ClipboardSnapshot): Promise<string[]> {
  const listed = await parseUriList(snapshot.bytes('text/uri-list'))
  return listed.length > 0 ? listed : parseUriList(snapshot.bytes('x-special/gnome-copied-files'))
}

/** The files and folders on a loaded clipboard. */
export async function extractFilePaths(
  snapshot: ClipboardSnapshot,
  seen: SeenClipboard,
  tools: Tools,
): Promise<string[]> {
  if (tools.platform === 'darwin') {
    const offered = snapshot.formats.some((format) => FILE_LIST_FORMATS.includes(format))
    return offered ? macFilePaths(snapshot, seen, tools) : []
  }
  if (tools.platform !== 'win32') return linuxFilePaths(snapshot)
  const paths = await windowsFilePaths(snapshot, seen, tools)
  if (paths.length > 0) return paths
  const isDrivePath = (line: string) => /^[a-z]:\\/i.test(line)
  const text = snapshot.text()
  const lines = isDrivePath(text) ? text.split(/\r?\n/).filter((line) => line.trim()) : []
  return lines.every(isDrivePath) ? lines : []
}

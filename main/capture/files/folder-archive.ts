import { createReadStream, createWriteStream } from 'node:fs'
import { lstat, mkdir, readdir, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { Transform, type Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { getFileNameLowLevel, openPromise, type Entry } from 'yauzl'
import { ZipFile } from 'yazl'
import { distinctNames, isWithin } from '../../core/safe-segment.ts'

export interface TreeLimits {
  /** Sum of the sizes of all files. */
  maxLogicalBytes: number
  maxEntries: number
  maxDepth: number
}

/** What is in a folder. */
export interface TreeEntry {
  /** Relative, with "/" between its parts; that of a folder ends in one. */
  name: string
  /** The file to read; none for a folder. */
  path?: string
  size: number
  mode: number
  modifiedAt: Date
}

const GIB = 1024 ** 3
/** A file's size is written after its content; one from here on gets the wide form, as it may still grow. */
const WIDE_FROM = 2 * GIB
const UNIX_TYPE = 0xf000
const UNIX_LINK = 0xa000
const UNIX_FILE = 0x8000

export function logicalLimitError(maxLogicalBytes: number): Error {
  const gib = maxLogicalBytes / GIB
  const label = Number.isInteger(gib) && gib >= 1 ? `${gib} GiB` : 'configured'
  return new Error(`asset exceeds the ${label} logical source limit`)
}

/** In an archive, a colon may stand for a drive, and a backslash for a folder. */
const nameInArchive = (name: string): string => name.replace(/[:\\]/g, '_')

/**
 * Lists all that is in a folder, the folder's own name left out, and says when something there was last changed. Links
 * fail: they may lead anywhere.
 */
export async function scanTree(
  root: string,
  limits: TreeLimits,
  onRead?: () => void,
): Promise<{ size: number; changedAt: number; entries: TreeEntry[] }> {
  const entries: TreeEntry[] = []
  let size = 0
  let changedAt = 0
  const scan = async (folder: string, prefix: string, depth: number): Promise<void> => {
    if (depth > limits.maxDepth) throw new Error(`folder exceeds ${limits.maxDepth} levels`)
    const names = await readdir(folder)
    const namesInArchive = distinctNames(names, nameInArchive)
    for (const [at, name] of names.entries()) {
      if (entries.length >= limits.maxEntries) throw new Error(`folder exceeds ${limits.maxEntries} entries`)
      const path = join(folder, name)
      const found = await lstat(path)
      onRead?.()
      // A file may be replaced by one that was written earlier.
      changedAt = Math.max(changedAt, found.ctimeMs)
      const entry = { name: prefix + namesInArchive[at]!, mode: found.mode, modifiedAt: found.mtime }
      if (found.isSymbolicLink()) throw new Error(`symbolic links are not supported: ${name}`)
      if (found.isDirectory()) {
        entries.push({ ...entry, name: `${entry.name}/`, size: 0 })
        await scan(path, `${entry.name}/`, depth + 1)
      } else if (found.isFile()) {
        size += found.size
        if (size > limits.maxLogicalBytes) throw logicalLimitError(limits.maxLogicalBytes)
        entries.push({ ...entry, path, size: found.size })
      } else throw new Error(`unsupported special file: ${name}`)
    }
  }
  await scan(root, '', 0)
  return { size, changedAt, entries }
}

/** A zip archive as it is made: each file is opened when its turn comes. `onRead` hears of each piece read. */
export function zipArchive(entries: Iterable<TreeEntry>, onRead?: () => void, compress = true): Readable {
  const zip = new ZipFile()
  const archive = zip.outputStream as Readable
  // The library tells of some failures only here; the archive then never ends by itself.
  zip.on('error', (error: Error) => archive.destroy(error))
  let beingRead: Readable | undefined
  archive.on('close', () => beingRead?.destroy())
  for (const { name, path, size, mode, modifiedAt: mtime } of entries) {
    if (path === undefined) {
      zip.addEmptyDirectory(name, { mtime, mode })
      continue
    }
    zip.addReadStreamLazy(name, { mtime, mode, compress, forceZip64Format: size >= WIDE_FROM }, (use) => {
      const file = createReadStream(path, { highWaterMark: 256 * 1024 })
      file.on('data', () => onRead?.())
      beingRead = file
      use(null, file)
    })
  }
  zip.end()
  return archive
}

/** The path of an archive's entry, relative and without detours; archives come from other devices and people. */
export function safeArchiveEntryPath(name: string): string {
  const path = name.replaceAll('\\', '/')
  const segments = path.split('/').filter(Boolean)
  const isUnsafe = !path || path.includes('\0') || /^(?:[a-z]:)?\//i.test(path)
  if (isUnsafe || segments.some((segment) => segment === '.' || segment === '..'))
    throw new Error(`unsafe archive entry: ${name}`)
  return segments.join('/')
}

function entryKind(entry: Entry, name: string): 'file' | 'directory' {
  if (/[/\\]$/.test(name)) return 'directory'
  const type = (entry.externalFileAttributes >>> 16) & UNIX_TYPE
  if (type === UNIX_LINK) throw new Error(`symbolic links are not supported: ${name}`)
  if (type !== 0 && type !== UNIX_FILE) throw new Error(`unsupported archive entry: ${name}`)
  return 'file'
}

/** Bytes of all files in an archive, as they will be unpacked. */
export async function unpackedSize(archivePath: string): Promise<number> {
  const archive = await openPromise(archivePath, { decodeStrings: false, autoClose: false })
  let size = 0
  try {
    for await (const entry of archive.eachEntry()) size += entry.uncompressedSize
  } finally {
    archive.close()
  }
  return size
}

/**
 * Unpacks into an empty folder. What is declared and what comes out are both held against the limits. `onProgress` hears
 * which part of the way is done: many small files take as long as one large one, so both bytes and files count.
 */
export async function unpackArchive(
  archivePath: string,
  folder: string,
  limits: TreeLimits & { maxExpansionRatio: number },
  onProgress?: (part: number) => void,
): Promise<void> {
  const archiveBytes = Math.max(1, (await stat(archivePath)).size)
  const maxBytes = Math.min(limits.maxLogicalBytes, archiveBytes * limits.maxExpansionRatio)
  const bomb = () => new Error('archive exceeds decompression safety limits')
  // Names are decoded here, so that one refused is refused in our words.
  const archive = await openPromise(archivePath, { decodeStrings: false, autoClose: false })
  let entries = 0
  let declared = 0
  let written = 0
  const moveTo = (position: number) => onProgress?.((entries / archive.entryCount + position / archiveBytes) / 2)
  const folders = new Set<string>()
  const makeFolder = async (path: string) => {
    if (!folders.has(path)) await mkdir(path, { recursive: true })
    folders.add(path)
  }
  try {
    for await (const entry of archive.eachEntry()) {
      if (++entries > limits.maxEntries) throw new Error(`archive exceeds ${limits.maxEntries} entries`)
      const name = getFileNameLowLevel(entry.generalPurposeBitFlag, entry.fileNameRaw, entry.extraFields, true)
      const path = safeArchiveEntryPath(name)
      if (!path) continue
      if (path.split('/').length > limits.maxDepth) throw new Error(`archive exceeds ${limits.maxDepth} levels`)
      const target = join(folder, path)
      if (!isWithin(folder, target)) throw new Error(`unsafe archive entry: ${name}`)
      if (entryKind(entry, name) === 'directory') {
        await makeFolder(target)
        continue
      }
      declared += entry.uncompressedSize
      if (declared > maxBytes) throw bomb()
      await makeFolder(dirname(target))
      const { relativeOffsetOfLocalHeader: start, compressedSize, uncompressedSize } = entry
      const before = written
      moveTo(start)
      const counted = new Transform({
        transform(chunk: Buffer, _encoding, done) {
          written += chunk.length
          moveTo(start + (compressedSize * (written - before)) / uncompressedSize)
          if (written > maxBytes) done(bomb())
          else done(null, chunk)
        },
      })
      // Of its rights, a file keeps that to be run.
      const mode = (entry.externalFileAttributes >>> 16) & 0o100 ? 0o777 : 0o666
      const file = createWriteStream(target, { flags: 'wx', mode })
      await pipeline(await archive.openReadStreamPromise(entry), counted, file)
    }
  } finally {
    archive.close()
  }
}

import { createWriteStream } from 'node:fs'
import { lstat, mkdir, open, readdir, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { Transform, type Readable } from 'node:stream'
import { finished, pipeline } from 'node:stream/promises'
import { getFileNameLowLevel, openPromise, type Entry } from 'yauzl'
import { ZipFile } from 'yazl'
import type { FileLeftBehind } from '../../../packages/shared/clip.ts'
import { nameWithReasons } from '../../../packages/shared/files-left-behind.ts'
import { pieceOf } from '../../core/file-hash.ts'
import { distinctNames, isWithin } from '../../core/safe-segment.ts'
import { pathIn, textOfName } from './paths-on-disk.ts'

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
  path?: string | Buffer
  size: number
  mode: number
  modifiedAt: Date
}

const GIB = 1024 ** 3
/** A file's size is written after its content; one from here on gets the wide form, as it may still grow. */
const WIDE_FROM = 2 * GIB
/** Of the user, of the group and of everybody: to read, to write and to run. A new file gets those that the system lends. */
const ALL_RIGHTS = 0o777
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

interface Tree {
  /** Bytes of all files. */
  size: number
  /** When something in the folder was last changed. */
  changedAt: number
  entries: TreeEntry[]
  /** What the archive lacks, by its names there. */
  missing: FileLeftBehind[]
}

const REASONS: Record<string, string> = {
  EACCES: 'may not be read',
  EPERM: 'may not be read',
  ENOENT: 'removed before it was copied',
}

/** Without a file that cannot be had, the rest of its folder is still worth keeping. Other errors are thrown again. */
function leaveOut(missing: FileLeftBehind[], name: string, error: unknown): void {
  const reason = REASONS[(error as NodeJS.ErrnoException).code ?? '']
  if (!reason) throw error
  missing.push({ name, reason })
}

/** Lists all that is in a folder, the folder's own name left out. Links fail: they may lead anywhere. */
export async function scanTree(root: string | Buffer, limits: TreeLimits, onRead?: () => void): Promise<Tree> {
  const tree: Tree = { size: 0, changedAt: 0, entries: [], missing: [] }
  const { entries, missing } = tree
  const scan = async (names: Buffer[], folder: string | Buffer, prefix: string, depth: number): Promise<void> => {
    if (depth > limits.maxDepth) throw new Error(`folder exceeds ${limits.maxDepth} levels`)
    const namesInArchive = distinctNames(
      names.map((name) => name.toString('latin1')),
      (name) => nameInArchive(textOfName(Buffer.from(name, 'latin1'))),
    )
    for (const [at, nameOnDisk] of names.entries()) {
      if (entries.length >= limits.maxEntries) throw new Error(`folder exceeds ${limits.maxEntries} entries`)
      const path = pathIn(folder, nameOnDisk)
      const name = prefix + namesInArchive[at]!
      try {
        const found = await lstat(path)
        onRead?.()
        // A file may be replaced by one that was written earlier.
        tree.changedAt = Math.max(tree.changedAt, found.ctimeMs)
        const entry = { mode: found.mode, modifiedAt: found.mtime }
        if (found.isSymbolicLink()) throw new Error(`symbolic links are not supported: ${textOfName(nameOnDisk)}`)
        if (found.isDirectory()) {
          const namesInside = await readdir(path, { encoding: 'buffer' })
          entries.push({ ...entry, name: `${name}/`, size: 0 })
          await scan(namesInside, path, `${name}/`, depth + 1)
        } else if (found.isFile()) {
          tree.size += found.size
          if (tree.size > limits.maxLogicalBytes) throw logicalLimitError(limits.maxLogicalBytes)
          entries.push({ ...entry, name, path, size: found.size })
        } else throw new Error(`unsupported special file: ${textOfName(nameOnDisk)}`)
      } catch (error) {
        leaveOut(missing, name, error)
      }
    }
  }
  await scan(await readdir(root, { encoding: 'buffer' }), root, '', 0)
  return tree
}

/**
 * A zip archive as it is made: each file is opened when its turn comes. What cannot be read then is left out, and the archive
 * says so itself, in its comment.
 */
export function zipArchive({ entries, missing }: Pick<Tree, 'entries' | 'missing'>, compress = true): Readable {
  const zip = new ZipFile()
  const archive = zip.outputStream as Readable
  // The library tells of failures only here; the archive then never ends by itself.
  zip.on('error', (error: Error) => archive.destroy(error))
  let beingRead: Readable | undefined
  archive.on('close', () => beingRead?.destroy())

  async function add(): Promise<void> {
    const leftOut = [...missing]
    for (const { name, path, size, mode, modifiedAt: mtime } of entries) {
      if (path === undefined) {
        zip.addEmptyDirectory(name, { mtime, mode })
        continue
      }
      try {
        const file = await open(path)
        beingRead = file.createReadStream({ highWaterMark: pieceOf(size) })
        // Given up while the file was being opened.
        if (archive.destroyed) beingRead.destroy()
      } catch (error) {
        leaveOut(leftOut, name, error)
        continue
      }
      zip.addReadStream(beingRead, name, { mtime, mode, compress, forceZip64Format: size >= WIDE_FROM })
      await finished(beingRead)
    }
    const comment = encodeURIComponent(nameWithReasons(leftOut))
    zip.end({ comment, forceZip64Format: false })
  }
  add().catch((error: Error) => archive.destroy(error))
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

/** Bytes of all files in an archive, as they will be unpacked, and its comment. */
export async function readArchive(archivePath: string): Promise<{ size: number; comment: string }> {
  const archive = await openPromise(archivePath, { decodeStrings: false, autoClose: false })
  let size = 0
  try {
    for await (const entry of archive.eachEntry()) size += entry.uncompressedSize
    return { size, comment: String(archive.comment) }
  } finally {
    archive.close()
  }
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
  const makeFolder = async (path: string, mode = ALL_RIGHTS) => {
    if (!folders.has(path)) await mkdir(path, { recursive: true, mode })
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
      const rights = (entry.externalFileAttributes >>> 16) & ALL_RIGHTS
      if (entryKind(entry, name) === 'directory') {
        await makeFolder(target, rights ? rights | 0o700 : ALL_RIGHTS)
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
      const mode = rights ? rights | 0o600 : 0o666
      const file = createWriteStream(target, { flags: 'wx', mode })
      await pipeline(await archive.openReadStreamPromise(entry), counted, file)
    }
  } finally {
    archive.close()
  }
}

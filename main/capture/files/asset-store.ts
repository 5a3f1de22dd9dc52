import { createHash } from 'node:crypto'
import { createReadStream, createWriteStream, type Stats } from 'node:fs'
import { chmod, lstat, mkdir, open, readdir, rename, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { basename, dirname, join, normalize } from 'node:path'
import { Transform, type Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { FileTransfer, LocalAsset } from '../../../packages/shared/clip.ts'
import { withRoom } from '../../core/disk-room.ts'
import { pieceOf, sha256File } from '../../core/file-hash.ts'
import { isWithin, safeSegment } from '../../core/safe-segment.ts'
import { shownText } from '../../core/shown-text.ts'
import {
  logicalLimitError,
  readArchive,
  scanTree,
  unpackArchive,
  zipArchive,
  type TreeLimits,
} from './folder-archive.ts'
import { isHeldPath } from './held-files.ts'
import { findOnDisk, textOfName } from './paths-on-disk.ts'

export const FILE_TREE_MAX_ENTRIES = 100_000
export const FILE_TREE_MAX_DEPTH = 64
export const FILE_TREE_MAX_EXPANSION_RATIO = 200
export const DEFAULT_READ_TIMEOUT_MS = 60_000
const MAX_LOGICAL_BYTES = 5 * 1024 ** 3
/** Marks what is still being written. */
export const PARTIAL_SUFFIX = '.partial'
const ARCHIVE_NAME = 'transport.zip'
/** Holds a copied file whose own name would be taken for one of the store's. */
const OWN_NAME_FOLDER = 'as-named'
const CHUNK_BYTES = 1024 * 1024
/** Times are rounded on their way through some file systems. */
const TIME_TOLERANCE_MS = 2
/** This file marks the folder of a clip that the library no longer has; its time says since when. */
const ORPHAN_MARK = 'orphaned'

interface AssetStoreOptions extends Partial<TreeLimits> {
  rootDir: string
  /** Where folders of other devices are unpacked. */
  materializedRootDir?: string
  /** Unpacked bytes allowed for each byte of an archive. */
  maxExpansionRatio?: number
  now?: () => number
  /** How long a source may stay silent: a file in the cloud may never come. */
  readTimeoutMs?: number
}

type AssetStatus = Pick<FileTransfer, 'state' | 'error' | 'updatedAt'>

/** Why a copied file could not be kept, as its card shows it. */
export class AssetError extends Error {
  readonly assetStatus: AssetStatus

  constructor(cause: unknown, updatedAt: number) {
    const message = (cause instanceof Error && cause.message) || 'Could not prepare asset'
    super(message, { cause })
    const isGone = message.includes('ENOENT') || message.includes('timed out')
    const state = message.includes('logical source limit') ? 'over-limit' : isGone ? 'source-missing' : 'failed'
    this.assetStatus = { state, error: shownText(cause, message), updatedAt }
  }
}

interface WrittenFile {
  path: string
  storedSize: number
  sha256: string
}

interface Snapshot extends WrittenFile {
  kind: LocalAsset['kind']
  logicalSize: number
  leftOut?: string
}

/** What a snapshot is written from. */
interface Source {
  /** What is done, for the message when it takes too long. */
  label: string
  size: number
  mostBytes?: number
  rights: number
  /** Epoch ms. */
  changedAt: number
  open(): Readable
}

/** Who may do what with a file; its owner always keeps those to read and to change it. */
const rightsOf = (found: Stats): number => (found.mode & 0o777) | (found.isDirectory() ? 0o700 : 0o600)

/** The id and the name of a clip's `index`-th file: the same each time, so that it is recognised. */
export function assetIdentity(clipId: string, sourcePath: string, index: number): { id: string; originalName: string } {
  const originalName = (sourcePath && basename(normalize(sourcePath))) || `asset-${index + 1}`
  const id = createHash('sha256').update([clipId, index, originalName].join('\0')).digest('hex').slice(0, 24)
  return { id, originalName }
}

/** The source may be edited while its copy is taken: the next one is mostly whole. */
const MOST_TRIES = 2

/** Capture and sync work on the same folders, each with a store of its own: work on one target is done once for both. */
const running = new Map<string, Promise<unknown>>()

function once<T>(target: string, work: () => Promise<T>): Promise<T> {
  const job = (running.get(target) as Promise<T> | undefined) ?? work().finally(() => running.delete(target))
  running.set(target, job)
  return job
}

/** Passes bytes on, counting and hashing them. */
function meter(onBytes: (total: number) => void) {
  const hash = createHash('sha256')
  let bytes = 0
  const stream = new Transform({
    highWaterMark: CHUNK_BYTES,
    transform(chunk: Buffer, _encoding, done) {
      hash.update(chunk)
      bytes += chunk.length
      try {
        onBytes(bytes)
        done(null, chunk)
      } catch (error) {
        done(error as Error)
      }
    },
  })
  return { stream, result: () => ({ storedSize: bytes, sha256: hash.digest('hex') }) }
}

const isThere = (path: string | Buffer) =>
  stat(path).then(
    () => true,
    () => false,
  )

/**
 * Keeps a copy of each copied file, and an archive of each copied folder, so that a clip outlives its source.
 * A snapshot is there whole or not at all.
 */
export class AssetStore {
  readonly #rootDir: string
  readonly #materializedRootDir: string
  readonly #limits: TreeLimits & { maxExpansionRatio: number }
  readonly #now: () => number
  readonly #readTimeoutMs: number

  constructor(options: AssetStoreOptions) {
    this.#rootDir = options.rootDir
    this.#materializedRootDir = options.materializedRootDir ?? join(options.rootDir, 'materialized')
    this.#limits = {
      maxLogicalBytes: options.maxLogicalBytes ?? MAX_LOGICAL_BYTES,
      maxEntries: options.maxEntries ?? FILE_TREE_MAX_ENTRIES,
      maxDepth: options.maxDepth ?? FILE_TREE_MAX_DEPTH,
      maxExpansionRatio: options.maxExpansionRatio ?? FILE_TREE_MAX_EXPANSION_RATIO,
    }
    this.#now = options.now ?? Date.now
    this.#readTimeoutMs = options.readTimeoutMs ?? DEFAULT_READ_TIMEOUT_MS
  }

  /**
   * Keeps the `index`-th source of a clip. A finished snapshot is used again unless the source has changed since.
   * `heldPath` is where it can be read once it is gone. Rejects with an `AssetError`.
   */
  async prepareOne(clipId: string, sourcePath: string, index: number, heldPath?: string): Promise<LocalAsset> {
    const { id, originalName: nameAsText } = assetIdentity(clipId, sourcePath, index)
    const folder = join(this.#clipFolder(this.#rootDir, clipId), id)
    const source = await findOnDisk(sourcePath)
    const originalName = Buffer.isBuffer(source) ? textOfName(source.subarray(source.lastIndexOf('/') + 1)) : nameAsText
    // A copy that is being taken since before this call may be that of an older version.
    const earlier = await (running.get(folder) as Promise<LocalAsset> | undefined)?.catch(() => null)
    const isUnchanged = earlier && this.#isUnchanged(source, earlier.snapshotPath, earlier.kind)
    if (await isUnchanged?.catch(() => false)) return earlier!
    return once(folder, async () => {
      try {
        const name = safeSegment(originalName, 'file')
        const isOwnName = name === ARCHIVE_NAME || name.endsWith(PARTIAL_SUFFIX)
        const filePath = join(folder, isOwnName ? OWN_NAME_FOLDER : '', name)
        const archivePath = join(folder, ARCHIVE_NAME)
        await mkdir(dirname(filePath), { recursive: true, mode: 0o700 })
        const snapshot = await this.#snapshotOf(source, filePath, archivePath, heldPath)
        const { kind, path: snapshotPath, logicalSize, storedSize, sha256, leftOut } = snapshot
        return {
          id,
          kind,
          originalName,
          sourcePath,
          snapshotPath,
          logicalSize,
          storedSize,
          sha256,
          ...(kind === 'directory' && { archiveFormat: 'zip' }),
          mode: rightsOf(await stat(snapshotPath)),
          ...(leftOut && { leftOut }),
          status: { state: 'ready', loaded: logicalSize, total: logicalSize, updatedAt: this.#now() },
        }
      } catch (error) {
        await rm(folder, { recursive: true, force: true })
        throw new AssetError(error, this.#now())
      }
    })
  }

  async prepareClip(clipId: string, sourcePaths: readonly string[]): Promise<LocalAsset[]> {
    const assets: LocalAsset[] = []
    for (const [index, path] of sourcePaths.entries()) assets.push(await this.prepareOne(clipId, path, index))
    return assets
  }

  /** Unpacks the archive of a folder, once, and returns where it lies. `onProgress` hears which part is done. */
  extractDirectory(
    archivePath: string,
    clipId: string,
    assetId: string,
    originalName: string,
    onProgress?: (part: number) => void,
  ): Promise<string> {
    const folder = join(this.#clipFolder(this.#materializedRootDir, clipId), safeSegment(assetId, 'asset'))
    const destination = join(folder, safeSegment(originalName, 'folder'))
    return once(destination, async () => {
      if (await isAsNew(destination, archivePath)) return destination
      const staging = destination + PARTIAL_SUFFIX
      try {
        await rm(staging, { recursive: true, force: true })
        await mkdir(folder, { recursive: true, mode: 0o700 })
        // The archive has the rights of its folder. One of an older version, or of a phone, has none for a folder.
        const { mode } = await stat(archivePath)
        await mkdir(staging, { mode: mode & 0o100 ? mode & 0o777 : 0o777 })
        const { size } = await readArchive(archivePath)
        await withRoom(folder, size, (tellWritten) =>
          unpackArchive(archivePath, staging, this.#limits, (part) => {
            tellWritten(part * size)
            onProgress?.(part)
          }),
        )
        await rm(destination, { recursive: true, force: true })
        await rename(staging, destination)
        return destination
      } catch (error) {
        await rm(staging, { recursive: true, force: true })
        throw error
      }
    })
  }

  async removeClip(clipId: string): Promise<void> {
    for (const root of [this.#rootDir, this.#materializedRootDir])
      await rm(this.#clipFolder(root, clipId), { recursive: true, force: true })
  }

  /** Removes what a crash left half written. */
  async cleanupPartials(olderThanMs: number): Promise<number> {
    let removed = 0
    const sweep = async (folder: string): Promise<void> => {
      for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
        const path = join(folder, entry.name)
        const holdsFinished = entry.name === OWN_NAME_FOLDER || path === this.#materializedRootDir
        if (entry.isDirectory()) {
          if (!holdsFinished) await sweep(path)
        } else if (entry.name.endsWith(PARTIAL_SUFFIX) && (await this.#removeOld(path, olderThanMs))) removed++
      }
    }
    await sweep(this.#rootDir)
    return removed
  }

  /**
   * Removes the copies of clips that the library has not had for a while: one that was damaged may come back from its
   * backup.
   */
  async cleanupOrphans(ownedClipIds: Iterable<string> | AsyncIterable<string>, olderThanMs: number): Promise<number> {
    const owned = new Set<string>()
    for await (const id of ownedClipIds) owned.add(clipFolderName(id))
    let removed = 0
    for (const root of new Set([this.#rootDir, this.#materializedRootDir])) {
      for (const entry of await readdir(root, { withFileTypes: true }).catch(() => [])) {
        if (!entry.isDirectory() || entry.name === 'materialized') continue
        const folder = join(root, entry.name)
        const mark = join(folder, ORPHAN_MARK)
        if (owned.has(entry.name)) await rm(mark, { force: true })
        else if (!(await isThere(mark))) await writeFile(mark, '').catch(() => {}) // Another run removes it.
        if (owned.has(entry.name) || !(await this.#isOlder(mark, olderThanMs))) continue
        if (await this.#removeOld(folder, 0)) removed++
      }
    }
    return removed
  }

  /** Fails when the work stays silent for too long: each call of `alive` restarts the timer. */
  async withReadTimeout<T>(label: string, work: (alive: () => void, signal: AbortSignal) => Promise<T>): Promise<T> {
    const stop = new AbortController()
    let timer: NodeJS.Timeout | undefined
    const silence = new Promise<never>((_, reject) => {
      timer = setTimeout(() => {
        const error = new Error(`${label} timed out after ${this.#readTimeoutMs}ms`)
        reject(error)
        stop.abort(error)
      }, this.#readTimeoutMs)
    })
    try {
      return await Promise.race([silence, work(() => timer?.refresh(), stop.signal)])
    } finally {
      clearTimeout(timer)
    }
  }

  #clipFolder(root: string, clipId: string): string {
    const folder = join(root, clipFolderName(clipId))
    if (folder === root || !isWithin(root, folder)) throw new Error('A clip id leads out of its folder')
    return folder
  }

  async #snapshotOf(
    source: string | Buffer,
    filePath: string,
    archivePath: string,
    heldPath?: string,
  ): Promise<Snapshot> {
    const present = async () => (heldPath && !(await isThere(source)) ? heldPath : source)
    const finished = await this.#finishedSnapshot(await present(), filePath, archivePath)
    if (finished) return finished
    for (let tries = 1; ; tries++) {
      // An old copy would take the room of the new one, and a folder may have taken the place of a file.
      for (const path of [filePath, archivePath]) await rm(path, { force: true })
      const snapshot = await this.#takeSnapshot(await present(), filePath, archivePath)
      if (tries === MOST_TRIES || (await this.#isUnchanged(source, snapshot.path, snapshot.kind))) return snapshot
    }
  }

  async #finishedSnapshot(source: string | Buffer, filePath: string, archivePath: string): Promise<Snapshot | null> {
    const path = (await isThere(filePath)) ? filePath : (await isThere(archivePath)) ? archivePath : null
    if (!path) return null
    const kind = path === filePath ? 'file' : 'directory'
    if (!(await this.#isUnchanged(source, path, kind))) return null
    const { size: storedSize } = await stat(path)
    const kept = { path, storedSize, sha256: await sha256File(path) }
    return kind === 'file' ? { kind, logicalSize: storedSize, ...kept } : describeArchive(kept)
  }

  /** Whether a source still is what was kept of it. One that has gone is: its copy is all there is. */
  async #isUnchanged(source: string | Buffer, keptPath: string, kind: LocalAsset['kind']): Promise<boolean> {
    const [found, kept] = await Promise.all([this.#look(source).catch(() => null), stat(keptPath).catch(() => null)])
    if (!found || !kept) return kept !== null
    if (found.isDirectory() !== (kind === 'directory') || rightsOf(found) !== rightsOf(kept)) return false
    const isSameTime = (changedAt: number) => Math.abs(changedAt - kept.mtimeMs) < TIME_TOLERANCE_MS
    if (!found.isDirectory()) return found.size === kept.size && isSameTime(found.mtimeMs)
    const tree = await this.withReadTimeout('scanning folder', (alive) => scanTree(source, this.#limits, alive))
    return isSameTime(Math.max(found.ctimeMs, tree.changedAt))
  }

  #look = (source: string | Buffer): Promise<Stats> =>
    this.withReadTimeout('reading file metadata', () => (isHeldPath(source) ? stat(source) : lstat(source)))

  async #takeSnapshot(source: string | Buffer, filePath: string, archivePath: string): Promise<Snapshot> {
    const found = await this.#look(source)
    if (found.isSymbolicLink()) throw new Error('symbolic links are not supported')
    if (found.isDirectory()) return this.#archiveFolder(source, archivePath, found)
    if (!found.isFile()) throw new Error('unsupported special file')
    const { maxLogicalBytes } = this.#limits
    if (found.size > maxLogicalBytes) throw logicalLimitError(maxLogicalBytes)
    const copy = await this.#write(filePath, {
      label: 'copying file',
      size: found.size,
      mostBytes: maxLogicalBytes,
      rights: rightsOf(found),
      changedAt: found.mtimeMs,
      open: () => createReadStream(source, { highWaterMark: pieceOf(found.size) }),
    })
    return { kind: 'file', logicalSize: copy.storedSize, ...copy }
  }

  async #archiveFolder(source: string | Buffer, archivePath: string, found: Stats): Promise<Snapshot> {
    const folder = await this.withReadTimeout('opening folder', () => open(source))
    try {
      // Cut and pasted, it moves while it is read: Linux still finds what is in it by its handle.
      const root = process.platform === 'linux' ? `/proc/self/fd/${folder.fd}` : source
      return await this.#archiveTree(root, archivePath, found)
    } finally {
      await folder.close()
    }
  }

  async #archiveTree(root: string | Buffer, archivePath: string, found: Stats): Promise<Snapshot> {
    const tree = await this.withReadTimeout('scanning folder', (alive) => scanTree(root, this.#limits, alive))
    const changedAt = Math.max(found.ctimeMs, tree.changedAt)
    const archiveIt = (compress: boolean) =>
      this.#write(archivePath, {
        label: 'archiving folder',
        size: tree.size,
        rights: rightsOf(found),
        changedAt,
        open: () => zipArchive(tree, compress),
      })
    const packed = await archiveIt(true)
    // A disk image of zeros becomes so small that nobody would unpack it: it might as well fill their disk.
    const isTooSmall = tree.size > packed.storedSize * this.#limits.maxExpansionRatio
    return describeArchive(isTooSmall ? await archiveIt(false) : packed)
  }

  /**
   * Writes under a temporary name and renames. The file has the rights of its source, since it may be pasted from here, and
   * says when that was changed. The source is opened last: should it be gone, its stream fails at once, and with nobody
   * listening yet that would end the program.
   */
  async #write(path: string, source: Source): Promise<WrittenFile> {
    const { label, size, mostBytes = Infinity } = source
    const partial = path + PARTIAL_SUFFIX
    await rm(partial, { force: true })
    const written = await withRoom(dirname(path), size, (tellWritten) =>
      this.withReadTimeout(label, async (alive, signal) => {
        const { stream, result } = meter((total) => {
          alive()
          tellWritten(total)
          if (total > mostBytes) throw logicalLimitError(mostBytes) // It grew under the copy.
        })
        await pipeline(source.open(), stream, createWriteStream(partial, { flags: 'wx', mode: 0o600 }), { signal })
        return result()
      }),
    )
    await chmod(partial, source.rights)
    await utimes(partial, source.changedAt / 1000, source.changedAt / 1000)
    await rename(partial, path)
    return { path, ...written }
  }

  #isOlder = (path: string, ms: number): Promise<boolean> =>
    stat(path).then(
      ({ mtimeMs }) => this.#now() - mtimeMs >= ms,
      () => false,
    )

  async #removeOld(path: string, olderThanMs: number): Promise<boolean> {
    try {
      if (olderThanMs > 0 && !(await this.#isOlder(path, olderThanMs))) return false
      await rm(path, { recursive: true })
      return true
    } catch {
      return false // The other store was quicker.
    }
  }
}

const clipFolderName = (clipId: string) => safeSegment(clipId, 'clip')

async function describeArchive(kept: WrittenFile): Promise<Snapshot> {
  const { size, comment } = await readArchive(kept.path)
  return { kind: 'directory', logicalSize: size, leftOut: decodeURIComponent(comment), ...kept }
}

/** Whether a folder was unpacked from its archive as that is now, or from one that has gone. */
async function isAsNew(folder: string, archivePath: string): Promise<boolean> {
  const [unpacked, archive] = await Promise.all([folder, archivePath].map((path) => stat(path).catch(() => null)))
  return !!unpacked && !(archive && archive.ctimeMs > unpacked.ctimeMs)
}

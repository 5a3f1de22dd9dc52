import { createHash } from 'node:crypto'
import { createReadStream, createWriteStream, type Stats } from 'node:fs'
import { lstat, mkdir, readdir, rename, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { basename, dirname, join, normalize } from 'node:path'
import { Transform, type Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { FileTransfer, LocalAsset } from '../../../packages/shared/clip.ts'
import { sha256File } from '../../core/file-hash.ts'
import { isWithin, safeSegment } from '../../core/safe-segment.ts'
import { shownText } from '../../core/shown-text.ts'
import {
  logicalLimitError,
  scanTree,
  unpackArchive,
  unpackedSize,
  zipArchive,
  type TreeLimits,
} from './folder-archive.ts'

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

interface Snapshot {
  kind: LocalAsset['kind']
  path: string
  logicalSize: number
  storedSize: number
  sha256: string
}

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

const isThere = (path: string) =>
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
   * Rejects with an `AssetError`.
   */
  async prepareOne(clipId: string, sourcePath: string, index: number): Promise<LocalAsset> {
    const { id, originalName } = assetIdentity(clipId, sourcePath, index)
    const folder = join(this.#clipFolder(this.#rootDir, clipId), id)
    // A copy that is being taken since before this call may be that of an older version.
    const earlier = await (running.get(folder) as Promise<LocalAsset> | undefined)?.catch(() => null)
    const isUnchanged = earlier && this.#isUnchanged(sourcePath, earlier.snapshotPath, earlier.kind)
    if (await isUnchanged?.catch(() => false)) return earlier!
    return once(folder, async () => {
      try {
        const name = safeSegment(originalName, 'file')
        const isOwnName = name === ARCHIVE_NAME || name.endsWith(PARTIAL_SUFFIX)
        const filePath = join(folder, isOwnName ? OWN_NAME_FOLDER : '', name)
        const archivePath = join(folder, ARCHIVE_NAME)
        await mkdir(dirname(filePath), { recursive: true, mode: 0o700 })
        const snapshot = await this.#snapshotOf(sourcePath, filePath, archivePath)
        const { kind, path: snapshotPath, logicalSize, storedSize, sha256 } = snapshot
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
        // Pasted from here, it has the rights of any other folder.
        await mkdir(staging)
        await unpackArchive(archivePath, staging, this.#limits, onProgress)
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

  async #snapshotOf(sourcePath: string, filePath: string, archivePath: string): Promise<Snapshot> {
    const finished = await this.#finishedSnapshot(sourcePath, filePath, archivePath)
    if (finished) return finished
    for (let tries = 1; ; tries++) {
      const snapshot = await this.#takeSnapshot(sourcePath, filePath, archivePath)
      // A folder may have taken the place of a file, or the other way round.
      await rm(snapshot.kind === 'file' ? archivePath : filePath, { force: true })
      if (tries === MOST_TRIES || (await this.#isUnchanged(sourcePath, snapshot.path, snapshot.kind))) return snapshot
    }
  }

  async #finishedSnapshot(sourcePath: string, filePath: string, archivePath: string): Promise<Snapshot | null> {
    const path = (await isThere(filePath)) ? filePath : (await isThere(archivePath)) ? archivePath : null
    if (!path) return null
    const kind = path === filePath ? 'file' : 'directory'
    if (!(await this.#isUnchanged(sourcePath, path, kind))) return null
    const { size } = await stat(path)
    const logicalSize = kind === 'file' ? size : await unpackedSize(path)
    return { kind, path, logicalSize, storedSize: size, sha256: await sha256File(path) }
  }

  /** Whether a source still is what was kept of it. One that has gone is: its copy is all there is. */
  async #isUnchanged(sourcePath: string, keptPath: string, kind: LocalAsset['kind']): Promise<boolean> {
    const [source, kept] = await Promise.all([
      this.withReadTimeout('reading file metadata', () => lstat(sourcePath)).catch(() => null),
      stat(keptPath).catch(() => null),
    ])
    if (!source || !kept) return kept !== null
    if (source.isDirectory() !== (kind === 'directory')) return false
    const isSameTime = (changedAt: number) => Math.abs(changedAt - kept.mtimeMs) < TIME_TOLERANCE_MS
    if (!source.isDirectory()) return source.size === kept.size && isSameTime(source.mtimeMs)
    const tree = await this.withReadTimeout('scanning folder', (alive) => scanTree(sourcePath, this.#limits, alive))
    return isSameTime(Math.max(source.ctimeMs, tree.changedAt))
  }

  async #takeSnapshot(sourcePath: string, filePath: string, archivePath: string): Promise<Snapshot> {
    const source = await this.withReadTimeout('reading file metadata', () => lstat(sourcePath))
    if (source.isSymbolicLink()) throw new Error('symbolic links are not supported')
    if (source.isDirectory()) return this.#archiveFolder(sourcePath, archivePath, source)
    if (!source.isFile()) throw new Error('unsupported special file')
    const { maxLogicalBytes } = this.#limits
    if (source.size > maxLogicalBytes) throw logicalLimitError(maxLogicalBytes)
    const copy = await this.withReadTimeout('copying file', (alive, signal) => {
      const copied = meter((total) => {
        alive()
        if (total > maxLogicalBytes) throw logicalLimitError(maxLogicalBytes) // It grew under the copy.
      })
      const file = () => createReadStream(sourcePath, { highWaterMark: CHUNK_BYTES })
      // Pasted from here, it has the rights of the original. This folder is the user's alone.
      const mode = (source.mode & 0o777) | 0o600
      return write(file, copied, filePath, { signal, mode, changedAt: source.mtimeMs })
    })
    return { kind: 'file', path: filePath, logicalSize: copy.storedSize, ...copy }
  }

  async #archiveFolder(sourcePath: string, archivePath: string, source: Stats): Promise<Snapshot> {
    const tree = await this.withReadTimeout('scanning folder', (alive) => scanTree(sourcePath, this.#limits, alive))
    const changedAt = Math.max(source.ctimeMs, tree.changedAt)
    const archiveIt = (compress: boolean) =>
      this.withReadTimeout('archiving folder', (alive, signal) => {
        const zip = () => zipArchive(tree.entries, alive, compress)
        return write(zip, meter(alive), archivePath, { signal, mode: 0o600, changedAt })
      })
    const packed = await archiveIt(true)
    // A disk image of zeros becomes so small that nobody would unpack it: it might as well fill their disk.
    const isTooSmall = tree.size > packed.storedSize * this.#limits.maxExpansionRatio
    const archive = isTooSmall ? await archiveIt(false) : packed
    return { kind: 'directory', path: archivePath, logicalSize: tree.size, ...archive }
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

/** Whether a folder was unpacked from its archive as that is now, or from one that has gone. */
async function isAsNew(folder: string, archivePath: string): Promise<boolean> {
  const [unpacked, archive] = await Promise.all([folder, archivePath].map((path) => stat(path).catch(() => null)))
  return !!unpacked && !(archive && archive.ctimeMs > unpacked.ctimeMs)
}

/**
 * Writes under a temporary name and renames. The file says when its source was changed. The source is opened last: should
 * it be gone, its stream fails at once, and with nobody listening yet that would end the program.
 */
async function write(
  openSource: () => Readable,
  { stream, result }: ReturnType<typeof meter>,
  path: string,
  { signal, mode, changedAt }: { signal: AbortSignal; mode: number; changedAt: number },
): Promise<{ storedSize: number; sha256: string }> {
  const partial = path + PARTIAL_SUFFIX
  await rm(partial, { force: true })
  await pipeline(openSource(), stream, createWriteStream(partial, { flags: 'wx', mode }), { signal })
  await utimes(partial, changedAt / 1000, changedAt / 1000)
  await rename(partial, path)
  return result()
}

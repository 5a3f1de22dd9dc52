import { chmod, mkdir, rename, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { appFolders } from '../../../platform/folders.ts'
import { withRoom } from '../../core/disk-room.ts'
import { sha256File } from '../../core/file-hash.ts'
import { distinctNames, safeSegment } from '../../core/safe-segment.ts'
import { shownText } from '../../core/shown-text.ts'
import { bringToDisk, isDiskFull } from '../../core/whole-files.ts'
import { keyFor } from '../documents/clip-documents.ts'
import type { Cloud } from '../../cloud/cloud.ts'
import type { SyncContext } from '../sync-context.ts'
import { StorageSkippedError } from '../../cloud/sync-errors.ts'
import { shouldEmitTransferProgress, streamHttpsToFile } from './download.ts'
import { managedFileName, readFileAssets, SEALED_IN_CHUNKS, USUAL_RIGHTS, type FileAsset } from './file-assets.ts'
import { localFiles, nothingKept, storePaths } from './local-files.ts'
import { createRisingProgress, type Step } from './rising-progress.ts'
import { moveFiles } from './several-files.ts'
import { decryptFileChunked, streamDecryptFile } from './sealed-file.ts'
import type { TransferJob, TransferStore } from './transfer-store.ts'
import { NEWS_INTERVAL_MS } from './upload-progress.ts'

const RETRY_HINT_MS = 5000
/** So little of so much is more likely an error page than a beginning. */
const TINY_PARTIAL_BYTES = 10_000
const LARGE_FILE_BYTES = 1_000_000

type Move = (step: Step, done: number, total: number) => void

const sizeOf = (path: string) =>
  stat(path).then(
    ({ size }) => size,
    () => null,
  )

/** Asks the backend for a link that serves an object for a while. */
export async function createDownloadUrl(cloud: Cloud, storagePath: string): Promise<{ url: string; size: number }> {
  const answer = await cloud.call<{ url?: unknown; size?: unknown } | null>('createDownloadUrl', { storagePath })
  if (typeof answer?.url !== 'string') throw new Error('download not authorized')
  return { url: answer.url, size: Number(answer.size) || 0 }
}

const lockedFile = () => new StorageSkippedError('Unlock encrypted sync to open this file.')

/** What was downloaded is not what was sent. */
class DamagedFile extends Error {}

/** A name for a work file, next to a file that may itself be called so. */
const besides = (name: string, workName: string) =>
  name.toLowerCase() === workName ? `vellumate-${workName}` : workName

/** Brings the files of clips from the account's cloud: checked, readable, and under their own names. */
export function createDownloads(context: SyncContext, transfers: TransferStore) {
  const { session, assets, library } = context

  /** Opens what was downloaded under a new name. Returns its hash. */
  async function open(asset: FileAsset, sealed: string, plain: string, userId: string, move: Move): Promise<string> {
    await rm(plain, { force: true })
    if (!asset.encrypted) {
      const hash = await sha256File(sealed)
      await rename(sealed, plain)
      return hash
    }
    const key = keyFor(context, userId)
    if (!key) throw lockedFile()
    if (asset.cryptoVersion === SEALED_IN_CHUNKS)
      return (await decryptFileChunked(sealed, plain, key, (done, total) => move('opening', done, total))).sha256
    await streamDecryptFile(sealed, plain, key)
    return sha256File(plain)
  }

  /** What an earlier run has brought of a file, in bytes. What is no beginning of it goes. */
  async function keptBytes(partial: string, expected: number, known: TransferJob | null, storagePath: string) {
    const size = (await sizeOf(partial)) ?? 0
    const isTiny = size > 0 && expected > LARGE_FILE_BYTES && size < TINY_PARTIAL_BYTES
    if (isTiny) console.info('[file-transfer] discarding tiny download partial', known?.clipId, size, expected)
    if (!isTiny && (!known || known.storagePath === storagePath)) return size
    await rm(partial, { force: true })
    return 0
  }

  async function fetchAsset(clipId: string, asset: FileAsset, target: string, move: Move): Promise<void> {
    const { cloud, user } = session
    if (!cloud || !user) throw new StorageSkippedError('Sign in to download this file.')
    if (asset.encrypted && !keyFor(context, user.uid)) throw lockedFile()
    const folder = dirname(target)
    const name = basename(target)
    const partial = join(folder, besides(name, 'download.partial'))
    const plain = join(folder, besides(name, 'plain.partial'))
    const expected = asset.storedSize || asset.size
    const { storagePath, sha256 } = asset

    const id = `${clipId}:${asset.id}:download`
    const known = await transfers.get(id)
    const offset = await keptBytes(partial, expected, known, storagePath)
    const now = Date.now()
    const { attempts = 0, createdAt = now } = known ?? {}
    const about = { id, clipId, assetId: asset.id, direction: 'download', localPath: partial, storagePath } as const
    const kept = { ...about, sha256, totalBytes: expected, attempts, createdAt, updatedAt: now }
    // A small file is sooner fetched again than noted.
    const isNoted = expected > LARGE_FILE_BYTES
    if (isNoted) await transfers.put({ ...kept, state: 'running', offset })
    const note = async (changes: Partial<TransferJob>) => void (isNoted && (await transfers.patch(id, changes)))

    const link = await createDownloadUrl(cloud, storagePath).catch((error) => {
      throw new StorageSkippedError(shownText(error, 'download not authorized'), { cause: error })
    })
    const total = link.size || expected
    const wasLive = library.isLive(clipId)

    async function fetchFrom(from: number, tellWritten: (bytes: number) => void): Promise<void> {
      const onProgress = (done: number, all: number) => {
        if (wasLive && !library.isLive(clipId)) throw new StorageSkippedError('This clip was deleted.')
        tellWritten(done - from)
        move('receiving', done, all)
      }
      // What is there whole is only opened.
      const { size } =
        total > 0 && from === total
          ? { size: from }
          : await streamHttpsToFile(link.url, partial, { expectedTotal: total, onProgress, offset: from })
      console.info('[file-transfer] download bytes', clipId, name, size, total)
      await note({ offset: size, totalBytes: total || size })
      const hash = await open(asset, partial, plain, user!.uid, (step, done, all) => {
        tellWritten(size - from + done)
        move(step, done, all)
      }).catch((error: Error) => {
        throw error instanceof StorageSkippedError || isDiskFull(error) ? error : new DamagedFile(error.message)
      })
      if (sha256 && hash !== sha256) throw new DamagedFile('download hash verification failed')
    }

    console.info('[file-transfer] download start', clipId, name, offset, total)
    try {
      // A sealed file is opened beside itself.
      const missing = Math.max(0, total - offset) + (asset.encrypted ? total : 0)
      await withRoom(folder, missing, (tellWritten) =>
        fetchFrom(total > 0 && offset > total ? 0 : offset, tellWritten).catch(async (error) => {
          if (!(error instanceof DamagedFile)) throw error
          await rm(partial, { force: true })
          // The bytes of an earlier run may be the reason.
          if (offset === 0) throw error
          await fetchFrom(0, tellWritten)
        }),
      )
      // What is pasted from here has the rights of the original. This folder is the user's alone.
      await chmod(plain, asset.mode ?? USUAL_RIGHTS)
      // The cloud's may be removed next.
      await bringToDisk(plain)
      await rename(plain, target)
      await rm(partial, { force: true })
      await note({ state: 'complete', error: undefined, retryAt: undefined })
    } catch (error) {
      await rm(plain, { force: true }).catch(() => {}) // The next try removes it first.
      // A damaged one won't open then either, and a full disk needs the room.
      if (error instanceof DamagedFile || isDiskFull(error)) await rm(partial, { force: true }).catch(() => {})
      const message = shownText(error, 'download failed')
      console.warn('[file-transfer] download failed', clipId, name, message)
      const failed = { attempts: attempts + 1, retryAt: Date.now() + RETRY_HINT_MS, error: message }
      await note({ state: 'retrying', ...failed }).catch(() => {}) // Gone with its clip.
      throw isDiskFull(error) ? new StorageSkippedError(message) : error
    }
  }

  /** What lies at the target is one from before only if it is whole. */
  async function isThere(asset: FileAsset, target: string): Promise<boolean> {
    if ((await sizeOf(target)) === null) return false
    if (!asset.sha256 || (await sha256File(target)) === asset.sha256) return true
    await rm(target, { recursive: true, force: true })
    return false
  }

  async function materializeAsset(clip: ClipboardItem, asset: FileAsset, name: string, move: Move): Promise<string> {
    const folder = join(appFolders().data, 'vellumate-files', safeSegment(clip.id, 'clip'), managedFileName(asset.id))
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const isFolder = asset.kind === 'directory'
    const target = join(folder, isFolder ? besides(name, 'transport.zip') : name)
    const moveFolder: Move = (step, done, total) =>
      move(step === 'receiving' || step === 'opening' ? `${step} folder` : step, done, total)
    if (!(await isThere(asset, target))) await fetchAsset(clip.id, asset, target, isFolder ? moveFolder : move)
    else await chmod(target, asset.mode ?? USUAL_RIGHTS)
    if (!isFolder) return target
    return assets.extractDirectory(target, clip.id, asset.id, name, (part) => move('unpacking', part, 1))
  }

  /** Local paths of a clip's files, in the order in which they were copied. */
  return async function materializeFileClipNow(clip: ClipboardItem): Promise<string[]> {
    const remote = readFileAssets(clip.metadata)
    const here = await localFiles(clip, context, Math.max(1, remote.length))
    if (here) return here
    if (remote.length === 0) throw nothingKept(clip)

    const { fileProgress } = context.callbacks()
    const tell = (more: object) => fileProgress({ id: clip.id, phase: 'download', loaded: 0, total: 0, ...more })
    let last = { lastPct: -1, lastEmitAt: 0 }
    const sizes = remote.map((asset) => asset.logicalSize || asset.storedSize)
    const total = sizes.reduce((sum, size) => sum + size, 0)
    const begin = createRisingProgress((loaded, all) => {
      const now = Date.now()
      const { emit, pct } = shouldEmitTransferProgress({
        ...last,
        loaded,
        total: all,
        now,
        minIntervalMs: NEWS_INTERVAL_MS,
      })
      // The end is told once everything is there.
      if (!emit || loaded >= all) return
      last = { lastPct: pct, lastEmitAt: now }
      tell({ loaded, total: all })
    }, total)
    try {
      // They are pasted into one folder.
      const names = distinctNames(
        remote.map(({ originalName }) => originalName),
        managedFileName,
      )
      const paths = await moveFiles(remote, (asset, index, inTurn) =>
        inTurn(asset.storedSize, async () => {
          const { move, finish } = begin(sizes[index]!)
          const path = await materializeAsset(clip, asset, names[index]!, move)
          finish()
          return path
        }),
      )
      storePaths(context, clip.id, paths)
      // By these it is known later whether the account has another version.
      context.library.mergeItemMetadata(clip.id, { fetchedFiles: remote.map(({ sha256, mode }) => ({ sha256, mode })) })
      tell({ loaded: 1, total: 1, done: true })
      return paths
    } catch (error) {
      tell({ clear: true })
      throw error
    }
  }
}

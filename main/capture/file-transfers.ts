import type { ClipboardItem, FileTransfer, LocalAsset } from '../../packages/shared/clip.ts'
import { addToClip, isPresent, type CaptureContext } from './capture-context.ts'
import { fileNameOf, storedPaths } from './files/file-clips.ts'
import { holdFiles, type HeldFiles } from './files/held-files.ts'
import { Limiter } from '../core/limiter.ts'

/** A snapshot that has been under way for this long belongs to an earlier run of the program. */
const STALE_AFTER_MS = 5 * 60_000
/** Thousands of files copied in one go would otherwise be open at once, and hold up everything else for seconds. */
const MAX_AT_ONCE = 8

interface Snapshot {
  transfer: FileTransfer
  /** Missing when the file could not be copied. */
  asset?: LocalAsset
}

/** How a file clip's files stand when it is stored: each waits for its snapshot. */
export const startingTransfers = (paths: readonly string[], now = Date.now()): FileTransfer[] =>
  paths.map((path, index) => ({
    assetId: String(index),
    name: fileNameOf(path),
    state: 'preparing',
    updatedAt: now,
  }))

/** Copies one file of a clip into the program's own folder. Never rejects. */
async function takeSnapshot(
  { assetStore }: CaptureContext,
  clipId: string,
  path: string,
  index: number,
  stateWhenFailed: FileTransfer['state'],
  held: HeldFiles,
): Promise<Snapshot> {
  try {
    const asset = await assetStore.prepareOne(clipId, path, index, held.pathOf(path))
    return { asset, transfer: { assetId: asset.id, name: asset.originalName, ...asset.status } }
  } catch (error) {
    const { message, assetStatus } = error as Error & { assetStatus?: Partial<FileTransfer> }
    const transfer: FileTransfer = {
      assetId: String(index),
      name: path.split(/[\\/]/).pop() || `asset-${index + 1}`,
      state: stateWhenFailed,
      error: message || 'Could not prepare asset',
      updatedAt: Date.now(),
      ...assetStatus,
    }
    return { transfer }
  }
}

/** Copies files of a clip, those at the given places in its list. Never rejects. */
export async function takeSnapshots(
  context: CaptureContext,
  clipId: string,
  paths: readonly string[],
  places: readonly number[],
  stateWhenFailed: FileTransfer['state'],
): Promise<Snapshot[]> {
  const limiter = new Limiter(MAX_AT_ONCE)
  const pathAt = (index: number) => paths[index] ?? ''
  const held = await holdFiles(places.map(pathAt))
  const take = (index: number) => takeSnapshot(context, clipId, pathAt(index), index, stateWhenFailed, held)
  try {
    return await Promise.all(places.map((index) => limiter.run(() => take(index))))
  } finally {
    held.release()
  }
}

/** Gives a duplicate copies of its own, in the place of those that go with the first clip. */
export async function keepDuplicatedFiles(
  context: CaptureContext,
  copy: ClipboardItem,
  { metadata: { localAssets = [] } }: ClipboardItem,
): Promise<void> {
  const isText = copy.type === 'html'
  const paths = isText ? localAssets.map(({ snapshotPath }) => snapshotPath) : storedPaths(copy)
  if (paths.length === 0) return
  const snapshots = await takeSnapshots(context, copy.id, paths, [...paths.keys()], 'failed')
  const kept = snapshots.flatMap(({ asset }, at) =>
    // By these the text finds its pictures.
    asset ? { ...asset, ...(isText && { sourcePath: localAssets[at]!.sourcePath }) } : [],
  )
  const fileTransfers = isText ? undefined : snapshots.map(({ transfer }) => transfer)
  addToClip(context, copy.id, { localAssets: kept, fileTransfers })
}

/** Takes up the snapshots that an earlier run left unfinished. Returns how many clips it brought up to date. */
export async function reconcileStuckFileTransfers(
  context: CaptureContext,
  staleAfterMs = STALE_AFTER_MS,
): Promise<number> {
  let updated = 0
  for await (const { id, metadata } of context.database.eachFileItem()) {
    const transfers = Array.isArray(metadata.fileTransfers) ? metadata.fileTransfers : []
    const stuck = transfers.flatMap(({ state, updatedAt }, index) =>
      // One from a time to come was begun before the clock was set back.
      state === 'preparing' && Math.abs(Date.now() - (updatedAt || 0)) >= staleAfterMs ? [index] : [],
    )
    if (stuck.length === 0) continue
    const snapshots = await takeSnapshots(context, id, metadata.paths ?? [], stuck, 'source-missing')
    if (!isPresent(context, id)) continue

    const current = context.database.getListItem(id)?.metadata ?? metadata
    const fileTransfers = [...(current.fileTransfers ?? [])]
    stuck.forEach((index, at) => (fileTransfers[index] = snapshots[at]!.transfer))
    const taken = snapshots.flatMap(({ asset }) => asset ?? [])
    const others = (current.localAssets ?? []).filter(({ id: known }) => taken.every((asset) => asset.id !== known))
    if (addToClip(context, id, { localAssets: [...others, ...taken], fileTransfers })) updated++
  }
  return updated
}

/** Lets the copies of a clip's files go with the clip. */
export function eraseFilesWithClips({ database, assetStore }: Pick<CaptureContext, 'database' | 'assetStore'>): void {
  database.onFilesErased((ids) => {
    for (const id of ids)
      assetStore.removeClip(id).catch((error: Error) => {
        console.warn(`[assets] the files of an erased clip stay until the next start: ${error.message}`)
      })
  })
}

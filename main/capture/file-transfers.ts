import type { FileTransfer, LocalAsset } from '../../packages/shared/clip.ts'
import { addToClip, isPresent, type CaptureContext } from './capture-context.ts'

/** A snapshot that has been under way for this long belongs to an earlier run of the program. */
const STALE_AFTER_MS = 5 * 60_000

interface Snapshot {
  transfer: FileTransfer
  /** Missing when the file could not be copied. */
  asset?: LocalAsset
}

const lastSegment = (path: string): string => path.split(/[\\/]/).pop() ?? ''

/** How a file clip's files stand when it is stored: each waits for its snapshot. */
export const startingTransfers = (paths: readonly string[], now = Date.now()): FileTransfer[] =>
  paths.map((path, index) => ({
    assetId: String(index),
    name: lastSegment(path) || path,
    state: 'preparing',
    updatedAt: now,
  }))

/** Copies one file of a clip into the program's own folder. Never rejects. */
export async function takeSnapshot(
  { assetStore }: CaptureContext,
  clipId: string,
  path: string,
  index: number,
  stateWhenFailed: FileTransfer['state'],
): Promise<Snapshot> {
  try {
    const asset = await assetStore.prepareOne(clipId, path, index)
    return { asset, transfer: { assetId: asset.id, name: asset.originalName, ...asset.status } }
  } catch (error) {
    const { message, assetStatus } = error as Error & { assetStatus?: Partial<FileTransfer> }
    const transfer: FileTransfer = {
      assetId: String(index),
      name: lastSegment(path) || `asset-${index + 1}`,
      state: stateWhenFailed,
      error: message || 'Could not prepare asset',
      updatedAt: Date.now(),
      ...assetStatus,
    }
    return { transfer }
  }
}

/** Takes up the snapshots that an earlier run left unfinished. Answers how many clips it brought up to date. */
export async function reconcileStuckFileTransfers(
  context: CaptureContext,
  staleAfterMs = STALE_AFTER_MS,
): Promise<number> {
  let updated = 0
  for (const { id, metadata } of context.database.getFileItems()) {
    const stale = Date.now() - staleAfterMs
    const transfers = Array.isArray(metadata.fileTransfers) ? metadata.fileTransfers : []
    const stuck = transfers.flatMap(({ state, updatedAt }, index) =>
      state === 'preparing' && (updatedAt || 0) <= stale ? [index] : [],
    )
    if (stuck.length === 0) continue
    const snapshots = await Promise.all(
      stuck.map((index) => takeSnapshot(context, id, metadata.paths?.[index] ?? '', index, 'source-missing')),
    )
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

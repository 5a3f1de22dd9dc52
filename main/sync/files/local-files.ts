import { existsSync } from 'node:fs'
import type { ClipboardItem, LocalAsset } from '../../../packages/shared/clip.ts'
import type { AssetStore } from '../../capture/files/asset-store.ts'
import { storedPaths } from '../../capture/files/file-clips.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import type { ClipboardDatabase } from '../../library/clipboard-database.ts'
import { StorageSkippedError } from '../sync-errors.ts'

const DAY_MS = 24 * 3_600_000

export interface LocalFilesDeps {
  library: Pick<ClipboardDatabase, 'setItemContent' | 'mergeItemMetadata' | 'eachItemId'>
  /** The copies kept of copied files. */
  assets: Pick<AssetStore, 'extractDirectory' | 'cleanupPartials' | 'cleanupOrphans'>
}

export const keptAssets = ({ metadata: { localAssets } }: ClipboardItem): LocalAsset[] =>
  Array.isArray(localAssets) ? localAssets : []

/** From now on the clip stands for these files. */
export function storePaths({ library }: LocalFilesDeps, clipId: string, paths: string[]): void {
  try {
    library.setItemContent(clipId, JSON.stringify(paths))
    library.mergeItemMetadata(clipId, { paths })
  } catch (error) {
    console.warn('[assets] the paths of kept files were not stored:', error)
  }
}

/**
 * The files that a clip stands for, as far as this device has all of them: where they were copied from, else the copies
 * kept of them. Null when some are elsewhere. `count` is how many there must be, where that is known.
 */
export async function localFiles(clip: ClipboardItem, deps: LocalFilesDeps, count = 1): Promise<string[] | null> {
  const sources = storedPaths(clip)
  if (sources.length >= count && sources.every((path) => existsSync(path))) return sources

  const kept = keptAssets(clip).filter((asset) => existsSync(asset.snapshotPath))
  const found = sources.flatMap((path) =>
    existsSync(path) ? path : (kept.find((asset) => asset.sourcePath === path) ?? []),
  )
  const chosen = found.length === sources.length && found.length > 0 ? found : kept
  if (chosen.length < count || (chosen === kept && kept.length < keptAssets(clip).length)) return null
  const paths: string[] = []
  for (const one of chosen) {
    if (typeof one === 'string') paths.push(one)
    else if (one.kind === 'file') paths.push(one.snapshotPath)
    else paths.push(await deps.assets.extractDirectory(one.snapshotPath, clip.id, one.id, one.originalName))
  }
  storePaths(deps, clip.id, paths)
  return paths
}

/** Removes what a crash left half written, and the copies of clips that the library no longer has. */
export async function tidyManagedFiles({ assets, library }: LocalFilesDeps): Promise<void> {
  await Promise.all([assets.cleanupPartials(DAY_MS), assets.cleanupOrphans(library.eachItemId(), 7 * DAY_MS)])
}

/** Lets callers that ask for the same clip at the same moment share one run. */
export function oncePerClip<Answer>(work: (clip: ClipboardItem) => Promise<Answer>) {
  const running = new Map<string, Promise<Answer>>()
  return (clip: ClipboardItem): Promise<Answer> => {
    const underWay = running.get(clip.id)
    if (underWay) return underWay
    const run = work(clip).finally(() => running.delete(clip.id))
    running.set(clip.id, run)
    return run
  }
}

export const SYNC_IS_OFF = 'Sign in and enable cloud sync to sync files across devices'

/** Why a clip without files in the cloud cannot be had here. */
export function nothingKept({ metadata }: ClipboardItem): StorageSkippedError {
  const { syncedFrom, deviceName, deviceId, transferPending } = metadata
  if (!syncedFrom && !(deviceName && deviceId !== getDeviceId()))
    return new StorageSkippedError('The original source is missing and no managed snapshot is available.')
  return new StorageSkippedError(
    transferPending === true
      ? 'This file is still uploading from your other device. Try again when it has arrived.'
      : 'This file did not finish uploading from your other device. Open Vellumate on the Mac that copied it, fix the sync error, then tap Retry sync.',
  )
}

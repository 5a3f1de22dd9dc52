import { existsSync } from 'node:fs'
import type { ClipboardItem, LocalAsset } from '../../../packages/shared/clip.ts'
import { tellLeftBehind } from '../../../packages/shared/files-left-behind.ts'
import { assetIdentity, type AssetStore } from '../../capture/files/asset-store.ts'
import { storedPaths } from '../../capture/files/file-clips.ts'
import { lookForFiles, WAKING_DRIVE_MS } from '../../capture/files/paths-on-disk.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import { letChange } from '../../core/kept-files.ts'
import type { ClipboardDatabase } from '../../library/clipboard-database.ts'
import { StorageSkippedError } from '../../cloud/sync-errors.ts'

const DAY_MS = 24 * 3_600_000

export interface LocalFilesDeps {
  library: Pick<ClipboardDatabase, 'setItemContent' | 'mergeItemMetadata' | 'eachItemId'>
  /** The copies kept of copied files. */
  assets: Pick<AssetStore, 'extractDirectory' | 'cleanupPartials' | 'cleanupOrphans'>
}

export const keptAssets = ({ metadata: { localAssets } }: ClipboardItem): LocalAsset[] =>
  Array.isArray(localAssets) ? localAssets : []

/** From now on the clip stands for these files, one for each that was copied. */
export function storePaths({ library }: LocalFilesDeps, clipId: string, paths: string[]): void {
  try {
    library.setItemContent(clipId, JSON.stringify(paths))
    library.mergeItemMetadata(clipId, { paths })
  } catch (error) {
    console.warn('[assets] the paths of kept files were not stored:', error)
  }
}

/**
 * The files that a clip stands for: each where it was copied from, else the copy kept of it. Null when there are fewer
 * than `count` here: others are elsewhere.
 */
export async function localFiles(clip: ClipboardItem, deps: LocalFilesDeps, count = 1): Promise<string[] | null> {
  const sources = storedPaths(clip)
  const kept = keptAssets(clip).filter((asset) => existsSync(asset.snapshotPath))
  // Without a list of its own, as from an older version, a clip stands for all that was kept of it.
  const wanted = sources.length > 0 ? sources : kept.map(({ sourcePath }) => sourcePath)
  // Where there is nothing else to paste, a disk has the time to wake up.
  const answer = await lookForFiles(wanted, kept.length < wanted.length ? WAKING_DRIVE_MS : undefined)
  const there = new Set(answer.there)
  const here: (string | null)[] = []
  for (const [index, path] of wanted.entries()) {
    const { id } = assetIdentity(clip.id, path, index)
    const asset = kept.find((one) => one.sourcePath === path || one.snapshotPath === path || one.id === id)
    if (there.has(path)) here.push(path)
    else if (asset?.kind === 'directory')
      here.push(await deps.assets.extractDirectory(asset.snapshotPath, clip.id, asset.id, asset.originalName))
    else here.push(asset?.snapshotPath ?? null)
  }
  const found = here.filter((path) => path !== null)
  if (found.length < count) return null
  // A missing file keeps its place: it may come back, with the drive that it lies on.
  const paths = here.map((path, index) => path ?? wanted[index]!)
  if (answer.hasAnswered && paths.some((path, index) => path !== sources[index])) storePaths(deps, clip.id, paths)
  for (const path of found) await letChange(path, true)
  return found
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
      : (tellLeftBehind(metadata) ??
          'This file did not finish uploading from your other device. Open Vellumate there and try again.'),
  )
}

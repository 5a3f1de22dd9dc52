import { existsSync } from 'node:fs'
import type { ClipboardItem, ItemMetadata, LocalAsset } from '../../packages/shared/clip.ts'
import { SIGNED_OUT_STATE } from '../../packages/shared/sync-records.ts'
import type { AssetStore } from '../capture/files/asset-store.ts'
import { NO_ENCRYPTION } from '../crypto/no-encryption.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import type { SyncEngine } from './sync-engine.ts'
import { StorageSkippedError } from './sync-errors.ts'

const NOT_SET_UP = 'Sync is not set up in this version of Vellumate.'
const refuse = () => Promise.reject(new Error(NOT_SET_UP))
const nothing = async () => {}
/** A copy that is being made belongs to a clip that is not stored yet. */
const DAY_MS = 24 * 3_600_000

export interface AccountlessDeps {
  library: Pick<ClipboardDatabase, 'setItemContent' | 'mergeItemMetadata' | 'eachItemId'>
  /** The copies kept of copied files. */
  assets: Pick<AssetStore, 'extractDirectory' | 'cleanupPartials' | 'cleanupOrphans'>
}

function sourcePaths(content: string): string[] {
  try {
    const paths: unknown = JSON.parse(content)
    return Array.isArray(paths) ? paths.filter((path) => typeof path === 'string') : []
  } catch {
    return [] // Content from an older version or another device: no paths of this one.
  }
}

async function snapshotPaths(clipId: string, assets: readonly LocalAsset[], deps: AccountlessDeps): Promise<string[]> {
  const paths: string[] = []
  for (const asset of assets)
    paths.push(
      asset.kind === 'directory'
        ? await deps.assets.extractDirectory(asset.snapshotPath, clipId, asset.id, asset.originalName)
        : asset.snapshotPath,
    )
  return paths
}

/** The files a clip stands for, on this device: where they were copied from, else the copies kept of them. */
async function localFiles(clip: ClipboardItem, deps: AccountlessDeps): Promise<string[]> {
  const sources = sourcePaths(clip.content)
  if (sources.length > 0 && sources.every((path) => existsSync(path))) return sources

  const { localAssets, syncedFrom, deviceName, files }: ItemMetadata = clip.metadata
  const kept = Array.isArray(localAssets) ? localAssets : []
  if (kept.length > 0 && kept.every((asset) => existsSync(asset.snapshotPath))) {
    const paths = await snapshotPaths(clip.id, kept, deps)
    try {
      deps.library.setItemContent(clip.id, JSON.stringify(paths))
      deps.library.mergeItemMetadata(clip.id, { paths })
    } catch (error) {
      console.warn('[assets] the paths of kept files were not stored:', error)
    }
    return paths
  }
  if (Array.isArray(files) && files.length > 0) throw new StorageSkippedError('Sign in to download this file.')
  throw new StorageSkippedError(
    syncedFrom && syncedFrom !== deviceName
      ? 'This file did not finish uploading from your other device.'
      : 'The original source is missing and no managed snapshot is available.',
  )
}

/**
 * Sync for a program without an account or without a backend. It says so in its state, keeps nothing pending, and
 * everything that concerns only this device works.
 */
export function createAccountlessSync(deps: AccountlessDeps): SyncEngine {
  const running = new Map<string, Promise<string[]>>()
  return {
    setCallbacks(callbacks) {
      callbacks.state(SIGNED_OUT_STATE)
    },
    getState: () => SIGNED_OUT_STATE,
    enable: nothing,
    disable() {},
    resync: nothing,
    connectivityRestored() {},
    async cleanupManagedAssets() {
      await deps.assets.cleanupPartials(DAY_MS)
      await deps.assets.cleanupOrphans(deps.library.eachItemId(), DAY_MS)
    },
    isApplyingRemoteCaptureRules: () => false,

    pushItem: nothing,
    patchItemMetadata: nothing,
    publishCopyEvent: nothing,
    deleteItem: nothing,
    deleteItems: nothing,
    pushRetentionConfig: nothing,
    pushCaptureRulesConfig: nothing,
    pushCollectionConfig: nothing,
    deleteCollectionConfig: nothing,
    pushMembership: nothing,
    deleteMembership: nothing,
    pushSnippet: nothing,
    deleteCloudSnippet: nothing,
    repairInflatedCloudTimestamps: async () => 0,

    resolveFullResImage: async (clip) => clip.content,
    materializeFileClip(clip) {
      // Pasting and dragging a clip at the same moment unpack its folders once.
      const underWay = running.get(clip.id)
      if (underWay) return underWay
      const run = localFiles(clip, deps).finally(() => running.delete(clip.id))
      running.set(clip.id, run)
      return run
    },
    retryFileTransfer: async () => ({
      ok: false,
      error: 'Sign in and enable cloud sync to sync files across devices',
    }),

    getAccountRetention: async () => null,
    listRecentlyDeleted: async () => [],
    restoreDeletedItem: () => Promise.reject(new Error('Sign in to restore deleted clips.')),
    purgeDeletedItem: async () => null,
    restoreAllDeleted: async () => ({ restored: 0, failed: 0 }),
    purgeAllDeleted: async () => 0,
    listClearableClips: async () => [],
    tombstoneClips: async () => ({ failedIds: [] }),
    queueHistoryClear() {},
    unqueueHistoryClear() {},

    signIn: refuse,
    signUp: refuse,
    signInWithGoogle: refuse,
    signInWithApple: refuse,
    signOut: nothing,
    encryption: NO_ENCRYPTION,
  }
}

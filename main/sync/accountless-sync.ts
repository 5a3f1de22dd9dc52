import type { ClipboardItem } from '../../packages/shared/clip.ts'
import { SIGNED_OUT_STATE } from '../../packages/shared/sync-records.ts'
import { NO_ENCRYPTION } from '../crypto/no-encryption.ts'
import { readFileAssets } from './files/file-assets.ts'
import {
  localFiles,
  nothingKept,
  oncePerClip,
  SYNC_IS_OFF,
  tidyManagedFiles,
  type LocalFilesDeps,
} from './files/local-files.ts'
import type { SyncEngine } from './sync-engine.ts'
import { StorageSkippedError } from '../cloud/sync-errors.ts'

const NOT_SET_UP = 'Sync is not set up in this version of Vellumate.'
const refuse = () => Promise.reject(new Error(NOT_SET_UP))
const nothing = async () => {}

/** The files of a clip as far as they are here. */
async function filesHere(clip: ClipboardItem, deps: LocalFilesDeps): Promise<string[]> {
  const remote = readFileAssets(clip.metadata)
  const paths = await localFiles(clip, deps, Math.max(1, remote.length))
  if (paths) return paths
  throw remote.length > 0 ? new StorageSkippedError('Sign in to download this file.') : nothingKept(clip)
}

/**
 * Sync for a program without an account or without a backend. It says so in its state, keeps nothing pending, and
 * everything that concerns only this device works.
 */
export function createAccountlessSync(deps: LocalFilesDeps): SyncEngine {
  return {
    setCallbacks(callbacks) {
      callbacks.state(SIGNED_OUT_STATE)
    },
    getState: () => SIGNED_OUT_STATE,
    getFirestoreContext: () => null,
    restoreAccount: nothing,
    enable: nothing,
    disable() {},
    resync: nothing,
    connectivityRestored() {},
    holdNews: (step) => step(),
    cleanupManagedAssets: () => tidyManagedFiles(deps),

    noteCopy: () => {},
    contentsUnderWay: () => new Set(),
    pushItem: nothing,
    patchItemMetadata: nothing,
    publishCopyEvent: nothing,
    deleteItem: nothing,
    takeBackItem: nothing,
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
    // Pasting and dragging a clip at the same moment unpack its folders once.
    materializeFileClip: oncePerClip((clip) => filesHere(clip, deps)),
    retryFileTransfer: async () => ({ ok: false, error: SYNC_IS_OFF }),

    getAccountRetention: async () => null,
    listRecentlyDeleted: async () => [],
    restoreDeletedItem: () => Promise.reject(new Error('Sign in to restore deleted clips.')),
    purgeDeletedItem: async () => null,
    restoreAllDeleted: async () => ({ restored: 0, failed: 0 }),
    pushRestored: nothing,
    purgeAllDeleted: async () => 0,
    uploadImported: nothing,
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

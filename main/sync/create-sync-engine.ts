import { uptime } from 'node:os'
import type { AssetStore } from '../capture/files/asset-store.ts'
import { createEncryption } from '../crypto/create-encryption.ts'
import type { Encryption, HeldSyncKey } from '../crypto/encryption.ts'
import type { AccountSession } from '../cloud/account.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import type { Secrets } from '../../platform/secrets.ts'
import { createAccountSession } from './account/account-session.ts'
import { createCaptureRulesSync } from './records/capture-rules-sync.ts'
import { createClipPush } from './sending/clip-push.ts'
import { createCloudDeletion } from './deletion/cloud-deletion.ts'
import { createCloudHistoryClear } from './deletion/cloud-clear-history.ts'
import { createCloudPull } from './receiving/cloud-pull.ts'
import { createCollectionSync } from './records/collection-sync.ts'
import { createFileSync } from './files/create-file-sync.ts'
import { createHistoryWipe } from './deletion/history-wipe.ts'
import { createHistoryUpload } from './sending/history-upload.ts'
import { createLiveHandoff } from './sending/live-handoff.ts'
import { createMembershipSync } from './records/membership-sync.ts'
import { createPendingFlush } from './sending/pending-flush.ts'
import { createPublishedState, publishFailure } from './account/published-state.ts'
import { createRetentionSync } from './records/retention-sync.ts'
import { createSnippetSync } from './records/snippet-sync.ts'
import { StorageGate } from './sending/storage-gate.ts'
import type * as Parts from './sync-context.ts'
import type { SyncCallbacks, SyncEngine } from './sync-engine.ts'
import { createSyncLifecycle, type SyncLifecycle } from './sync-lifecycle.ts'
import { waitingAccount } from './account/waiting-account.ts'

export interface SyncDeps {
  library: ClipboardDatabase
  /** The copies kept of copied files. */
  assets: AssetStore
  secrets: Secrets
  /** Another one than the deployment's, for tests. */
  backend?: Parameters<typeof createAccountSession>[1]
}

/** What the parts work on, there before the first of them. */
class Ground {
  readonly library: ClipboardDatabase
  readonly assets: AssetStore
  readonly secrets: Secrets
  readonly backend: SyncDeps['backend']
  readonly published = createPublishedState()
  readonly held: HeldSyncKey = { key: null, keyId: '', owner: null }
  readonly storageGate = new StorageGate()
  blockedWritesUntil = 0
  /** The server's time when this computer started, as far as it is known. */
  #serverTimeOfBoot: number | null = null
  /** Set by the program before it starts anything. */
  told!: SyncCallbacks
  readonly callbacks = () => this.told

  /** Remains right when this computer's clock is set while the program runs. */
  get clockBehind(): number {
    return this.#serverTimeOfBoot === null ? 0 : Math.round(this.#serverTimeOfBoot + uptime() * 1000 - Date.now())
  }
  set clockBehind(ms: number) {
    this.#serverTimeOfBoot = Date.now() + ms - uptime() * 1000
  }

  constructor({ library, assets, secrets, backend }: SyncDeps) {
    this.library = library
    this.assets = assets
    this.secrets = secrets
    this.backend = backend
  }
}

/** Every part, made over all of them and in this order. */
class Context extends Ground implements Parts.SyncContext {
  readonly engine: Parts.EngineSteps = {
    enable: () => this.lifecycle.enable(),
    disable: () => this.lifecycle.disable(),
    stopListening: () => this.lifecycle.stopListening(),
    forgetAccount: () => this.lifecycle.forgetAccount(),
    flushPendingOps: () => this.pending.flushPendingOps(),
  }
  readonly session: AccountSession = createAccountSession(this, this.backend)
  readonly encryption: Encryption = createEncryption(this)
  readonly files: Parts.FileSync = createFileSync(this)
  readonly push: Parts.ClipPush = createClipPush(this)
  readonly deletion: Parts.CloudDeletion = createCloudDeletion(this)
  readonly historyClear: Parts.CloudHistoryClear = createCloudHistoryClear(this)
  readonly historyWipe: Parts.HistoryWipe = createHistoryWipe(this)
  readonly pull: Parts.CloudPull = createCloudPull(this)
  readonly handoff: Parts.LiveHandoff = createLiveHandoff(this)
  readonly historyUpload: Parts.HistoryUpload = createHistoryUpload(this)
  readonly pending: Parts.PendingFlush = createPendingFlush(this)
  readonly collections: Parts.CollectionSync = createCollectionSync(this)
  readonly memberships: Parts.MembershipSync = createMembershipSync(this)
  readonly snippets: Parts.SnippetSync = createSnippetSync(this)
  readonly captureRules: Parts.CaptureRulesSync = createCaptureRulesSync(this)
  readonly retention: Parts.RetentionSync = createRetentionSync(this)
  readonly lifecycle: SyncLifecycle = createSyncLifecycle(this)
}

/** Cloud sync of a program with a backend. One line an operation: each is explained in the file that it calls. */
export function createSyncEngine(deps: SyncDeps): SyncEngine {
  const context = new Context(deps)
  const { published, session, encryption, lifecycle, push, deletion, historyClear, handoff, files } = context
  const { collections, memberships, snippets, captureRules, retention } = context
  return {
    setCallbacks(callbacks) {
      context.told = callbacks
      published.setStateListener(callbacks.state)
    },
    getState: published.get,
    getFirestoreContext: () => session.cloud && session.user && { cloud: session.cloud, user: session.user },
    restoreAccount: () =>
      session.restoreAccount().then(
        () => {},
        (error: unknown) => publishFailure(published, error, 'Could not reach your account'),
      ),
    enable: lifecycle.enable,
    disable: lifecycle.disable,
    resync: lifecycle.resync,
    connectivityRestored: lifecycle.connectivityRestored,
    holdNews: context.pull.holdNews,

    noteCopy: push.noteCopy,
    pushItem: push.pushItem,
    patchItemMetadata: push.patchItemMetadata,
    contentsUnderWay: push.contentsUnderWay,
    repairInflatedCloudTimestamps: push.repairInflatedCloudTimestamps,
    publishCopyEvent: handoff.publishCopyEvent,

    deleteItem: deletion.deleteItem,
    takeBackItem: deletion.takeBackItem,
    deleteItems: deletion.deleteItems,
    listRecentlyDeleted: deletion.listRecentlyDeleted,
    restoreDeletedItem: deletion.restoreDeletedItem,
    restoreAllDeleted: deletion.restoreAllDeleted,
    pushRestored: deletion.pushRestored,
    purgeDeletedItem: deletion.purgeDeletedItem,
    purgeAllDeleted: deletion.purgeAllDeleted,
    async uploadImported() {
      const userId = waitingAccount(context)
      if (userId) await context.historyUpload.uploadImported(userId)
    },
    listClearableClips: historyClear.listClearableClips,
    tombstoneClips: historyClear.tombstoneClips,
    queueHistoryClear: historyClear.queueHistoryClear,
    unqueueHistoryClear: historyClear.unqueueHistoryClear,

    pushCollectionConfig: collections.pushCollectionConfig,
    deleteCollectionConfig: collections.deleteCollectionConfig,
    pushMembership: memberships.pushMembership,
    deleteMembership: memberships.deleteMembership,
    pushSnippet: snippets.pushSnippet,
    deleteCloudSnippet: snippets.deleteCloudSnippet,
    pushCaptureRulesConfig: captureRules.pushCaptureRulesConfig,
    getAccountRetention: retention.getAccountRetention,
    pushRetentionConfig: retention.pushRetentionConfig,

    resolveFullResImage: files.resolveFullResImage,
    materializeFileClip: files.materializeFileClip,
    retryFileTransfer: files.retryFileTransfer,
    cleanupManagedAssets: files.cleanupManagedAssets,

    signIn: session.signIn,
    signUp: session.signUp,
    signInWithGoogle: session.signInWithGoogle,
    signInWithApple: session.signInWithApple,
    signOut: session.signOut,
    encryption,
  }
}

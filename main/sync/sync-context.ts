import type { ClipboardItem } from '../../packages/shared/clip.ts'
import type { SyncState } from '../../packages/shared/sync-records.ts'
import type { AssetStore } from '../capture/files/asset-store.ts'
import type { Encryption, HeldSyncKey } from '../crypto/encryption.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import type { Secrets } from '../../platform/secrets.ts'
import type { Cloud, CloudUser } from './cloud/cloud.ts'
import type { SyncCallbacks } from './sync-engine.ts'

/** The signed-in account, kept across restarts. */
export interface AccountSession {
  /** Null until the cloud has been started. */
  readonly cloud: Cloud | null
  readonly user: CloudUser | null
  /** The password of the current e-mail session, in memory only. */
  sessionPassword: string | null
  /** Starts the cloud once and restores the sign-in; every call shares the one start. */
  ensureFirebase(): Promise<Cloud>
  /** One refresh at a time; never rejects. */
  refreshRestoredSession(): Promise<void>
  /** Tells the cloud that this device is alive, at most every five minutes; never rejects. */
  registerDevice(userId: string): Promise<void>
  signIn(email: string, password: string): Promise<void>
  signUp(email: string, password: string): Promise<void>
  signInWithGoogle(idToken: string, accessToken: string): Promise<void>
  signInWithApple(idToken: string, rawNonce: string): Promise<void>
  signOut(): Promise<void>
}

/** The state that the pages see; every change of it goes through `emitState`. */
export interface PublishedState {
  get(): SyncState
  emitState(changes: Partial<SyncState>): void
  setStateListener(listener: (state: SyncState) => void): void
}

/** Steps of the engine that the account session, encryption and file transfer ask for. */
export interface EngineSteps {
  /** Starts or restarts sync; shared while one runs; never rejects. */
  enable(): Promise<void>
  disable(): void
  stopListening(): void
  flushPendingOps(): Promise<void>
  pushItem(clip: ClipboardItem): Promise<void>
  clearCloudHistory(): Promise<void>
  /** The account's whole local history goes up again at the next start. */
  resetBackfill(userId: string): void
  /** Forgets what the engine remembers of an account, at sign-out. */
  forgetAccount(): void
}

/**
 * What every part of cloud sync shares, for one run of the program. Made once by `createSyncEngine`; each part is a
 * function over it, and keeps its own state to itself.
 */
export interface SyncContext {
  readonly library: ClipboardDatabase
  readonly assets: AssetStore
  readonly secrets: Secrets
  readonly published: PublishedState
  readonly session: AccountSession
  readonly encryption: Encryption
  readonly held: HeldSyncKey
  readonly engine: EngineSteps
  readonly callbacks: () => SyncCallbacks
  /** Writes to the cloud wait until then, epoch ms; 0 when nothing was refused. */
  blockedWritesUntil: number
}

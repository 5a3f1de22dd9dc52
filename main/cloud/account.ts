import type { SyncState } from '../../packages/shared/sync-records.ts'
import type { Cloud, CloudUser } from './cloud.ts'

/** The signed-in account, kept across restarts. */
export interface AccountSession {
  /** Null until the cloud has been started. */
  readonly cloud: Cloud | null
  readonly user: CloudUser | null
  /** The password of the current e-mail session, in memory only. */
  sessionPassword: string | null
  /** Starts the cloud once and restores the sign-in; every call shares the one start. */
  ensureFirebase(): Promise<Cloud>
  /** Starts the cloud when an account is kept on this device. Without one nothing of it is loaded: null. */
  restoreAccount(): Promise<Cloud | null>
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

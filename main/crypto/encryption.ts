import type { E2eeStatus } from '../../packages/shared/sync-records.ts'
import type { IpcResult } from '../../packages/shared/vellumate-api.ts'

/** 32 bytes that seal everything an account keeps in the cloud. */
export type SyncKey = Buffer

/** The key in use, of one account. It is held here only, and filled with zeros when it is let go of. */
export interface HeldSyncKey {
  key: SyncKey | null
  /** Empty for the oldest generation, written as "legacy". */
  keyId: string
  /** The account that it belongs to. */
  owner: string | null
}

export type E2eeLoad = 'off' | 'unlocked' | 'locked' | 'unknown'

/** What cloud sync asks of encryption: the account's key from set-up to replacement. */
export interface Encryption {
  /** Decides the account's state and installs this device's key where it fits; publishes what the user should know. Never rejects. */
  loadE2ee(): Promise<E2eeLoad>
  getE2eeStatus(): E2eeStatus
  isE2eeOptedOut(userId: string): Promise<boolean>
  setupE2ee(): Promise<{ recoveryCode: string }>
  accountRequiresEncryption(userId: string): boolean
  /** Tries the start of sync again after a growing pause. */
  scheduleE2eeLoadRetry(userId: string): void
  clearE2eeLoadRetry(): void
  isE2eeLoadRetryScheduled(): boolean
  /** The next pause is the shortest again, and the key file may be read anew. */
  resetKeystoreRetries(): void
  /** Seals what an account without encryption has left readable in the cloud. */
  encryptExistingPlaintextCloud(userId: string): Promise<void>
  startListeningDeviceRequests(userId: string): void
  stopListeningDeviceRequests(): void
  stopLockedHandoffWatch(): void
  /** Follows the account's key document for as long as sync listens; returns what ends it. */
  watchKeywrap(userId: string): () => void
  unlockPasswordWrapper(userId: string, password: string): Promise<boolean>
  ensurePasswordWrapper(userId: string): Promise<void>
  changeAccountPassword(currentPassword: string, newPassword: string): Promise<IpcResult>
  /** A write was refused: says so, holds new ones back for a minute and reloads the state. */
  recoverFromBlockedWrite(userId: string, error: unknown): void
  /** Someone else signs in, or nobody does: forgets a key that is not theirs. */
  bindKeyTo(userId: string | null): void
  /** At sign-out: the key, its file and everything about device approval. */
  forgetAccount(): void
  /** Writes a key that could not be sealed before. */
  flushPendingSeal(): boolean
  getLocalSyncKeyReadError(): Error | null
}

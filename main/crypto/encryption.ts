import type { QrLinkState } from '../../packages/shared/sync-records.ts'
import type { IpcResult } from '../../packages/shared/vellumate-api.ts'

/** 32 bytes that seal everything an account keeps in the cloud. */
export type SyncKey = Buffer

/**
 * The key in use, of one account. Letting go of it drops it here and leaves its bytes alone: a write under way may still
 * seal with them.
 */
export interface HeldSyncKey {
  key: SyncKey | null
  /** Empty for the oldest generation, written as "legacy". */
  keyId: string
  /** The account that it belongs to. */
  owner: string | null
}

export type E2eeLoad = 'off' | 'unlocked' | 'locked' | 'unknown'

/** Gives the key to another device, or gets it from one, by a code that one screen shows and the other device scans. */
export interface QrLinkController {
  /** Shows a code that brings this device's key to the one that scans it. */
  startGrant(): Promise<QrLinkStart>
  /** Shows a code that asks the scanning device for its key. */
  startRequest(): Promise<QrLinkStart>
  approve(): Promise<IpcResult>
  decline(): IpcResult
  cancel(): { ok: true }
  /** Ends an attempt of anyone but the account that is signed in now. */
  authChanged(userId: string | null): void
  getState(): QrLinkState
}
export type QrLinkStart = IpcResult<{ url: string; expiresAt: number }>

/** What the user can do about the account's encryption. Expected failures are results with a text to show. */
export interface EncryptionOperations {
  readonly qrLink: QrLinkController
  /** Null without a key, and for one that only the account's password vouches for. */
  exportSyncKey(): { key: string; keyId: string } | null
  /** Rejects with what the user should read. */
  setupE2ee(): Promise<{ recoveryCode: string }>
  /** The user has noted the new recovery code. */
  ackE2eeRecovery(): void
  unlockE2ee(typedCode: string): Promise<IpcResult>
  rotateE2eeRecoveryCode(): Promise<IpcResult<{ recoveryCode: string }>>
  disableE2ee(): Promise<IpcResult>
  continueWithoutEncryption(): Promise<IpcResult>
  reviewDeviceRequest(requestId: string): Promise<IpcResult>
  approveDeviceRequest(requestId: string, displayedCode: string): Promise<IpcResult>
  denyDeviceRequest(requestId: string): Promise<IpcResult>
  denyAllDeviceRequests(): Promise<IpcResult>
  confirmDeviceHandoff(accept: boolean): Promise<IpcResult>
  retryDeviceHandoff(): void
  changeAccountPassword(currentPassword: string, newPassword: string): Promise<IpcResult>
}

/** What cloud sync asks of encryption besides: the account's key from set-up to replacement. */
export interface Encryption extends EncryptionOperations {
  /** Decides the account's state and installs this device's key where it fits; publishes what the user should know. Never rejects. */
  loadE2ee(): Promise<E2eeLoad>
  /** Shows what this device knows of the account's encryption while sync is off. */
  recallEncryption(userId: string): void
  /** Rejects when the cloud cannot tell: encryption is neither set up nor given up on a guess. */
  isE2eeOptedOut(userId: string): Promise<boolean>
  accountRequiresEncryption(userId: string): boolean
  /** Tries the start of sync again after a growing pause. */
  scheduleE2eeLoadRetry(userId: string): void
  clearE2eeLoadRetry(): void
  isE2eeLoadRetryScheduled(): boolean
  /** The next pause is the shortest again, and the key file may be read again. */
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

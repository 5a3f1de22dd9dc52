import type { ClipboardItem, ClipFlag } from '../../packages/shared/clip.ts'
import type { HandoffEvent } from '../../packages/shared/live-handoff.ts'
import type { Collection, RecentlyDeletedItem, RetentionPolicy, Snippet } from '../../packages/shared/search-filters.ts'
import type { AppSettings } from '../../packages/shared/app-settings.ts'
import type { FileProgress, QrLinkState, SyncSkip, SyncState } from '../../packages/shared/sync-records.ts'
import type { EncryptionOperations } from '../crypto/encryption.ts'
import type { ClearableClip } from './deletion/clear-history.ts'
import type { Cloud, CloudUser } from '../cloud/cloud.ts'
import type { IpcResult } from '../../packages/shared/vellumate-api.ts'

export type WebsiteRules = Pick<AppSettings, 'websiteCaptureMode' | 'blockedWebsites' | 'allowedWebsites'>

/** What the engine tells the program; each is set once at start. */
export interface SyncCallbacks {
  /** A clip pulled live, or restored. */
  remoteItem(item: ClipboardItem): void
  /** The newest copy of another device. Resolves to whether it needs no further try. */
  remoteCopy(item: ClipboardItem, event: HandoffEvent): Promise<boolean>
  /** Many clips may have changed: lists reload. */
  remoteRefresh(): void
  /** Clips of this device that another device deleted. */
  remoteDelete(ids: string[]): void
  remoteCollections(): void
  remoteSnippets(): void
  skipped(skip: SyncSkip): void
  fileProgress(progress: FileProgress): void
  state(state: SyncState): void
  qrLinkState(state: QrLinkState): void
  captureRulesApplied(rules: WebsiteRules): void
  /** The signed-in account's document was read, at sign-in and on each change of it. */
  accountRead(): void
}

/**
 * Cloud sync as the rest of the program uses it. Pushes are never awaited by callers: their failures show in the state.
 * Local operations never depend on an answer from here.
 */
export interface SyncEngine {
  setCallbacks(callbacks: SyncCallbacks): void
  getState(): SyncState
  /** The cloud of the signed-in account, for what shares it; null while nobody is signed in. */
  getFirestoreContext(): { cloud: Cloud; user: CloudUser } | null
  /** At start: signs the account in again that was, and syncs where the user wants that. Never rejects. */
  restoreAccount(): Promise<void>
  enable(): Promise<void>
  disable(): void
  resync(): Promise<void>
  connectivityRestored(): void
  /**
   * For a step that changes the account and then the library: what other devices do meanwhile comes in after both, or
   * the second would undo it here alone.
   */
  holdNews<Answer>(step: () => Promise<Answer>): Promise<Answer>
  cleanupManagedAssets(): Promise<void>

  /** The user has copied this: whatever other devices delete meanwhile, they cannot mean this copy. */
  noteCopy(item: Pick<ClipboardItem, 'id' | 'type' | 'hash' | 'metadata'>): void
  /** `handoff`: the user copied it just now. `flags`: those that the user has changed just now. */
  pushItem(item: ClipboardItem, options?: { handoff?: boolean; flags?: readonly ClipFlag[] }): Promise<void>
  patchItemMetadata(item: ClipboardItem, options?: { silent?: boolean; force?: boolean }): Promise<void>
  /** The hashes of what is being written to the account, or soon will be. */
  contentsUnderWay(): ReadonlySet<string>
  publishCopyEvent(item: ClipboardItem): Promise<void>
  deleteItem(item: { id: string; hash: string }): Promise<void>
  /** A rule of the user turned a new copy away. An account that has heard nothing of it learns not even its fingerprint. */
  takeBackItem(item: { id: string; hash: string }): Promise<void>
  deleteItems(items: readonly { id: string; hash: string }[]): Promise<void>
  pushRetentionConfig(policy: RetentionPolicy & { setAt: number }): Promise<void>
  pushCaptureRulesConfig(): Promise<void>
  pushCollectionConfig(collection: Collection): Promise<void>
  deleteCollectionConfig(id: string): Promise<void>
  pushMembership(collectionId: string, hash: string, sortOrder: number): Promise<void>
  deleteMembership(collectionId: string, hash: string): Promise<void>
  pushSnippet(snippet: Snippet): Promise<void>
  deleteCloudSnippet(id: string): Promise<void>
  repairInflatedCloudTimestamps(): Promise<number>

  /** The full-size picture as a data URL where it can be had, else the clip's content. Never rejects. */
  resolveFullResImage(item: ClipboardItem): Promise<string>
  /** Local paths of a file clip's files, fetched when they are elsewhere; rejects with `StorageSkippedError` when they can't be had. */
  materializeFileClip(item: ClipboardItem): Promise<string[]>
  retryFileTransfer(id: string): Promise<IpcResult>

  getAccountRetention(): Promise<RetentionPolicy | 'unknown' | null>
  listRecentlyDeleted(max?: number): Promise<RecentlyDeletedItem[]>
  restoreDeletedItem(id: string): Promise<void>
  purgeDeletedItem(id: string): Promise<string | null>
  restoreAllDeleted(): Promise<{ restored: number; failed: number }>
  /** Clips that came back from this device's own bin: the account gets those that it does not have any more. */
  pushRestored(ids: readonly string[]): Promise<void>
  purgeAllDeleted(): Promise<number>
  /** Brings clips to the account that came into this library from a file. */
  uploadImported(): Promise<void>
  /** All clips of the account, or only what has changed there since they were listed. */
  listClearableClips(options?: { onlyNews?: boolean }): Promise<ClearableClip[]>
  tombstoneClips(ids: readonly string[], at: number): Promise<{ failedIds: string[] }>
  queueHistoryClear(at: number): void
  unqueueHistoryClear(at: number): void

  signIn(email: string, password: string): Promise<void>
  signUp(email: string, password: string): Promise<void>
  signInWithGoogle(idToken: string, accessToken: string): Promise<void>
  signInWithApple(idToken: string, rawNonce: string): Promise<void>
  signOut(): Promise<void>
  readonly encryption: EncryptionOperations
}

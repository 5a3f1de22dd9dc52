import type { ClipboardItem, ClipFlag } from '../../packages/shared/clip.ts'
import type { CloudClipboardDocument } from '../../packages/shared/cloud-clip-document.ts'
import type { AssetStore } from '../capture/files/asset-store.ts'
import type { PendingDelete } from '../core/pending-operations.ts'
import type { Encryption, HeldSyncKey, SyncKey } from '../crypto/encryption.ts'
import type { LeftInCloud } from '../crypto/synced-account.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import type { Secrets } from '../../platform/secrets.ts'
import type { AccountSession, PublishedState } from '../cloud/account.ts'
import type { Cloud, Unsubscribe } from '../cloud/cloud.ts'
import type { StorageGate } from './sending/storage-gate.ts'
import type { SyncCallbacks, SyncEngine } from './sync-engine.ts'

/** Steps of the engine that the account session, encryption and file transfer ask for. */
export interface EngineSteps {
  /** Starts or restarts sync; shared while one runs; never rejects. */
  enable(): Promise<void>
  disable(): void
  stopListening(): void
  flushPendingOps(): Promise<void>
  /** Forgets what the engine remembers of an account, at sign-out. */
  forgetAccount(): void
}

/** One stretch of listening to the cloud, from an attach of all listeners to the next one or the end. */
export interface Listening {
  readonly userId: string
  readonly cloud: Cloud
  /** Ask after every wait, and in every listener: what began in an earlier stretch writes nothing any more. */
  isCurrent(): boolean
}

export interface PushOptions {
  /** The user copied it just now. */
  handoff?: boolean
  /** What of these the user has changed just now. */
  flags?: readonly ClipFlag[]
  throwOnSkip?: boolean
}

/** Clips on their way up. */
export interface ClipPush extends Pick<
  SyncEngine,
  'patchItemMetadata' | 'noteCopy' | 'contentsUnderWay' | 'repairInflatedCloudTimestamps'
> {
  pushItem(clip: ClipboardItem, options?: PushOptions): Promise<void>
  /** Resolves when the clip is in the cloud; rejects with what the cloud step met. One write of a clip at a time. */
  writeItemToCloud(clip: ClipboardItem, allowHandoff?: boolean): Promise<void>
  /** Resolves when no write of the clip is under way; never rejects. */
  whenWritten(clipId: string): Promise<void>
  /**
   * Whether a copy of just now goes up by itself: once it is known that it comes from no program that the user excludes, and
   * then onto the other devices' clipboards, too.
   */
  isOnItsWay(clip: ClipboardItem): boolean
  /** Whether a new copy was taken back before any write of it began. */
  forgetCopy(clip: { id: string; hash: string }): boolean
}

/** Recently Deleted of the account. */
export interface CloudDeletion extends Pick<
  SyncEngine,
  | 'deleteItem'
  | 'takeBackItem'
  | 'deleteItems'
  | 'listRecentlyDeleted'
  | 'restoreDeletedItem'
  | 'restoreAllDeleted'
  | 'pushRestored'
  | 'purgeDeletedItem'
  | 'purgeAllDeleted'
> {
  deleteItemFromCloud(userId: string, clip: PendingDelete): Promise<void>
  /** Carries out the deletions that wait for the cloud; rejects when it cannot be reached or refuses all of them. */
  flushDeletes(userId: string): Promise<void>
  /** Resolves when no deletion of the content is on its way to the cloud; never rejects. */
  whenDeleted(hash: string): Promise<void>
  deleteStorageForClip(userId: string, clipId: string): Promise<void>
  /** Whether the user deleted the content here and the cloud has yet to hear of it. */
  isDeleting(hash: string): boolean
  /** Whether this device itself wrote the deletion that the cloud tells of. */
  isOwnTombstone(hash: string, deletedAt: number): boolean
  /** Whether a live document only repeats what this device has deleted; the deletion is then repeated as well. */
  isRepetition(document: CloudClipboardDocument): boolean
  /** The last use of the content that this device has deleted lately. */
  deletedUse(hash: string): string | undefined
  /** This device is about to mark all these as deleted at that time. */
  rememberOwnClear(at: number, clips: readonly Pick<CloudClipboardDocument, 'hash' | 'use'>[]): void
}

export interface CloudHistoryClear extends Pick<
  SyncEngine,
  'listClearableClips' | 'tombstoneClips' | 'queueHistoryClear' | 'unqueueHistoryClear'
> {
  /** Goes on with a clear where it stopped; rejects with what the cloud step met. */
  retryPendingHistoryClear(userId: string, clearedAt: number): Promise<void>
}

/** The account's history in the cloud when its encryption is turned off. */
export interface HistoryWipe {
  /** `key` is the one that the account had, where this device has it. */
  wipeCloudHistory(key: SyncKey | null): Promise<void>
  /** Brings the account's clips here that have not arrived yet; returns whether there were any. */
  fetchMissingClips(): Promise<boolean>
  /** The account's cloud has lost what this device sent: all of it goes up again, now or when sync runs. Never rejects. */
  sendAllAgain(userId: string): Promise<void>
}

/** Collections, memberships, snippets or website rules: one kind of things that all devices of an account share. */
export interface SharedKind {
  /** Takes over what other devices changed, and sends up what never went. */
  startListening(listening: Listening): Unsubscribe
}
export type CollectionSync = SharedKind & Pick<SyncEngine, 'pushCollectionConfig' | 'deleteCollectionConfig'>
export type MembershipSync = SharedKind & Pick<SyncEngine, 'pushMembership' | 'deleteMembership'>
export type SnippetSync = SharedKind & Pick<SyncEngine, 'pushSnippet' | 'deleteCloudSnippet'>
export interface CaptureRulesSync extends SharedKind, Pick<SyncEngine, 'pushCaptureRulesConfig'> {
  /** Writes the rules that the account has once more, as this device follows them: they bear its key then. */
  confirmRules(): Promise<void>
}
export type RetentionSync = Pick<SyncEngine, 'getAccountRetention' | 'pushRetentionConfig'>

/** Clips on their way down. */
export interface CloudPull extends Pick<SyncEngine, 'holdNews'> {
  /** What waits for the network goes on at once. */
  connectionIsBack(): void
  /** Attaches the listeners for clips, cleared history and the account's key; fetches everything when this is the first time. */
  startListening(listening: Listening): Unsubscribe
}

/** The newest copy, on its way to the clipboards of the other devices. */
export interface LiveHandoff extends Pick<SyncEngine, 'publishCopyEvent'> {
  startListening(listening: Listening): Unsubscribe
  /** `clipId` is the cloud's, which can differ from the clip's own. Rejects when the cloud did not take it. */
  publishHandoff(
    clip: ClipboardItem,
    clipId: string,
    contentChanged: boolean,
    capturedAt: number,
    storagePath?: string | null,
  ): Promise<void>
}

/** History that was here before sync was, or that was copied while it could not run. */
export interface HistoryUpload {
  /** Once for each account; never rejects. */
  backfillLocalHistory(userId: string): Promise<void>
  /** What the cloud has missed since; never rejects. */
  catchUpLocalHistory(userId: string): Promise<void>
  /** The user has brought older clips into the library; never rejects. */
  uploadImported(userId: string): Promise<void>
  /** A refused write cut it short: until it has run, nothing may count as caught up. */
  isCatchUpOwed(): boolean
  /** The cloud holds the clip with its content and all its copies. */
  noteReceived(clip: Pick<ClipboardItem, 'id' | 'hash'>): void
  /** At sign-out. */
  forgetAccount(): void
}

/** Work that waits for the cloud. */
export interface PendingFlush {
  startPendingFlushLoop(): void
  stopPendingFlushLoop(): void
  /** Never rejects. */
  flushPendingOps(): Promise<void>
  /** What the loop does every ten seconds, at once: the cloud can be reached again. */
  tick(): void
  /** At sign-out. */
  forgetAccount(): void
}

export interface SkippedFile {
  name: string
  /** Bytes. */
  size: number
  reason: string
}

/**
 * The files of file clips. `clipId` is the cloud's: documents and objects bear it, while progress belongs to the clip
 * of this library.
 */
export interface FileSync extends Pick<
  SyncEngine,
  'resolveFullResImage' | 'materializeFileClip' | 'retryFileTransfer' | 'cleanupManagedAssets'
> {
  publishFileClipStub(clip: ClipboardItem, clipId: string, contentEventAt: number): Promise<void>
  publishFileClipStubFailed(clip: ClipboardItem, clipId: string, reason: string): Promise<void>
  prepareFileAssets(clip: ClipboardItem, clipId: string): Promise<{ item: ClipboardItem; skipped: SkippedFile[] }>
  /** Whether the account's cloud has each of the clip's files. */
  isUploaded(clip: ClipboardItem): boolean
  /** Whether none of them could go up since the clip was last copied. */
  wereAllRefused(clip: ClipboardItem): boolean
  /** Its files went up readable before the account was encrypted, and can be sent again from here. */
  hasToBeSealed(clip: ClipboardItem): boolean
  /** Starts transfers under way over, after the account's encryption has changed. */
  forgetTransfers(): Promise<void>
  /** Fetches every picture and file that only the cloud holds in full. Null when nothing is left there. */
  bringHome(): Promise<LeftInCloud | null>
}

/** The parts of sync as they know each other; each is made by the module of its name. */
export interface SyncParts {
  readonly push: ClipPush
  readonly deletion: CloudDeletion
  readonly historyClear: CloudHistoryClear
  readonly historyWipe: HistoryWipe
  readonly collections: CollectionSync
  readonly memberships: MembershipSync
  readonly snippets: SnippetSync
  readonly captureRules: CaptureRulesSync
  readonly retention: RetentionSync
  readonly pull: CloudPull
  readonly handoff: LiveHandoff
  readonly historyUpload: HistoryUpload
  readonly pending: PendingFlush
  readonly files: FileSync
}

/**
 * What every part of cloud sync shares, for one run of the program. Made once by `createSyncEngine`; each part is a
 * function over it, and keeps its own state to itself. A part uses the others only when it is called, not while it is made.
 */
export interface SyncContext extends SyncParts {
  readonly library: ClipboardDatabase
  readonly assets: AssetStore
  readonly secrets: Secrets
  readonly published: PublishedState
  readonly session: AccountSession
  readonly encryption: Encryption
  readonly held: HeldSyncKey
  readonly storageGate: StorageGate
  readonly engine: EngineSteps
  readonly callbacks: () => SyncCallbacks
  /** Writes to the cloud wait until then, epoch ms; 0 when nothing was refused. */
  blockedWritesUntil: number
  /** How far this computer's clock is behind the server's, in ms. */
  clockBehind: number
}

/** The account that sync runs for; null while it is off, nobody is signed in or the cloud has not started. */
export function runningSync({
  published,
  session,
}: Pick<SyncContext, 'published' | 'session'>): { userId: string; cloud: Cloud } | null {
  const { cloud, user } = session
  return cloud && user && published.get().enabled ? { userId: user.uid, cloud } : null
}

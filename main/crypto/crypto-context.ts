import { join } from 'node:path'
import type { IpcResult } from '../../packages/shared/vellumate-api.ts'
import { appFolders } from '../../platform/folders.ts'
import { getSettings, updateSettings } from '../core/settings-store.ts'
import type { CloudDocuments, CloudUser } from '../cloud/cloud.ts'
import type { SyncKey } from './encryption.ts'
import { newKeyId } from './envelopes.ts'
import { KeyFile } from './key-file.ts'
import type { Keywrap } from './keywrap.ts'
import { RecordFile } from './record-file.ts'
import type { SyncedAccount } from './synced-account.ts'
import { type E2eeBlockReason, type E2eeTrustRecord, parseE2eeTrustRecord } from './trust.ts'

/** How far the key id has been renewed on the account's documents. */
export interface RelabelProgress {
  /** By collection: the id of the last document looked at. */
  cursors: Record<string, string>
  done: string[]
}

function parseRelabelProgress(stored: unknown): RelabelProgress {
  const { cursors, done } = (stored ?? {}) as Partial<RelabelProgress>
  const isMap = typeof cursors === 'object' && cursors !== null && !Array.isArray(cursors)
  return { cursors: isMap ? { ...cursors } : {}, done: Array.isArray(done) ? [...done] : [] }
}

const parseRequest = (stored: unknown): { id?: string } => {
  const { id } = (stored ?? {}) as { id?: unknown }
  return typeof id === 'string' && id ? { id } : {}
}

/** What the parts of encryption share. What a part needs of a later one it calls here. */
export interface CryptoContext {
  readonly sync: SyncedAccount
  readonly keyFile: KeyFile
  readonly trust: RecordFile<E2eeTrustRecord>
  readonly relabelProgress: RecordFile<RelabelProgress>
  /** The last request for the key that this device made, by account. */
  readonly requests: RecordFile<{ id?: string }>
  /** Accounts and key generations whose documents were gone through in this run, or are now. */
  readonly relabelRuns: Set<string>
  /** Documents that the cloud would not let us change: not again in this run. */
  readonly relabelRefused: Set<string>
  /** Rises whenever an account's trust record is cleared: work that began before must not bring it back. */
  trustGeneration: number
  /** Readable documents being sealed; every call shares the one run. */
  sealing: Promise<void> | null
  /** Marks this run of the program as the one that sets an account up. */
  readonly setupToken: string
  /** The set-up under way; resolves when it has ended, either way. */
  setup: Promise<void> | null
  /** Encryption being turned off. */
  turningOff: Promise<IpcResult> | null
  /** Stops sync until the account is as this device trusts it; `refused` is the key document that it did not. */
  blockE2ee(reason: E2eeBlockReason, refused?: Keywrap): void
  /** Ends the watch that `blockE2ee` began. */
  stopBlockedWatch(): void
  /** Asks the account's other devices for the key, for as long as this one is locked. */
  startLockedHandoffWatch(): void
  stopLockedHandoffWatch(): void
}

export function createCryptoContext(
  sync: SyncedAccount,
): Omit<CryptoContext, 'blockE2ee' | 'stopBlockedWatch' | 'startLockedHandoffWatch' | 'stopLockedHandoffWatch'> {
  const { data } = appFolders()
  const file = (name: string) => join(data, name)
  return {
    sync,
    keyFile: new KeyFile(data, () => sync.secrets),
    trust: new RecordFile(file('vellumate.e2ee-trust.json'), parseE2eeTrustRecord),
    relabelProgress: new RecordFile(file('vellumate.e2ee-relabel.json'), parseRelabelProgress),
    requests: new RecordFile(file('vellumate.e2ee-request.json'), parseRequest),
    relabelRuns: new Set(),
    relabelRefused: new Set(),
    trustGeneration: 0,
    setupToken: newKeyId(),
    setup: null,
    turningOff: null,
    sealing: null,
  }
}

/** Whether this device takes the signed-in account for one that needs encryption. */
export function setE2eeEnabled(e2eeEnabled: boolean): void {
  if (getSettings().e2eeEnabled !== e2eeEnabled) updateSettings({ e2eeEnabled })
}

/** Restarts sync, which looks at the account's encryption first; not for a user who has switched it off. */
export function startSync({ sync }: Pick<CryptoContext, 'sync'>): void {
  if (getSettings().cloudSyncEnabled) void sync.engine.enable()
}

export interface SignedIn {
  userId: string
  user: CloudUser
  documents: CloudDocuments
}

/** Null while nobody is signed in or the cloud has not been started. */
export function signedIn({ sync }: Pick<CryptoContext, 'sync'>): SignedIn | null {
  const { cloud, user } = sync.session
  return cloud && user ? { userId: user.uid, user, documents: cloud.documents } : null
}

/** Starts the cloud first where that is needed and an account is kept here. */
export async function ensureSignedIn(context: Pick<CryptoContext, 'sync'>): Promise<SignedIn | null> {
  await context.sync.session.restoreAccount()
  return signedIn(context)
}

export const isSignedIn = (context: Pick<CryptoContext, 'sync'>, userId: string): boolean =>
  signedIn(context)?.userId === userId

/** Writes that were refused for want of a key go at once; while one is being set up, all of them wait for that. */
function letWritesThrough({ sync }: Pick<CryptoContext, 'sync'>): void {
  if (sync.blockedWritesUntil !== Infinity) sync.blockedWritesUntil = 0
}

export function holdKey(context: Pick<CryptoContext, 'sync'>, userId: string, key: SyncKey, keyId: string): void {
  const { sync } = context
  if (!sync.held.key) letWritesThrough(context)
  Object.assign(sync.held, { key, keyId, owner: userId })
}

export function letGoOfKey({ sync }: Pick<CryptoContext, 'sync'>): void {
  Object.assign(sync.held, { key: null, keyId: '' })
}

/** From now on this device takes the account for one that was never encrypted. */
export function forgetEncryption(context: CryptoContext, userId: string): void {
  context.trustGeneration++
  context.trust.clear(userId)
  context.keyFile.clear()
  letGoOfKey(context)
  letWritesThrough(context)
  setE2eeEnabled(false)
  context.sync.published.emitState({ e2eeBlocked: null, e2eeWarning: null })
}

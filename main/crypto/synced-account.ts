import type { Secrets } from '../../platform/secrets.ts'
import type { ClipboardItem } from '../../packages/shared/clip.ts'
import type { QrLinkState } from '../../packages/shared/sync-records.ts'
import type { AccountSession, PublishedState } from '../cloud/account.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import type { Encryption, HeldSyncKey, SyncKey } from './encryption.ts'

/** Clips that could not be fetched. */
export interface LeftInCloud {
  count: number
  /** The title of one of them: without it the user could not tell which to give up. */
  example: string
  reason: string
}

/** What encryption needs of the account and its sync, which are made around it and hand themselves in. */
export interface SyncedAccount {
  readonly library: ClipboardDatabase
  readonly secrets: Secrets
  readonly published: PublishedState
  readonly session: AccountSession
  readonly encryption: Encryption
  readonly held: HeldSyncKey
  /** Writes to the cloud wait until then, epoch ms; 0 when nothing was refused. */
  blockedWritesUntil: number
  readonly engine: {
    enable(): Promise<void>
    disable(): void
    stopListening(): void
    flushPendingOps(): Promise<void>
  }
  readonly historyWipe: {
    wipeCloudHistory(key: SyncKey | null): Promise<void>
    fetchMissingClips(): Promise<boolean>
    sendAllAgain(userId: string): Promise<void>
  }
  readonly captureRules: { confirmRules(): Promise<void> }
  readonly files: {
    hasToBeSealed(clip: ClipboardItem): boolean
    bringHome(): Promise<LeftInCloud | null>
  }
  readonly callbacks: () => { qrLinkState(state: QrLinkState): void; remoteRefresh(): void }
}

import type { FileTransfer } from './clip.ts'

/** A device of the account that asks this one for the encryption key. */
export interface DeviceApproval {
  id: string
  deviceName: string
  platform: string
  pubKey: string
  createdAt: number
  expiresAt: number
  /**
   * "review" waits for the user, "waiting" for the other device's answer; "ready" has a code to compare. "elsewhere" is
   * handled by another device, "legacy" comes from a version that cannot show a code.
   */
  approval: 'review' | 'waiting' | 'ready' | 'elsewhere' | 'legacy'
  /** Six digits, once ready. */
  code: string | null
}

type SyncStatus = 'offline' | 'syncing' | 'synced' | 'error'
export type E2eeStatus = 'off' | 'unlocked' | 'locked'

/** Account, sync and encryption as the pages see them. */
export interface SyncState {
  enabled: boolean
  userId: string | null
  email: string | null
  photoURL: string | null
  displayName: string | null
  devices: unknown[]
  lastSyncedAt: number | null
  status: SyncStatus
  error: string | null
  e2ee: E2eeStatus
  /** A new recovery code that the user has not yet noted. */
  e2eeRecoveryCode: string | null
  /** One that was replaced from another device before the user had noted it. */
  e2eeReplacedCode?: string
  e2eePasswordOnly?: boolean
  isAdmin: boolean
  hasPasswordAuth: boolean
  pendingDeviceApprovals: DeviceApproval[]
  syncedClipCount: number | null
  e2eeBlocked: string | null
  e2eeWarning: string | null
  handoffCode: string | null
  handoffConfirm: { code: string } | null
  deviceRequestFlood: boolean
}

/** Nobody signed in, nothing under way: also the state of a program without a backend. */
export const SIGNED_OUT_STATE: SyncState = {
  enabled: false,
  userId: null,
  email: null,
  photoURL: null,
  displayName: null,
  devices: [],
  lastSyncedAt: null,
  status: 'offline',
  error: null,
  e2ee: 'off',
  e2eeRecoveryCode: null,
  isAdmin: false,
  hasPasswordAuth: false,
  pendingDeviceApprovals: [],
  syncedClipCount: null,
  e2eeBlocked: null,
  e2eeWarning: null,
  handoffCode: null,
  handoffConfirm: null,
  deviceRequestFlood: false,
}

export interface SyncSkip {
  id?: string
  reason: string
}

/** Bytes of one clip's files on their way to or from the cloud. */
export interface FileProgress {
  id: string
  phase: 'upload' | 'download'
  loaded: number
  total: number
  done?: boolean
  /** The clip's entry is to be removed. */
  clear?: boolean
  transfer?: FileTransfer
}

export interface QrLinkState {
  phase: 'idle' | 'showing' | 'confirm' | 'working' | 'done' | 'declined' | 'expired' | 'error'
  role: 'grant' | 'request' | null
  url: string | null
  expiresAt: number | null
  deviceName: string | null
  platform: string | null
  error: string | null
  seq: number
  matchCode: number | null
}

export const QR_LINK_IDLE: QrLinkState = {
  phase: 'idle',
  role: null,
  url: null,
  expiresAt: null,
  deviceName: null,
  platform: null,
  error: null,
  seq: 0,
  matchCode: null,
}

export interface ShareLink {
  id: string
  kind: 'text' | 'link' | 'image' | 'video' | 'file'
  /** Bytes as stored. */
  size: number
  createdAt: number
  expiresAt: number
  views: number
  revoked: boolean
  /** Hidden after reports. */
  takenDown: boolean
}

export type ShareLinkIpcResult =
  { ok: true; expiresAt: number; message: string } | { ok: false; reason: string; error: string }

export interface ClearHistoryResult {
  ok: boolean
  moved: number
  scope: 'this-device' | 'all-devices' | 'pending'
  failed?: number
  error?: string
}

import type { FileTransferState, ItemMetadata } from '../../../packages/shared/clip.ts'
import {
  cloudFileTransferPercent,
  cloudFileTransferProgress,
  formatTransferBytePair,
} from '../../../packages/shared/cloud-transfers.ts'
import {
  filesLeftBehind,
  leftOutOfFolders,
  nameWithReasons,
  tellLeftBehind,
} from '../../../packages/shared/files-left-behind.ts'
import type { FileProgressEntry } from '../../store/progress-stores.ts'

export const IN_FLIGHT_TRANSFER_STATES: ReadonlySet<string> = new Set<FileTransferState>([
  'uploading',
  'preparing',
  'downloading',
])
const FAILED_TRANSFER_STATES: ReadonlySet<string> = new Set<FileTransferState>([
  'failed',
  'over-limit',
  'source-missing',
])
export const TERMINAL_TRANSFER_STATES: ReadonlySet<string> = new Set<string>([
  ...FAILED_TRANSFER_STATES,
  'available',
  'ready',
])

/** What a card says of its files' way between the devices. */
export interface FileTransferInfo {
  label: string
  tone: 'error' | 'progress' | 'ok'
  retryable: boolean
  detail?: string
}

type Metadata = ItemMetadata | null | undefined

/** Stored metadata may hold anything under a key. */
const recordsIn = (list: unknown) =>
  Array.isArray(list)
    ? list.filter((entry): entry is Record<string, unknown> => typeof entry === 'object' && entry !== null)
    : []

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

export const fileTransferStates = (metadata: Metadata): string[] =>
  recordsIn(metadata?.fileTransfers).flatMap(({ state }) => (typeof state === 'string' ? [state] : []))

export const hasDownloadableFileAssets = (metadata: Metadata): boolean =>
  recordsIn(metadata?.files).some((asset) => isText(asset.storagePath))

/** The first state found decides: one failed file marks the clip, whatever the others do. */
const STATUS_BY_STATE: [FileTransferState, FileTransferInfo][] = [
  ['failed', { label: 'Sync failed', tone: 'error', retryable: true }],
  ['source-missing', { label: 'Original file not found', tone: 'error', retryable: true }],
  ['over-limit', { label: 'Too large to sync', tone: 'error', retryable: false }],
  ['downloading', { label: 'Downloading…', tone: 'progress', retryable: false }],
  ['uploading', { label: 'Uploading…', tone: 'progress', retryable: false }],
  ['preparing', { label: 'Preparing…', tone: 'progress', retryable: false }],
  ['available', { label: 'Synced — on all devices', tone: 'ok', retryable: false }],
  ['ready', { label: 'Ready', tone: 'ok', retryable: false }],
]

/** By place, capture names the files that it could keep no copy of: those the clip has only where they lie. */
const isUnkept = ({ state, assetId }: Record<string, unknown>) =>
  state !== 'source-missing' && isText(assetId) && /^\d+$/.test(assetId)

/** What went wrong, and with several files, which of them it was. */
function describeFailures(status: FileTransferInfo, entries: Record<string, unknown>[]): FileTransferInfo {
  const failed = entries.filter(({ state }) => isText(state) && FAILED_TRANSFER_STATES.has(state))
  const isAllOver = entries.every(({ state }) => isText(state) && TERMINAL_TRANSFER_STATES.has(state))
  const areUnkept = failed.every(isUnkept)
  const files = failed.flatMap(({ name, error }) => (isText(name) ? { name, reason: isText(error) ? error : '' } : []))
  const count = failed.length < entries.length && isAllOver ? `${failed.length} of ${entries.length} ` : ''
  const detail = entries.length > 1 && files.length > 0 ? nameWithReasons(files) : status.detail
  if (areUnkept)
    return {
      label: count ? `${count}without a copy` : 'No copy kept',
      tone: 'error',
      retryable: false,
      detail: `Can be pasted only while the original stays in its place: ${detail}`,
    }
  const what = failed.every(({ state }) => state === 'source-missing') ? 'not found' : 'not synced'
  return { ...status, ...(count && { label: count + what }), ...(detail && { detail }) }
}

export function fileTransferInfo(transfers: unknown): FileTransferInfo | null {
  const entries = recordsIn(transfers)
  const status = STATUS_BY_STATE.find(([state]) => entries.some((entry) => entry.state === state))?.[1]
  const detail = entries.map((entry) => entry.error).find(isText)
  if (!status || status.tone === 'ok') return status ?? null
  const found = detail ? { ...status, detail } : status
  return status.tone === 'error' ? describeFailures(found, entries) : found
}

export function resolveFileTransferInfo(metadata: Metadata): FileTransferInfo | null {
  const status = fileTransferInfo(metadata?.fileTransfers)
  if (status && status.tone !== 'ok') return status
  const unreadable = leftOutOfFolders(metadata?.localAssets)
  if (unreadable) return { label: 'Partly missing', tone: 'error', retryable: false, detail: `Left out: ${unreadable}` }
  if (!isText(metadata?.syncedFrom) || metadata.transferPending === true) return status
  const count = recordsIn(metadata.files).filter(({ storagePath }) => isText(storagePath)).length
  const leftBehind = filesLeftBehind(metadata)
  const detail = tellLeftBehind(metadata, count)
  if (count > 0 && detail)
    return {
      label: leftBehind.length > 0 ? `${leftBehind.length} of ${count + leftBehind.length} missing` : 'Partly missing',
      tone: 'error',
      retryable: false,
      detail,
    }
  if (count > 0 || recordsIn(metadata.fileInfos).length === 0) return status
  return {
    label: 'Upload incomplete',
    tone: 'error',
    retryable: true,
    detail: detail ?? 'The file did not finish uploading from your other device. Fix sync there, then retry.',
  }
}

/** Whether nothing more is to be expected of the clip's transfer. */
export function isTerminalFileTransfer(metadata: Metadata): boolean {
  const states = fileTransferStates(metadata)
  if (!metadata || metadata.transferPending === true) return false
  if (states.some((state) => IN_FLIGHT_TRANSFER_STATES.has(state))) return false
  return states.some((state) => TERMINAL_TRANSFER_STATES.has(state)) || metadata.transferPending === false
}

export function isIncomingFileClip(metadata: Metadata): boolean {
  if (!metadata || isTerminalFileTransfer(metadata)) return false
  if (metadata.ghost === true || metadata.transferPending === true) return true
  return fileTransferStates(metadata).some((state) => IN_FLIGHT_TRANSFER_STATES.has(state))
}

export const isRemoteIncomingFileClip = (metadata: Metadata): boolean =>
  isIncomingFileClip(metadata) && (metadata?.ghost === true || isText(metadata?.syncedFrom))

export function fileProgressPercent(loaded: number, total: number): number | null {
  return total > 0 && loaded >= 0 ? Math.min(100, Math.round((loaded / total) * 100)) : null
}

export function fileProgressLabel(phase: FileProgressEntry['phase'], percent: number | null): string {
  const doing = phase === 'upload' ? 'Uploading' : 'Downloading'
  return percent === null ? `${doing}…` : `${doing} ${percent}%`
}

export function fileClipDisplayPercent(live: FileProgressEntry | undefined, metadata: Metadata): number | null {
  const percent = live && !live.doneAt ? fileProgressPercent(live.loaded, live.total) : null
  // Something that has begun never reads "0%".
  if (live && percent !== null && live.loaded > 0) return Math.max(1, percent)
  return metadata ? cloudFileTransferPercent(metadata) : null
}

/** All that a file card draws of its transfer. */
export interface FileTransferView {
  /** Beside the kind of the file; null while the bar says it. */
  pill: FileTransferInfo | null
  bar: { label: string; percent: number | null } | null
  /** The clip's files are not on this device yet. */
  incoming: boolean
  dimmed: boolean
  byteLabel: string | null
}

export function fileTransferView(metadata: ItemMetadata, live: FileProgressEntry | undefined): FileTransferView {
  const status = resolveFileTransferInfo(metadata)
  const running = live && !live.doneAt ? live : null
  // Files that are all in the cloud still come here only when someone asks for them.
  const isSettled = running?.phase !== 'download' && isTerminalFileTransfer(metadata)
  const cloud = cloudFileTransferProgress(metadata)
  const percent = isSettled ? null : fileClipDisplayPercent(live, metadata)
  const liveLabel = running && !isSettled ? fileProgressLabel(running.phase, percent) : null
  const incoming = !live?.doneAt && (isRemoteIncomingFileClip(metadata) || running?.phase === 'download')
  const bytes = running ?? cloud
  // What stands still on its way says why.
  const waitsFor = status?.tone === 'progress' ? status.detail : undefined
  const showsBar = liveLabel !== null || incoming || isIncomingFileClip(metadata)
  return {
    pill: liveLabel || incoming || waitsFor ? null : status,
    bar: showsBar
      ? { label: liveLabel ?? waitsFor ?? status?.label ?? 'On the way…', percent: percent ?? cloud?.percent ?? null }
      : null,
    incoming,
    dimmed: incoming || liveLabel !== null,
    byteLabel: isSettled || !bytes ? null : formatTransferBytePair(bytes.loaded, bytes.total),
  }
}

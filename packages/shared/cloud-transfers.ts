import { byteCount, firstSize } from './byte-counts.ts'
import type { ClipboardItem, ClipType, FileTransferState, ItemMetadata } from './clip.ts'
import { cutText } from './cut-text.ts'
import { formatFileBytes } from './file-display.ts'
import type { CollectionMembership } from './search-filters.ts'

/** How far a clip's files have come on their way between two devices. */
interface TransferProgress {
  /** 1 to 100; null while nothing has come or the total is not known. */
  percent: number | null
  loaded: number | null
  total: number | null
}

const IN_FLIGHT: readonly FileTransferState[] = ['uploading', 'preparing', 'downloading']

function transfersOf({ fileTransfers }: ItemMetadata) {
  return Array.isArray(fileTransfers) ? fileTransfers.filter((transfer) => typeof transfer?.state === 'string') : []
}

/** Bytes of a file clip; null when not known. */
export function sizeFromMetadata(metadata: ItemMetadata): number | null {
  const infos = Array.isArray(metadata.fileInfos) ? metadata.fileInfos : []
  return firstSize(
    metadata.totalSize,
    // That of a folder counts what is in it.
    infos.reduce((sum, info) => sum + (info?.kind === 'directory' ? 0 : (firstSize(info?.size) ?? 0)), 0),
  )
}

/** Null when nothing is on its way. */
export function cloudFileTransferProgress(metadata: ItemMetadata): TransferProgress | null {
  const underWay = transfersOf(metadata).filter(({ state }) => IN_FLIGHT.includes(state))
  if (metadata.transferPending !== true && underWay.length === 0) return null
  // The last entry that knows goes before the others.
  const latest = underWay.toReversed()
  const total =
    firstSize(...latest.map((transfer) => transfer.total), metadata.transferTotal) ?? sizeFromMetadata(metadata)
  const counts = [...latest.map((transfer) => transfer.loaded), metadata.transferLoaded].map(byteCount)
  const loaded = counts.find((count) => count !== null) ?? null
  const percent = total && loaded ? Math.min(100, Math.max(1, Math.round((loaded / total) * 100))) : null
  return { percent, loaded, total }
}

export function cloudFileTransferPercent(metadata: ItemMetadata): number | null {
  return cloudFileTransferProgress(metadata)?.percent ?? null
}

/** "1.5 MB / 10 MB" */
export function formatTransferBytePair(loaded: unknown, total: unknown): string | null {
  const from = firstSize(loaded)
  const to = firstSize(total)
  return from === null || to === null ? null : `${formatFileBytes(from)} / ${formatFileBytes(to)}`
}

/** The clip with the progress that its source device reports. Progress never goes back. */
export function applyMembershipTransferProgress<Clip extends Pick<ClipboardItem, 'hash' | 'metadata'>>(
  item: Clip,
  memberships: readonly CollectionMembership[],
): Clip {
  const { hash, metadata } = item
  const isOver = transfersOf(metadata).some(({ state }) => !IN_FLIGHT.includes(state))
  if (!hash || isOver || metadata.transferPending === false) return item

  const membership = memberships.find((other) => other.hash === hash)
  const loaded = byteCount(membership?.transferLoaded)
  const total = firstSize(membership?.transferTotal ?? membership?.sizeBytes)
  if (loaded === null || total === null) return item

  const percent = Math.min(100, Math.round((loaded / total) * 100))
  const shown = cloudFileTransferPercent(metadata)
  if (shown !== null && shown >= percent) return item
  return {
    ...item,
    metadata: {
      ...metadata,
      totalSize: firstSize(metadata.totalSize, membership?.sizeBytes) ?? total,
      fileTransfers: [{ state: 'uploading', loaded, total, updatedAt: Date.now() }],
    },
  }
}

const TITLE_MAX = 200
const PREVIEW_MAX = 160
const DEVICE_NAME_MAX = 80

/** What a membership tells other devices of its clip, for as long as they don't have it. */
export interface MembershipDisplayFields {
  title?: string
  preview?: string
  type?: ClipType
  deviceName?: string
  sizeBytes?: number
}

export function membershipDisplayFields(
  item: Pick<ClipboardItem, 'title' | 'preview' | 'type' | 'metadata'> & { deviceName?: string | null },
  fallbackDeviceName = '',
): MembershipDisplayFields {
  const { deviceName, syncedFrom } = item.metadata
  const names = [item.deviceName, fallbackDeviceName, deviceName, syncedFrom]
  const title = cutText(item.title.trim(), TITLE_MAX)
  const preview = cutText(item.preview.trim(), PREVIEW_MAX)
  const device = cutText(names.find((name) => typeof name === 'string' && name.trim())?.trim() ?? '', DEVICE_NAME_MAX)
  const sizeBytes = sizeFromMetadata(item.metadata)
  return {
    ...(title && { title }),
    ...(preview && { preview }),
    ...(item.type && { type: item.type }),
    ...(device && { deviceName: device }),
    ...(sizeBytes && { sizeBytes }),
  }
}

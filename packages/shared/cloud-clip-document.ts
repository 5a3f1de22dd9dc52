import type { ClipFlag, ClipFlags, ClipType, ItemMetadata } from './clip.ts'
import type { CaptureOrigin } from './cloud-envelope.ts'
import { clipType } from './cloud-clips.ts'
import { normalizeCopyCount } from './image-identity.ts'
import { textOf } from './metadata-values.ts'

/** The texts of an encrypted clip, each an envelope of its own; the metadata is sealed as JSON. */
export interface SealedClipTexts {
  content: string
  preview: string
  title: string
  metadata: string
}

/** The names of the changes by which a user last pinned a clip on one device, or made it a favourite, or no longer. */
export type FlagChanges = Partial<Record<ClipFlag, string>>

/** One clip of the account, as the cloud keeps it. Equal content of several devices shares one document. */
export interface CloudClipboardDocument extends ClipFlags {
  id: string
  type: ClipType
  /** Empty for files, a small picture for one whose full size lies at `storagePath`. */
  content: string
  preview: string
  title: string
  metadata: ItemMetadata
  /** The last ones that the account has had from each device. */
  flagChanges: Record<string, FlagChanges>
  copyCount: number
  sourceApp: string | null
  /** Readable also where the texts are sealed: documents are found by it. */
  hash: string
  /** The device that wrote last. */
  deviceId: string
  deviceName: string
  /** Epoch ms, like all times here; 0 when not known. */
  createdAt: number
  updatedAt: number
  /** When the content was last really copied; 0 when not known. */
  contentEventAt: number
  storagePath: string | null
  enc: SealedClipTexts | null
  e2eeKeyId: string | null
  captureOrigin?: CaptureOrigin
  /** In Recently Deleted since then. */
  deletedAt: number | null
  /** When the user erased it for good; 0 when not. Only the record of the deletion is left then. */
  erasedAt: number
  restoredAt: number
  /** Names the last copy or restore: its device and time. Empty in documents of older versions, like the next. */
  use: string
  /** The server's time of that. */
  usedAt: number
  /** The server's time of the last write; 0 when not confirmed yet. */
  syncedAt: number
}

/** Epoch ms; 0 for whatever is no time. */
export const knownTime = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 0
const record = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {}

function sealedTexts(value: unknown): SealedClipTexts | null {
  if (typeof value !== 'object' || value === null) return null
  const { content, preview, title, metadata } = record(value)
  return { content: textOf(content), preview: textOf(preview), title: textOf(title), metadata: textOf(metadata) }
}

const flagChanges = (value: unknown): Record<string, FlagChanges> =>
  Object.fromEntries(Object.entries(record(value)).map(([device, changes]) => [device, record(changes) as FlagChanges]))

/** What a document of the cloud says of a clip. Whatever has the wrong type counts as missing. */
export function readClipDocument(
  { id, fields }: { id: string; fields: Record<string, unknown> },
  now = Date.now(),
): CloudClipboardDocument {
  const { captureOrigin, deletedAt } = fields
  return {
    id,
    type: clipType(fields.type),
    content: textOf(fields.content),
    preview: textOf(fields.preview),
    title: textOf(fields.title),
    metadata: record(fields.metadata),
    isFavorite: fields.isFavorite === true,
    isPinned: fields.isPinned === true,
    flagChanges: flagChanges(fields.flagChanges),
    copyCount: normalizeCopyCount(fields.copyCount),
    sourceApp: textOf(fields.sourceApp) || null,
    hash: textOf(fields.hash),
    deviceId: textOf(fields.deviceId),
    deviceName: textOf(fields.deviceName),
    createdAt: knownTime(fields.createdAt),
    updatedAt: knownTime(fields.updatedAt),
    contentEventAt: knownTime(fields.contentEventAt),
    storagePath: textOf(fields.storagePath) || null,
    enc: sealedTexts(fields.enc),
    e2eeKeyId: textOf(fields.e2eeKeyId) || null,
    ...((captureOrigin === 'screenshot' || captureOrigin === 'clipboard') && { captureOrigin }),
    // Deleted, though nobody knows when: that is still deleted.
    deletedAt: deletedAt ? knownTime(deletedAt) || now : null,
    erasedAt: knownTime(fields.erasedAt),
    restoredAt: knownTime(fields.restoredAt),
    use: textOf(fields.use),
    usedAt: knownTime(fields.usedAt),
    syncedAt: knownTime(fields.syncedAt),
  }
}

/** Whether the document is a clip that a library can take, and not only the sign that one was deleted. */
export const isWholeClip = ({ hash, createdAt }: Pick<CloudClipboardDocument, 'hash' | 'createdAt'>): boolean =>
  hash !== '' && createdAt > 0

/** False for a document that only records the deletion of a clip: one that was erased, or that the cloud never had. */
export const holdsClip = ({ content, storagePath, preview, title, enc }: CloudClipboardDocument): boolean =>
  Boolean(content || storagePath || preview || title || enc?.content || enc?.preview)

export const isErased = (clip: CloudClipboardDocument): boolean => clip.erasedAt > 0 && !holdsClip(clip)

/**
 * Metadata that means something on the device that wrote it, and nowhere else: its paths and its kept copies. Nor may the
 * cloud say which clip is the recovery code, since that keeps it from being sent there.
 */
const LOCAL_METADATA: ReadonlySet<string> = new Set([
  'paths',
  'localAssets',
  'fetchedFiles',
  'imagePath',
  'vellumateRecoveryCode',
])

/** What of a clip's metadata leaves the device. */
export const withoutLocalMetadata = (metadata: ItemMetadata): ItemMetadata =>
  Object.fromEntries(Object.entries(metadata).filter(([key]) => !LOCAL_METADATA.has(key)))

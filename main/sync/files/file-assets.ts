import { createHash } from 'node:crypto'
import { posix } from 'node:path'
import type { ClipboardItem, ItemMetadata } from '../../../packages/shared/clip.ts'
import { filesLeftBehind } from '../../../packages/shared/files-left-behind.ts'
import { textOf } from '../../../packages/shared/metadata-values.ts'
import { assetIdentity } from '../../capture/files/asset-store.ts'
import { storedPaths } from '../../capture/files/file-clips.ts'
import { safeSegment } from '../../core/safe-segment.ts'

/** One file of a clip in the cloud, as the clip's metadata lists it for all devices. */
export type FileAsset = {
  id: string
  name: string
  originalName: string
  kind: 'file' | 'directory'
  /** Bytes of the file, or of all files in the folder. */
  size: number
  logicalSize: number
  /** Bytes of the stored object. */
  storedSize: number
  mime: string
  storagePath: string
  encrypted: boolean
  archiveFormat?: 'zip'
  /** The rights of the file or folder, as `chmod` takes them. Older versions and phones write none. */
  mode?: number
  /** What of a folder could not be read, in words. */
  leftOut?: string
  /** Of the readable file, or of the folder's archive. */
  sha256?: string
  cryptoVersion: string
}

export const SEALED_IN_CHUNKS = 'chunked-aes-gcm-v2'

/** What a file gets whose rights nobody has noted. */
export const USUAL_RIGHTS = 0o644
/** Only its owner may change a file that comes from elsewhere. */
const rights = (value: unknown): number => (Number(value) & 0o755) | 0o600

const size = (value: unknown): number => (typeof value === 'number' && value > 0 && value < Infinity ? value : 0)

/** The files that the cloud has of a clip. Other devices wrote the list: whatever has the wrong type counts as missing. */
export function readFileAssets({ files }: ItemMetadata): FileAsset[] {
  if (!Array.isArray(files)) return []
  const ids = new Set<string>()
  return files.flatMap((entry: Record<string, unknown> | null, index) => {
    const storagePath = textOf(entry?.storagePath)
    if (!entry || !storagePath) return []
    const name = textOf(entry.name) || textOf(entry.originalName)
    const sha256 = textOf(entry.sha256).toLowerCase()
    const leftOut = textOf(entry.leftOut)
    // Each file gets a folder by its id: no two may share one.
    const given = textOf(entry.id) && managedFileName(textOf(entry.id))
    const ownId = () => createHash('sha256').update(`${index}\0${storagePath}`).digest('hex').slice(0, 24)
    const id = given && !ids.has(given) ? given : ownId()
    ids.add(id)
    return {
      id,
      name,
      originalName: textOf(entry.originalName) || name,
      kind: entry.kind === 'directory' ? ('directory' as const) : ('file' as const),
      size: size(entry.size),
      logicalSize: size(entry.logicalSize) || size(entry.size),
      storedSize: size(entry.storedSize),
      mime: textOf(entry.mime),
      storagePath,
      encrypted: entry.encrypted === true,
      ...(entry.mode ? { mode: rights(entry.mode) } : {}),
      ...(leftOut && { leftOut }),
      ...(sha256 && { sha256 }),
      cryptoVersion: textOf(entry.cryptoVersion),
    }
  })
}

/** Those of a clip's files that lie in this account. */
export const assetsIn = (userId: string, metadata: ItemMetadata): FileAsset[] =>
  readFileAssets(metadata).filter(({ storagePath }) => storagePath.startsWith(`users/${userId}/`))

/** Whether each of these files is among the others with the same content and the same rights. */
export function areAmong(files: unknown, others: unknown): boolean {
  const versions = (list: unknown) =>
    (Array.isArray(list) ? list : []).flatMap((file: { sha256?: unknown; mode?: unknown } | null) => {
      const hash = textOf(file?.sha256).toLowerCase()
      return hash ? `${hash} ${rights(file?.mode ?? USUAL_RIGHTS)}` : []
    })
  const known = new Set(versions(others))
  return versions(files).every((version) => known.has(version))
}

/**
 * The files of a clip that have changed since they went up: the file of that path was edited and copied again, or this
 * device has copied its own file of a path that another one has too. By their ids.
 */
export function editedSince({ metadata }: Pick<ClipboardItem, 'metadata'>): ReadonlySet<string> {
  const kept = new Map((Array.isArray(metadata.localAssets) ? metadata.localAssets : []).map((copy) => [copy.id, copy]))
  const isEdited = (asset: FileAsset) => asset.sha256 && kept.has(asset.id) && !areAmong([kept.get(asset.id)], [asset])
  return new Set(readFileAssets(metadata).flatMap((asset) => (isEdited(asset) ? asset.id : [])))
}

/**
 * Whether each file of a clip is in the account's cloud already, or was refused since the last copy: that is tried again when
 * the user asks for it, not at each pin. Paths of other devices say nothing here.
 */
export function isUploaded(userId: string, clip: Pick<ClipboardItem, 'id' | 'content' | 'metadata'>): boolean {
  const there = assetsIn(userId, clip.metadata)
  const sources = storedPaths(clip)
  if (there.length === 0 || editedSince(clip).size > 0) return false
  const ids = new Set(there.map(({ id }) => id))
  return (
    there.length + filesLeftBehind(clip.metadata).length >= sources.length ||
    sources.every((path, index) => ids.has(assetIdentity(clip.id, path, index).id))
  )
}

/** Whether none of a clip's files could go up since the last copy: as for one of several, only the user has that tried again. */
export const wereAllRefused = (userId: string, clip: Pick<ClipboardItem, 'content' | 'metadata'>): boolean =>
  assetsIn(userId, clip.metadata).length === 0 &&
  filesLeftBehind(clip.metadata).length >= Math.max(1, storedPaths(clip).length)

/** A name from another device as one part of a path here. */
export const managedFileName = (name: string): string => safeSegment(posix.basename(name), 'file')

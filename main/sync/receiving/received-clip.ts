import { CLIP_FLAGS, type ClipboardItem, type ClipFlags, type ItemMetadata } from '../../../packages/shared/clip.ts'
import { repairedClipUpdatedAt } from '../../../packages/shared/clip-timeline.ts'
import {
  type CloudClipboardDocument,
  isWholeClip,
  withoutLocalMetadata,
} from '../../../packages/shared/cloud-clip-document.ts'
import { isLookAlikeKey } from '../../../packages/shared/image-identity.ts'
import { clipShelfRecency } from '../../../packages/shared/shelf-rules.ts'
import { getDeviceId } from '../../core/device-identity.ts'
import { getUnsentCopy } from '../../core/pending-operations.ts'
import { isDiskFull } from '../../core/whole-files.ts'
import { decryptCloudRow } from '../../crypto/cloud-documents.ts'
import { isGenuine, reachOfClip } from '../../crypto/readable-documents.ts'
import { isUnproven, unprovenHash } from '../../../packages/shared/unproven-clips.ts'
import type { SyncContext } from '../sync-context.ts'
import { newsOf } from '../unsent-news.ts'
import { flagsOnAllDevices, formattingOnAllDevices } from '../which-change-wins.ts'
import { areAmong } from '../files/file-assets.ts'

const timeOrNull = (value: unknown) => (typeof value === 'number' && value > 0 ? value : null)

/** Whether the library has the clip, live or in Recently Deleted. */
export const isKnownHere = (
  { library }: Pick<SyncContext, 'library'>,
  { id, hash }: Pick<CloudClipboardDocument, 'id' | 'hash'>,
): boolean =>
  library.getHashForId(id) !== null ||
  (!isLookAlikeKey(hash) && (library.hasItemWithHash(hash) || library.hasOnlyDeletedItemWithHash(hash)))

/** What a document may do here, which somebody without the account's key may have written. */
export function reachHere(context: Pick<SyncContext, 'library' | 'held'>, document: CloudClipboardDocument) {
  // Copied on another device, the recovery code is a clip like any other there. Here it keeps its name.
  if (document.hash && context.library.recoveryCodes().has(document.hash)) return 'ignored'
  const isProven = isGenuine(context.held.key, document)
  return reachOfClip({ isProven, isHere: !isProven && isKnownHere(context, document) })
}

/** A clip's metadata as this library keeps it, with where it came from. `opened` is the document with its texts readable. */
export function cloudRowToLocalMetadata(
  document: CloudClipboardDocument,
  opened: CloudClipboardDocument,
  extras: ItemMetadata = {},
): ItemMetadata {
  const { fileTransfers: _ofTheSender, ...metadata } = withoutLocalMetadata(opened.metadata)
  const sealedCopyAt = document.enc && timeOrNull(metadata.contentEventAt)
  return {
    ...metadata,
    syncedFrom: opened.deviceName,
    deviceId: document.deviceId,
    deviceName: opened.deviceName,
    devicePlatform: metadata.devicePlatform ?? 'unknown',
    // Beside the sealed texts anybody in the account can write another time.
    contentEventAt:
      sealedCopyAt || document.contentEventAt || (timeOrNull(metadata.contentEventAt) ?? document.createdAt),
    storagePath: document.storagePath,
    ...extras,
  }
}

/**
 * A document names the device that wrote it last, which may only have pinned the clip: a clip that is here already
 * keeps its own origin unless this is a newer copy of it. A picture that is here in full needs no way to the cloud's.
 */
function forClipThatIsHere(
  known: Pick<ClipboardItem, 'createdAt' | 'metadata'>,
  createdAt: number,
  metadata: ItemMetadata,
): ItemMetadata {
  const kept = { ...metadata }
  if (clipShelfRecency(known) >= clipShelfRecency({ createdAt, metadata }))
    for (const key of ['syncedFrom', 'deviceId', 'deviceName', 'devicePlatform']) delete kept[key]
  if (known.metadata.imagePath || !metadata.storagePath) delete kept.storagePath
  return kept
}

export interface ReceivedClipOptions {
  /** The clip's place in the history, where the document's own is not to be judged. */
  updatedAt?: number
  metadata?: ItemMetadata
}

/** Takes the pin and the favourite over that the account has of a clip. Returns the clip as it is then. */
export function takeFlags(
  { library, session }: Pick<SyncContext, 'library' | 'session'>,
  here: ClipboardItem,
  there: CloudClipboardDocument,
): ClipboardItem {
  const isSame = (flags: ClipFlags) => CLIP_FLAGS.every((flag) => here[flag] === flags[flag])
  if (isSame(there)) return here
  const flags = flagsOnAllDevices(here, there, newsOf(session.user?.uid, here))
  if (isSame(flags)) return here
  library.setFlags(here.id, flags)
  return { ...here, ...flags }
}

/**
 * A readable clip as it may stand here: under a hash of its own, and not ahead of all copies to come. Its picture comes with
 * it or not at all: by an address, its writer would learn when and where the shelf is opened.
 */
function asUnproven(document: CloudClipboardDocument, now = Date.now()): CloudClipboardDocument {
  const { id, createdAt, updatedAt, contentEventAt, metadata } = document
  const { thumbnail, ...others } = metadata
  const [created, updated, copied] = [createdAt, updatedAt, contentEventAt || createdAt].map((at) => Math.min(at, now))
  return {
    ...document,
    hash: unprovenHash(id),
    metadata: String(thumbnail).startsWith('data:') ? metadata : others,
    createdAt: created!,
    updatedAt: updated!,
    contentEventAt: copied!,
  }
}

/**
 * Another device has copied a file of this path since, and it is another file: an edited one, or that computer's own. What
 * lies here under the path is not what was copied.
 */
function hasOtherFiles(
  { session }: Pick<SyncContext, 'session'>,
  { type, hash, use, deviceId, contentEventAt }: CloudClipboardDocument,
  { files, transferPending }: ItemMetadata,
  known: Pick<ClipboardItem, 'createdAt' | 'metadata'>,
): boolean {
  const userId = session.user?.uid
  const lastDevice = use ? use.slice(0, use.indexOf(' ')) : deviceId
  if (type !== 'file' || lastDevice === getDeviceId()) return false
  if (userId && getUnsentCopy(userId, hash) !== null) return false
  // Its files are still on their way: only a new copy makes those here old.
  if (transferPending === true) return contentEventAt > clipShelfRecency(known)
  const here = [known.metadata.localAssets ?? [], known.metadata.fetchedFiles ?? []].flat()
  return here.length > 0 && !areAmong(files, here)
}

/** The next paste fetches them. */
function forgetFiles(library: SyncContext['library'], { id }: ClipboardItem): ClipboardItem | null {
  library.setItemContent(id, '')
  library.mergeItemMetadata(id, { localAssets: undefined, fetchedFiles: undefined, paths: undefined })
  return library.getItem(id)
}

/**
 * A clip that was deleted here is wanted elsewhere: brings it back as the account has it, which may have unpinned it since.
 * Returns whether there was one.
 */
export async function bringBack(
  context: SyncContext,
  wanted: CloudClipboardDocument,
  hash = wanted.hash,
): Promise<boolean> {
  if (context.library.restoreDeletedByHash(hash).length === 0) return false
  if (isWholeClip(wanted)) await storeCloudClip(context, wanted)
  return true
}

/** Puts a clip of the cloud into the library, where it joins one of the same content. */
export async function storeCloudClip(
  context: Pick<SyncContext, 'library' | 'held' | 'session'>,
  received: CloudClipboardDocument,
  { updatedAt, metadata: extras }: ReceivedClipOptions = {},
): Promise<ClipboardItem | null> {
  const { library, held } = context
  const reach = reachHere(context, received)
  const document = reach === 'listed' ? asUnproven(received) : received
  const opened = reach === 'ignored' ? null : decryptCloudRow(document, held.key)
  if (!opened) return null
  const { id, hash, createdAt } = document
  // Sealed by now, the clip takes the place of what came readable.
  if (isUnproven(library.getHashForId(id))) library.deleteItem(id)
  const metadata = cloudRowToLocalMetadata(document, opened, extras)
  const known = library.getMetadataByHash(hash)
  const isNewVersion = known !== null && hasOtherFiles(context, document, opened.metadata, known)
  const hashOfId = library.getHashForId(id)
  try {
    const stored = await library.receiveClip({
      // The id may belong to another content here: then the clip gets one of its own.
      ...((!hashOfId || hashOfId === hash) && { id }),
      type: document.type,
      // For files it names paths, and these would be paths of this computer: the next upload would send what lies there.
      content: document.type === 'file' ? '' : opened.content,
      preview: opened.preview,
      title: opened.title,
      sourceApp: opened.sourceApp,
      metadata: known
        ? {
            ...forClipThatIsHere(known, createdAt, metadata),
            ...formattingOnAllDevices(known.metadata, opened, newsOf(context.session.user?.uid, { id, hash })),
          }
        : metadata,
      hash,
      createdAt,
      updatedAt:
        updatedAt ??
        repairedClipUpdatedAt(document.updatedAt, createdAt, metadata.contentEventAt) ??
        document.updatedAt,
      copyCount: document.copyCount,
      // Nor does it take the place of a picture that it only looks like.
      ...(reach === 'listed' && { samePicture: null }),
    })
    const flagged = takeFlags(context, stored, document)
    return isNewVersion ? forgetFiles(library, flagged) : flagged
  } catch (error) {
    if (isDiskFull(error)) throw error
    console.warn('[sync] skipping malformed cloud clip during pull:', { id, hash }, (error as Error).message)
    return null
  }
}

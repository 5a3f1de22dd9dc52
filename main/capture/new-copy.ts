/** Why something on the clipboard is no new copy of the user's: all reasons, in the order in which they are looked for. */
import type { CapturedClip } from '../../packages/shared/clip.ts'
import { shouldSkipNearDuplicateCapture } from '../../packages/shared/image-identity.ts'
import type { ClipboardSnapshot } from '../../platform/clipboard.ts'
import { contentHash } from '../core/content-hash.ts'
import { getDeviceId } from '../core/device-identity.ts'
import { ifQuick } from '../core/time-limit.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import { clipIdentityHash } from './clipboard/clipboard-signature.ts'
import { findClipOf, findLeftOver, hashOfRest, type LeftOver } from './clipboard/last-clipboard.ts'
import type { SeenClipboard } from './clipboard/seen-clipboard.ts'
import type { SharedClipboard } from './clipboard/shared-clipboard.ts'
import { isRecentlySyncedDupKey } from './synced-pictures.ts'

/** A clipboard manager that takes over what another program copied, or we have written, does so at once. */
const TAKE_OVER_MS = 1000

export type HashedClip = CapturedClip & { hash: string }

/** One state of the clipboard, as it was noticed. */
export interface Sight {
  snapshot: ClipboardSnapshot
  /** Its signature without the picture part. */
  rest: string
  /** Epoch ms: reading a large clip takes a while. */
  noticedAt: number
}

export interface NoNewCopy extends Partial<LeftOver> {
  /**
   * "repeat": the last clip, taken over by another program, or copied again while it was in front. "left over": there
   * since before the program started, or put back by the desktop. "synced": a picture that was copied on another device,
   * and reached this clipboard too.
   */
  why: 'repeat' | 'left over' | 'synced'
}

/** Null for a new copy. */
export async function whyNoNewCopy(
  clip: HashedClip,
  sight: Sight,
  clipboard: SharedClipboard,
  library: ClipboardDatabase,
): Promise<NoNewCopy | null> {
  const { seen } = clipboard
  if ((await isLastClip(clip, sight, seen)) && !(await isCopiedAnew(clip, sight, clipboard, library)))
    return { why: 'repeat', clipId: seen.isLastClipThere ? null : findClipOf(library, clip) }
  const leftOver = findLeftOver(library, clip, { formats: sight.snapshot.formats, isFirstLook: seen.isFirstLook })
  if (leftOver) return { why: 'left over', ...leftOver }
  return (await isSyncedPicture(clip, library)) ? { why: 'synced' } : null
}

async function isLastClip(clip: HashedClip, { snapshot, rest }: Sight, seen: SeenClipboard): Promise<boolean> {
  // Its program has ended, and the desktop goes on offering a part of it, mostly its text alone.
  if (seen.wasEmptiedBefore(snapshot.serial) && hashOfRest(clip) === seen.lastRestHash) return true
  const isOther = clip.type === 'image' && !(await seen.wasPicture(clip))
  return shouldSkipNearDuplicateCapture(
    isOther ? contentHash(clip) : clipIdentityHash(clip),
    seen.lastHash,
    rest,
    seen.lastPollRest,
  )
}

/**
 * Whether the user has copied the last clip once more and means it: in another formatting, such as a link with the same
 * words, after its files were edited, or after it had lost its place in front, being deleted meanwhile or only pasted.
 */
async function isCopiedAnew(
  clip: HashedClip,
  { snapshot: { serial, formats }, noticedAt }: Sight,
  { seen, port }: SharedClipboard,
  library: ClipboardDatabase,
): Promise<boolean> {
  const last = seen.lastSighting
  if (!last || serial === last.serial || seen.wasWithdrawn) return false
  // After a crash of the desktop's helper, the program puts back what it had written.
  if (serial === port.writtenSerial) return false
  const { html } = clip.metadata
  if (html?.trim() && html !== seen.lastHtml) return true
  // When a program ends, its desktop goes on offering what it had copied, mostly in fewer formats. That must not bring
  // back what the user has deleted.
  if (!seen.lastHashFromOwnWrite && formats.join() !== last.formats.join()) return false
  // A drive that does not answer must hold up nothing.
  const wereFilesEdited = await ifQuick(seen.wereFilesEdited())
  if (wereFilesEdited) return true
  if (noticedAt - seen.lastHashSeenAt < TAKE_OVER_MS) return false
  return wereFilesEdited === null || library.newestHash() !== library.hashOf(clip)
}

async function isSyncedPicture(clip: CapturedClip, library: ClipboardDatabase): Promise<boolean> {
  if (clip.type !== 'image' || !isRecentlySyncedDupKey(clipIdentityHash(clip))) return false
  const metadata = { ...clip.metadata, deviceId: getDeviceId() }
  const copy = { content: clip.content, metadata, createdAt: Date.now(), remote: true }
  return (await library.findSamePicture(copy)) !== null
}

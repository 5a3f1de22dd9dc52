/** Why something on the clipboard is no new copy of the user's: all reasons, in the order in which they are looked for. */
import type { CapturedClip } from '../../packages/shared/clip.ts'
import { clipShelfRecency } from '../../packages/shared/shelf-rules.ts'
import { isUnproven } from '../../packages/shared/unproven-clips.ts'
import type { ClipboardSnapshot } from '../../platform/clipboard.ts'
import { getDeviceId } from '../core/device-identity.ts'
import { ifQuick } from '../core/time-limit.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import { findClipOf, findLeftOver, type LeftOver } from './clipboard/last-clipboard.ts'
import type { SharedClipboard } from './clipboard/shared-clipboard.ts'

/** A clipboard manager that takes over what another program copied, or we have written, does so at once. */
const TAKE_OVER_MS = 1000
/** A picture copied on another device may reach this clipboard too, by other means than ours, within this time. */
const SYNCED_PICTURE_MS = 120_000

export type HashedClip = CapturedClip & { hash: string }

/** One state of the clipboard, as it was noticed. */
export interface Sight {
  snapshot: ClipboardSnapshot
  /** Epoch ms: reading a large clip takes a while. */
  noticedAt: number
}

export interface NoNewCopy extends Partial<LeftOver> {
  /**
   * "ours": the program has written it. "repeat": the last clip, taken over by another program, or copied again while it
   * was in front. "left over": there since before the program started, or put back by the desktop. "synced": a picture
   * that was copied on another device, and reached this clipboard too.
   */
  why: 'ours' | 'repeat' | 'left over' | 'synced'
}

/** Null for a new copy. */
export async function whyNoNewCopy(
  clip: HashedClip,
  sight: Sight,
  clipboard: SharedClipboard,
  library: ClipboardDatabase,
): Promise<NoNewCopy | null> {
  const { seen, port } = clipboard
  const { formats, serial } = sight.snapshot
  if (serial === port.writtenSerial) return { why: 'ours', clipId: findClipOf(library, clip) }
  const isLastClip = (seen.wasJustEmptied(serial) && seen.isRestOfLastClip(clip)) || (await seen.wasClip(clip))
  if (isLastClip && !(await isCopiedAnew(clip, sight, clipboard, library)))
    return { why: 'repeat', clipId: seen.isLastClipThere ? null : findClipOf(library, clip) }
  const leftOver = findLeftOver(library, clip, { formats, isFirstLook: seen.isFirstLook })
  if (leftOver) return { why: 'left over', ...leftOver }
  return (await isSyncedPicture(clip, library)) ? { why: 'synced' } : null
}

/**
 * Whether the user has copied the last clip once more and means it: in another formatting, such as a link with the same
 * words, after its files were edited, or after it had lost its place in front, being deleted meanwhile or only pasted.
 */
async function isCopiedAnew(
  clip: HashedClip,
  { snapshot: { serial, formats, isFromManager }, noticedAt }: Sight,
  { seen }: SharedClipboard,
  library: ClipboardDatabase,
): Promise<boolean> {
  if (seen.lastClipSerial === null || serial === seen.lastClipSerial || seen.wasWithdrawn) return false
  const { html } = clip.metadata
  if (html?.trim() && html !== seen.lastHtml) return true
  // When a program ends, its desktop goes on offering what it had copied, often in one format alone. That must not bring
  // back what the user has deleted. Other programs empty the clipboard themselves, before each copy, as LibreOffice does.
  if (isFromManager || (formats.length === 1 && seen.wasJustEmptied(serial))) return false
  // A drive that does not answer must hold up nothing.
  const wereFilesEdited = await ifQuick(seen.wereFilesEdited())
  if (wereFilesEdited) return true
  if (noticedAt - seen.lastHashSeenAt < TAKE_OVER_MS) return false
  return wereFilesEdited === null || library.newestHash() !== library.hashOf(clip)
}

async function isSyncedPicture(clip: CapturedClip, library: ClipboardDatabase): Promise<boolean> {
  if (clip.type !== 'image') return false
  const metadata = { ...clip.metadata, deviceId: getDeviceId() }
  const id = await library.findSamePicture({ content: clip.content, metadata, remote: true })
  const same = id && library.getItem(id)
  return !!same && !isUnproven(same.hash) && Date.now() - clipShelfRecency(same) <= SYNCED_PICTURE_MS
}

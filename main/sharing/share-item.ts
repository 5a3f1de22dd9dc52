import type { ClipboardItem } from '../../packages/shared/clip.ts'
import { refusalToShare } from '../../packages/shared/cloud-clips.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'

/** A document of the cloud holds a mebibyte; the rest is for its names. */
const MAX_BYTES = 900_000

/** A clip as another person's shelf receives it. */
export type ShareItemPayload = Pick<ClipboardItem, 'type' | 'content' | 'preview' | 'title' | 'hash' | 'metadata'>

/** Throws, with a sentence for the user, for a clip that must not leave or that would be of no use to anyone else. */
export function shareItemPayload(
  library: Pick<ClipboardDatabase, 'resolveImageContent'>,
  clip: ClipboardItem,
): ShareItemPayload {
  const { type, preview, title, hash } = clip
  const refusal = refusalToShare(clip)
  if (refusal) throw new Error(refusal)
  const content = type === 'image' ? library.resolveImageContent(clip) || clip.content : clip.content
  // What is known of the clip beside its text tells of the sender: the window's title, the device, the folder.
  const payload = { type, content, preview, title, hash, metadata: {} }
  if (Buffer.byteLength(JSON.stringify(payload)) > MAX_BYTES)
    throw new Error('This clip is too large to be shared this way. Copy a share link for it instead.')
  return payload
}

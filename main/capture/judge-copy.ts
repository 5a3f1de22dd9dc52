import { decideCaptureAction, type CaptureMode } from '../../packages/shared/capture-policy.ts'
import type { CapturedClip } from '../../packages/shared/clip.ts'
import { shouldSkipNearDuplicateCapture } from '../../packages/shared/image-identity.ts'
import type { SeenClipboard } from './clipboard/clipboard-signature.ts'

const MIB = 1024 * 1024

/** The user's settings on what enters the library. */
interface CopyRules {
  /** Infinity for no cap. */
  maxItemBytes: number
  captureMode: CaptureMode
  /** 0 for no pause, -1 until resumed, else an end time. */
  capturePausedUntil: number
  persistSensitiveContent: boolean
}

export const DEFAULT_COPY_RULES: CopyRules = {
  maxItemBytes: 100 * MIB,
  captureMode: 'automatic',
  capturePausedUntil: 0,
  persistSensitiveContent: true,
}

/** Pictures are held in memory as text until they lie on disk: their cap is no matter of taste. */
const IMAGE_MAX_ITEM_BYTES = 100 * MIB

export interface Copy {
  clip: Pick<CapturedClip, 'type' | 'content'>
  /** Its identity. */
  hash: string
  /** The poll signature without the picture. */
  rest: string
  /** When it was noticed, epoch ms. */
  now: number
  sensitive: boolean
  /** The user asked to keep what is on the clipboard. */
  isKeep: boolean
  /** The last clip was copied once more after it had lost its place in front. */
  isAnew: boolean
  /** A picture that came from another device moments ago. */
  isSynced: boolean
  /** Nobody has copied it now: it lay there when the program started, or the desktop has put it back (`findLeftOver`). */
  isLeftOver: boolean
}

export type CopyVerdict = 'store' | 'too-large' | 'seen-before' | 'not-a-copy' | 'unwanted'

/** A character takes three bytes at most: only a text near the cap has to be measured. */
const isLarger = (text: string, bytes: number): boolean => 3 * text.length > bytes && Buffer.byteLength(text) > bytes

export function judgeCopy(copy: Copy, seen: SeenClipboard, rules: CopyRules): CopyVerdict {
  const { clip, hash, rest, now, isKeep, sensitive } = copy
  const isPicture = clip.type === 'image' && clip.content.startsWith('data:image/')
  if (isLarger(clip.content, isPicture ? IMAGE_MAX_ITEM_BYTES : rules.maxItemBytes)) return 'too-large'
  if (!isKeep) {
    const timing = { now, lastSeenAt: seen.lastHashSeenAt, exactAlwaysSkips: seen.lastHashFromOwnWrite }
    if (!copy.isAnew && shouldSkipNearDuplicateCapture(hash, seen.lastHash, rest, seen.lastPollRest, timing))
      return 'seen-before'
    if (copy.isSynced || copy.isLeftOver) return 'not-a-copy'
  }
  const action = decideCaptureAction({
    mode: rules.captureMode,
    pausedUntil: rules.capturePausedUntil,
    now,
    sensitive,
    persistSensitive: rules.persistSensitiveContent,
    isKeep,
  })
  return action === 'persist' ? 'store' : 'unwanted'
}

/** Whether the next repeat of this copy is to be treated like one of the program's own writes. */
export const countsAsOwnWrite = (verdict: CopyVerdict, seen: SeenClipboard): boolean =>
  verdict === 'seen-before' ? seen.lastHashFromOwnWrite : verdict === 'not-a-copy'

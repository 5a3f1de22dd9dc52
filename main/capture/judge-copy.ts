import { decideCaptureAction, type CaptureMode } from '../../packages/shared/capture-policy.ts'
import type { CapturedClip } from '../../packages/shared/clip.ts'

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

/** A character takes three bytes at most: only a text near the cap has to be measured. */
const isLarger = (text: string, bytes: number): boolean => 3 * text.length > bytes && Buffer.byteLength(text) > bytes

/** What the user's rules say to a new copy. With `isKeep`, the user has asked for it. */
export function judgeCopy(
  { type, content }: Pick<CapturedClip, 'type' | 'content'>,
  { sensitive, isKeep }: { sensitive: boolean; isKeep: boolean },
  rules: CopyRules,
): 'store' | 'too-large' | 'unwanted' {
  const isPicture = type === 'image' && content.startsWith('data:image/')
  if (isLarger(content, isPicture ? IMAGE_MAX_ITEM_BYTES : rules.maxItemBytes)) return 'too-large'
  const action = decideCaptureAction({
    mode: rules.captureMode,
    pausedUntil: rules.capturePausedUntil,
    now: Date.now(),
    sensitive,
    persistSensitive: rules.persistSensitiveContent,
    isKeep,
  })
  return action === 'persist' ? 'store' : 'unwanted'
}

import type { ClipType } from './clip.ts'

export type CaptureMode = 'automatic' | 'smart' | 'manual'
export type CapturePausePreset = '15m' | '1h' | 'tomorrow' | 'resume'
/** "handoff-only" is manual mode's answer: nothing enters the history. */
export type CaptureAction = 'persist' | 'ignore' | 'handoff-only'

/** The value of the setting `capturePausedUntil` for a pause without an end. */
export const CAPTURE_PAUSE_UNTIL_RESUME = -1

/** In smart mode, a copy replaced this soon was only passing through. */
export const SMART_TRANSIENT_MS = 2_000

interface CaptureModeOption {
  id: CaptureMode
  label: string
  recommended: boolean
  summary: string
  detail: string
}

export const CAPTURE_MODE_OPTIONS: readonly CaptureModeOption[] = [
  {
    id: 'automatic',
    label: 'Automatic',
    recommended: true,
    summary: 'Save everything you copy so you can find it later.',
    detail:
      'Recommended. Copies are saved to history and synced across your devices. Password managers and apps you exclude are still skipped.',
  },
  {
    id: 'smart',
    label: 'Smart',
    recommended: false,
    summary: 'Keep useful clips while filtering throwaway copies.',
    detail:
      'Same as Automatic, but rapid replacements (form-filling, re-copies) are not kept in history. Likely secrets follow your sensitive-content setting.',
  },
  {
    id: 'manual',
    label: 'Manual',
    recommended: false,
    summary: 'Only save clips you choose to Keep.',
    detail:
      'Copy and paste still work on this device. Clips are not added to history or synced unless you Keep them. Use Pause when you want a temporary mute of Automatic or Smart.',
  },
]

export function isCaptureMode(value: unknown): value is CaptureMode {
  return CAPTURE_MODE_OPTIONS.some((option) => option.id === value)
}

/** `pausedUntil` is an end time, 0 for no pause, or `CAPTURE_PAUSE_UNTIL_RESUME`. */
export function isCapturePaused(pausedUntil: number | null | undefined, now = Date.now()): boolean {
  if (!pausedUntil) return false
  return pausedUntil === CAPTURE_PAUSE_UNTIL_RESUME || pausedUntil > now
}

export function pauseUntilTimestamp(preset: CapturePausePreset, now = Date.now()): number {
  if (preset === 'resume') return CAPTURE_PAUSE_UNTIL_RESUME
  if (preset === '15m') return now + 15 * 60_000
  if (preset === '1h') return now + 60 * 60_000
  return new Date(now).setHours(24, 0, 0, 0)
}

/** "Paused until 3:05 PM", in the user's locale; none while capture runs. */
export function capturePauseLabel(pausedUntil: number | null | undefined, now = Date.now()): string | null {
  if (!pausedUntil || !isCapturePaused(pausedUntil, now)) return null
  if (pausedUntil === CAPTURE_PAUSE_UNTIL_RESUME) return 'Paused until you resume'
  const end = new Date(pausedUntil)
  const time = end.toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' })
  const today = end.toDateString() === new Date(now).toDateString()
  return today ? `Paused until ${time}` : `Paused until tomorrow ${time}`
}

/** What becomes of a new copy. The user's own "keep" goes before every rule. */
export function decideCaptureAction(input: {
  isKeep: boolean
  pausedUntil: number | null | undefined
  now: number
  mode: CaptureMode
  sensitive: boolean
  persistSensitive: boolean
}): CaptureAction {
  if (input.isKeep) return 'persist'
  if (isCapturePaused(input.pausedUntil, input.now)) return 'ignore'
  if (input.mode === 'manual') return 'handoff-only'
  return input.sensitive && !input.persistSensitive ? 'ignore' : 'persist'
}

/**
 * Whether smart mode takes the previous clip back because the next copy replaced it almost at once.
 * Only a clip that its capture created, and that nobody has kept since, can have been passing through:
 * a copy that merged into an older clip must not erase that one.
 */
export function shouldDropTransientPredecessor(input: {
  mode: CaptureMode
  /** When the previous copy was stored, epoch ms. */
  previousAt: number | null | undefined
  now: number
  previousType: ClipType
  nextType: ClipType
  /** The previous copy became a clip of its own, instead of merging into one that was there. */
  previousCreated: boolean
  /** The previous clip is pinned or a favourite now. */
  previousProtected: boolean
}): boolean {
  if (input.mode !== 'smart' || !input.previousCreated || input.previousProtected) return false
  if (input.previousAt == null || input.now - input.previousAt >= SMART_TRANSIENT_MS) return false
  return ![input.previousType, input.nextType].some((type) => type === 'file' || type === 'image')
}

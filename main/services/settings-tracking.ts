import type { AppSettings } from '../../packages/shared/app-settings.ts'
import { addCrashBreadcrumb } from '../core/crash-reporting.ts'

/** What the program remembers for itself; no choice of the user's. */
const UNTRACKED_KEYS: readonly string[] = [
  'analyticsEnabled',
  'historyRetentionSetAt',
  'windowWidth',
  'windowHeight',
  'hasOnboarded',
  'hasSignedIn',
  'shownTips',
  'postSubscribeGuideShown',
  'settingsVersion',
] satisfies (keyof AppSettings)[]

/** A slider that is being dragged is one change. */
const SETTINGS_CHANGED_THROTTLE_MS = 60_000

const sameValue = (a: unknown, b: unknown): boolean => a === b || JSON.stringify(a) === JSON.stringify(b)

/** The settings that a request changes and that were not reported of late; notes the report in `lastTracked`. */
export function settingsChangeKeysToTrack(
  before: AppSettings,
  partial: Partial<AppSettings>,
  lastTracked: Map<string, number>,
  now: number,
  throttleMs = SETTINGS_CHANGED_THROTTLE_MS,
): string[] {
  const keys = Object.keys(partial).filter((key) => {
    const name = key as keyof AppSettings
    if (UNTRACKED_KEYS.includes(key) || sameValue(before[name], partial[name])) return false
    return now - (lastTracked.get(key) ?? -Infinity) >= throttleMs
  })
  for (const key of keys) lastTracked.set(key, now)
  return keys
}

/** Leaves word for crash reports which settings were changed, never to what. */
export function createSettingsTracking() {
  const lastTracked = new Map<string, number>()
  return (before: AppSettings, partial: Partial<AppSettings>, now = Date.now()): void => {
    for (const key of settingsChangeKeysToTrack(before, partial, lastTracked, now)) {
      addCrashBreadcrumb('app', 'settings_changed', key)
    }
  }
}

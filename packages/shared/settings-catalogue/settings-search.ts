import type { SettingsPlatform } from '../settings-platforms.ts'
import { type ResolvedSetting } from './resolve-settings.ts'
import type { SettingsGroup } from './setting-item.ts'
import type { SettingsContext } from './settings-context.ts'

export type SettingsSearchResult =
  | { kind: 'group'; group: SettingsGroup; score: number }
  | {
      kind: 'item'
      item: ResolvedSetting
      group: SettingsGroup
      score: number
      /** On the sign-in row: the settings found behind it, best first. */
      signInFor?: string[]
    }

export function searchSettings(
  _query: string,
  _platform: SettingsPlatform,
  _context: SettingsContext,
  _limit = 20,
): SettingsSearchResult[] {
  return []
}

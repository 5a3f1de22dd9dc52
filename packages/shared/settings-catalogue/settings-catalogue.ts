import type { SettingItem, SettingsGroup, SettingsGroupId } from './setting-item.ts'
import { SETTINGS_GROUPS } from './settings-groups.ts'
import { ACCOUNT_ITEMS } from './items/account-items.ts'
import { AI_ITEMS } from './items/ai-items.ts'
import { APPEARANCE_ITEMS } from './items/appearance-items.ts'
import { CAPTURE_ITEMS } from './items/capture-items.ts'
import { ENCRYPTION_ITEMS } from './items/encryption-items.ts'
import { HELP_ITEMS } from './items/help-items.ts'
import { LIBRARY_ITEMS } from './items/library-items.ts'
import { PASTE_ITEMS } from './items/paste-items.ts'
import { PRIVACY_ITEMS } from './items/privacy-items.ts'
import { SYNC_ITEMS } from './items/sync-items.ts'

/** A setting as the list of its group holds it. */
export type ItemDef = Omit<SettingItem, 'group'>

const ITEM_DEFS: Record<SettingsGroupId, readonly ItemDef[]> = {
  account: ACCOUNT_ITEMS,
  sync: SYNC_ITEMS,
  encryption: ENCRYPTION_ITEMS,
  capture: CAPTURE_ITEMS,
  privacy: PRIVACY_ITEMS,
  paste: PASTE_ITEMS,
  ai: AI_ITEMS,
  appearance: APPEARANCE_ITEMS,
  library: LIBRARY_ITEMS,
  help: HELP_ITEMS,
}

/** Every setting there is, in the order of groups, sections and rows. */
export const SETTINGS_ITEMS: readonly SettingItem[] = SETTINGS_GROUPS.flatMap(({ id: group }) =>
  ITEM_DEFS[group].map((item) => ({ ...item, group })),
)

const itemById = new Map(SETTINGS_ITEMS.map((item) => [item.id, item]))
const groupById = new Map<string, SettingsGroup>(SETTINGS_GROUPS.map((group) => [group.id, group]))

/** Links may name a setting by its link name or by its id, in any letter case. */
const itemByLinkName = new Map(
  SETTINGS_ITEMS.flatMap((item) => [[item.id.toLowerCase(), item] as const, [item.deepLink, item] as const]),
)

export const getSettingItem = (id: string): SettingItem | undefined => itemById.get(id)
export const getSettingsGroup = (id: string): SettingsGroup | undefined => groupById.get(id)
export const isSettingsGroupId = (value: unknown): value is SettingsGroupId => groupById.has(value as string)
export const itemNamedInLink = (name: string): SettingItem | undefined => itemByLinkName.get(name.toLowerCase())

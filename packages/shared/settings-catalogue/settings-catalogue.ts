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

/** The catalogue by name. Links may name a setting by its link name or, in any letter case, by its id. */
function makeLookups() {
  const itemsBy = (name: (item: SettingItem) => string) => new Map(SETTINGS_ITEMS.map((item) => [name(item), item]))
  return {
    itemById: itemsBy(({ id }) => id),
    itemByLowerId: itemsBy(({ id }) => id.toLowerCase()),
    itemByDeepLink: itemsBy(({ deepLink }) => deepLink),
    groupById: new Map<string, SettingsGroup>(SETTINGS_GROUPS.map((group) => [group.id, group])),
    /** The place among all settings, from 0. */
    itemIndex: new Map(SETTINGS_ITEMS.map(({ id }, index) => [id, index])),
  }
}

let made: ReturnType<typeof makeLookups> | undefined
export const lookups = () => (made ??= makeLookups())

export const getSettingItem = (id: string): SettingItem | undefined => lookups().itemById.get(id)
export const getSettingsGroup = (id: string): SettingsGroup | undefined => lookups().groupById.get(id)
export const isSettingsGroupId = (value: unknown): value is SettingsGroupId => lookups().groupById.has(value as string)

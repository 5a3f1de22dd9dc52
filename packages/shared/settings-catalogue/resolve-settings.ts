import { SETTING_CONDITION_REASONS, type SettingCondition } from '../setting-conditions.ts'
import type { SettingsPlatform } from '../settings-platforms.ts'
import type { DesktopOs, SettingItem, SettingsGroup, SettingsSection } from './setting-item.ts'
import { getSettingItem, getSettingsGroup, SETTINGS_ITEMS } from './settings-catalogue.ts'
import { conditionHolds, type SettingsContext } from './settings-context.ts'
import { SETTINGS_GROUPS } from './settings-groups.ts'

interface ResolvedOption {
  value: string | number
  label: string
  /** Stands for a value that the user types. */
  custom?: true
}

/** One setting as this user sees it now: the words, choices and state of its row. */
export interface ResolvedSetting {
  item: SettingItem
  title: string
  subtitle: string
  /** A short status, such as "Locked". */
  value?: string
  learnMore?: string
  /** Empty for a setting without choices. */
  options: ResolvedOption[]
  disabled: boolean
  disabledReason?: string
  /** The sign-in row that stands in for a group of which a signed-out user sees nothing. */
  signInPrompt: boolean
}

const SIGN_IN_ID = 'account.signIn'

export const sectionOf = (item: SettingItem): SettingsSection | undefined =>
  getSettingsGroup(item.group)?.sections.find(({ id }) => id === item.section)

const visibleConditions = (item: SettingItem, platform: SettingsPlatform): readonly SettingCondition[] =>
  item.visibleWhenByPlatform?.[platform] ?? item.visibleWhen ?? []

const enabledConditions = (item: SettingItem, platform: SettingsPlatform): readonly SettingCondition[] =>
  item.enabledWhenByPlatform?.[platform] ?? item.enabledWhen ?? []

const isOn = (systems: readonly DesktopOs[] | undefined, os: DesktopOs | undefined) =>
  !systems || !os || systems.includes(os)

/** A link to a page of the web site leads nowhere until a deployment has a site. */
const leadsSomewhere = ({ kind, link }: SettingItem) =>
  kind !== 'link' || Boolean(link?.url ?? link?.desktopPanel ?? link?.mobileRoute)

const needsCloud = (item: SettingItem) => item.needsCloud || item.requiresSignIn || item.signedOutOnly

/** Whether the setting exists for this app, system and kind of account, shown or not. */
export function availableFor(item: SettingItem, platform: SettingsPlatform, context: SettingsContext): boolean {
  if (!item.platforms.includes(platform) || !leadsSomewhere(item)) return false
  if (!context.hasAccounts && needsCloud(item)) return false
  if ((item.adminOnly || sectionOf(item)?.adminOnly) && !context.admin) return false
  return isOn(item.desktopOs, context.os)
}

function isSettingVisible(item: SettingItem, platform: SettingsPlatform, context: SettingsContext): boolean {
  if (!availableFor(item, platform, context)) return false
  if (context.signedIn ? item.signedOutOnly : item.requiresSignIn) return false
  return visibleConditions(item, platform).every((condition) => conditionHolds(condition, context))
}

/** The words for an encryption state win over those for a system, and these over those for a platform. */
export function resolveSettingCopy(
  item: SettingItem,
  platform: SettingsPlatform,
  { os, e2ee }: Pick<SettingsContext, 'os' | 'e2ee'>,
): Pick<ResolvedSetting, 'title' | 'subtitle' | 'value'> {
  const byState = e2ee && item.copyByE2ee?.[e2ee]
  const layers = [byState, os && item.copyByOs?.[os], item.copyByPlatform?.[platform], item]
  const words = (part: 'title' | 'subtitle') => layers.find((layer) => layer?.[part])?.[part] ?? ''
  return { title: words('title'), subtitle: words('subtitle'), ...(byState?.value && { value: byState.value }) }
}

export const resolveLearnMore = (
  item: SettingItem,
  platform: SettingsPlatform,
  os: DesktopOs | undefined,
): string | undefined => (os && item.learnMoreByOs?.[os]) ?? item.learnMoreByPlatform?.[platform] ?? item.learnMore

function optionsFor(item: SettingItem, platform: SettingsPlatform, os: DesktopOs | undefined): ResolvedOption[] {
  return (item.options ?? [])
    .filter((option) => (option.platforms?.includes(platform) ?? true) && isOn(option.desktopOs, os))
    .map(({ value, label, labelByPlatform, custom }) => ({
      value,
      label: labelByPlatform?.[platform] ?? label,
      ...(custom && { custom }),
    }))
}

export function resolve(item: SettingItem, platform: SettingsPlatform, context: SettingsContext): ResolvedSetting {
  const byState = context.e2ee && item.copyByE2ee?.[context.e2ee]
  const learnMore = byState?.learnMore ?? resolveLearnMore(item, platform, context.os)
  const failing = enabledConditions(item, platform).find((condition) => !conditionHolds(condition, context))
  return {
    item,
    ...resolveSettingCopy(item, platform, context),
    ...(learnMore && { learnMore }),
    options: optionsFor(item, platform, context.os),
    disabled: failing !== undefined,
    ...(failing && { disabledReason: SETTING_CONDITION_REASONS[failing] }),
    signInPrompt: false,
  }
}

/** The row that offers signing in, while there is something to sign in to. */
export function signInRow(platform: SettingsPlatform, context: SettingsContext): SettingItem | undefined {
  const item = getSettingItem(SIGN_IN_ID)
  return item && isSettingVisible(item, platform, context) ? item : undefined
}

/** The rows of a group from top to bottom. */
export function itemsForGroup(
  groupId: string,
  platform: SettingsPlatform,
  context: SettingsContext,
): ResolvedSetting[] {
  const group = getSettingsGroup(groupId)
  if (!group?.platforms.includes(platform)) return []
  const ofGroup = SETTINGS_ITEMS.filter((item) => item.group === groupId)
  const visible = ofGroup.filter((item) => isSettingVisible(item, platform, context))
  if (visible.length > 0) return visible.map((item) => resolve(item, platform, context))

  const signIn = groupId === 'account' ? undefined : signInRow(platform, context)
  const available = ofGroup.filter((item) => availableFor(item, platform, context))
  if (!signIn || available.length === 0 || !available.every((item) => item.requiresSignIn)) return []
  return [{ ...resolve(signIn, platform, context), signInPrompt: true }]
}

/** The groups that have something to show. */
export const groupsForPlatform = (platform: SettingsPlatform, context: SettingsContext): SettingsGroup[] =>
  SETTINGS_GROUPS.filter(({ id }) => itemsForGroup(id, platform, context).length > 0)

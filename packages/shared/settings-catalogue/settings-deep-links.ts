import type { SettingsPlatform } from '../settings-platforms.ts'
import { parseUrl } from '../web-address.ts'
import type { SettingsGroupId } from './setting-item.ts'
import { getSettingItem, isSettingsGroupId, lookups } from './settings-catalogue.ts'

/** A place in the settings: a group, one of its settings, or neither. */
export interface SettingsTarget {
  group: SettingsGroupId | null
  /** A setting's id. */
  item: string | null
}

const SETTINGS_MOBILE_SCHEME = 'vellumate'
const NOWHERE: SettingsTarget = { group: null, item: null }

/** The tabs of older versions, which links of that time name. */
const LEGACY_DESKTOP_TABS: Partial<Record<string, SettingsTarget>> = {
  general: NOWHERE,
  clipboard: { group: 'paste', item: null },
  snippets: { group: 'library', item: 'library.snippets' },
  collections: { group: 'library', item: 'library.collections' },
  sync: { group: 'sync', item: null },
  privacy: { group: 'privacy', item: null },
  ai: { group: 'ai', item: null },
  data: { group: 'library', item: null },
  feedback: { group: 'help', item: 'help.sendFeedback' },
}

const LEGACY_MOBILE_TABS: Partial<Record<string, SettingsTarget>> = {
  account: { group: 'account', item: null },
  sync: { group: 'sync', item: null },
  ai: { group: 'ai', item: null },
  clipboard: { group: 'capture', item: null },
  appearance: { group: 'appearance', item: null },
  privacy: { group: 'privacy', item: null },
  data: { group: 'library', item: null },
}

/** The place that a word in a link names: a setting by its link name or id, or a group. */
function targetFromId(text: string): SettingsTarget {
  const name = text.trim().toLowerCase()
  const { itemByDeepLink, itemByLowerId } = lookups()
  const item = itemByDeepLink.get(name) ?? itemByLowerId.get(name)
  if (item) return { group: item.group, item: item.id }
  return isSettingsGroupId(name) ? { group: name, item: null } : NOWHERE
}

/** The text itself when its escapes are broken. */
function safeDecode(segment: string): string {
  try {
    return decodeURIComponent(segment)
  } catch {
    return segment
  }
}

/** The part of a link that says where in the program it leads: path and query, of the fragment when that has a route. */
function routeOf(link: string): string {
  const path = link
    .replace(new RegExp(`^${SETTINGS_MOBILE_SCHEME}://`, 'i'), '/')
    .replace(/^file:\/\//i, '')
    .replace(/^[a-z][a-z0-9+.-]*:\/\/[^/?#]*/i, '')
  const inner = path.indexOf('#/')
  return (inner < 0 ? path.replace(/^#/, '') : path.slice(inner + 1)).replace(/#.*$/s, '')
}

/** Where a settings link leads, or null for a link that is none. `legacy` marks links to the tabs of old versions. */
export function parseSettingsDeepLink(
  input: unknown,
  platform: SettingsPlatform,
): (SettingsTarget & { legacy: boolean }) | null {
  const link = typeof input === 'string' ? input.trim() : ''
  if (!link) return null
  const route = routeOf(link)
  const mark = route.indexOf('?')
  const path = mark < 0 ? route : route.slice(0, mark)
  const query = parseUrl(`https://query/${mark < 0 ? '' : route.slice(mark)}`)?.searchParams
  if (!query) return null
  const [page, ...places] = path
    .split('/')
    .filter(Boolean)
    .map((piece) => safeDecode(piece).toLowerCase())

  const setting = query.get('setting')
  const isSettingsPage = page === 'settings'
  if (!isSettingsPage && (setting === null || (page !== undefined && platform !== 'web'))) return null
  if (setting) return { ...targetFromId(setting), legacy: false }

  if (isSettingsPage) {
    const [first, second] = places.map(targetFromId)
    const place = second?.item ? second : first
    if (place?.group) return { ...place, legacy: false }
  }
  const tab = query.get('tab')
  const tabs = platform === 'android' ? LEGACY_MOBILE_TABS : LEGACY_DESKTOP_TABS
  return { ...(tabs[tab?.toLowerCase() ?? ''] ?? NOWHERE), legacy: tab !== null }
}

/** The one link that the program itself uses for a place. */
export function formatSettingsDeepLink({ group, item }: Partial<SettingsTarget>, platform: SettingsPlatform): string {
  const name = (item && getSettingItem(item)?.deepLink) || group
  const page = platform === 'web' ? '/app' : '/settings'
  return name ? `${page}?setting=${encodeURIComponent(name)}` : page
}

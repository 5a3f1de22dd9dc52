import { expect, test } from 'vitest'
import type { SettingsPlatform } from '../settings-platforms.ts'
import { formatSettingsDeepLink, parseSettingsDeepLink } from './settings-deep-links.ts'
import { SETTINGS_GROUPS } from './settings-groups.ts'
import { SETTINGS_ITEMS } from './settings-catalogue.ts'

const place = (link: unknown, platform: SettingsPlatform = 'desktop') => {
  const target = parseSettingsDeepLink(link, platform)
  return target && `${target.item ?? target.group ?? 'nowhere'}${target.legacy ? ' (old)' : ''}`
}

test.each([
  ['/settings?setting=theme', 'appearance.theme'],
  ['  /settings/appearance/theme ', 'appearance.theme'],
  ['vellumate://settings?setting=theme', 'appearance.theme'],
  ['VELLUMATE://Settings/Theme', 'appearance.theme'],
  ['#/settings?setting=theme', 'appearance.theme'],
  ['http://127.0.0.1:53170/index.html#/settings?setting=theme', 'appearance.theme'],
  ['file:///opt/pages/index.html#/settings?setting=theme#more', 'appearance.theme'],
  ['https://example.com/settings?setting=theme#more', 'appearance.theme'],
  ['?setting=theme', 'appearance.theme'],
  ['/settings?setting=APPEARANCE.THEME', 'appearance.theme'],
  ['/settings?setting=%20Sync%20', 'sync'],
  ['/settings/snippets', 'library.snippets'],
  ['/settings/privacy/nothing', 'privacy'],
  ['/settings/%zz/theme', 'appearance.theme'],
  ['/settings?setting=&tab=snippets', 'library.snippets (old)'],
  ['/settings?tab=Sync', 'sync (old)'],
  ['/settings?tab=general', 'nowhere (old)'],
  ['/settings?setting=nothing&tab=sync', 'nowhere'],
  ['/settings', 'nowhere'],
  ['?setting=', 'nowhere'],
  ['/other?setting=theme', null],
  ['?tab=sync', null],
  ['/', null],
  ['  ', null],
  [undefined, null],
  [{ setting: 'theme' }, null],
])('%s leads to %s', (link, expected) => {
  expect(place(link)).toBe(expected)
})

test('other apps have routes and old tabs of their own', () => {
  expect(place('/other?setting=theme', 'web')).toBe('appearance.theme')
  expect(place('/settings?tab=clipboard')).toBe('paste (old)')
  expect(place('/settings?tab=clipboard', 'android')).toBe('capture (old)')
})

test('a formatted link leads back to its place', () => {
  for (const { id, group } of SETTINGS_ITEMS) {
    const link = formatSettingsDeepLink({ group: null, item: id }, 'desktop')
    expect(parseSettingsDeepLink(link, 'desktop')).toEqual({ group, item: id, legacy: false })
  }
  for (const { id } of SETTINGS_GROUPS) expect(place(formatSettingsDeepLink({ group: id }, 'desktop'))).toBe(id)
  expect(formatSettingsDeepLink({ group: 'ai', item: 'ai.nothing' }, 'desktop')).toBe('/settings?setting=ai')
  expect(formatSettingsDeepLink({}, 'desktop')).toBe('/settings')
  expect(formatSettingsDeepLink({ group: 'ai' }, 'web')).toBe('/app?setting=ai')
})

import { expect, test } from 'vitest'
import { DEFAULT_SETTINGS } from '../app-settings.ts'
import { SETTINGS_GROUPS } from './settings-groups.ts'
import { SETTINGS_ITEMS } from './settings-catalogue.ts'

test('every setting has its place, its own names and a key of its own', () => {
  const desktop = SETTINGS_ITEMS.filter(({ platforms }) => platforms.includes('desktop'))
  expect(desktop).toHaveLength(91)

  const places = SETTINGS_GROUPS.flatMap((group) => group.sections.map(({ id }) => `${group.id}/${id}`))
  const placeOf = SETTINGS_ITEMS.map(({ group, section }) => places.indexOf(`${group}/${section}`))
  expect(placeOf).not.toContain(-1)
  expect(placeOf).toEqual(placeOf.toSorted((a, b) => a - b))
  expect(SETTINGS_ITEMS.filter(({ id, group }) => !id.startsWith(`${group}.`))).toEqual([])

  const names = [
    ...SETTINGS_GROUPS.map(({ id }) => id),
    ...SETTINGS_ITEMS.flatMap(({ id, deepLink }) => [id.toLowerCase(), deepLink]),
  ]
  expect(names.filter((name, i) => names.indexOf(name) !== i)).toEqual([])

  const keys = SETTINGS_ITEMS.flatMap(({ appSettingsKeys = [] }) => appSettingsKeys)
  expect(new Set(keys).size).toBe(56)
  expect(keys).toHaveLength(56)
  expect(keys.filter((key) => !(key in DEFAULT_SETTINGS))).toEqual([])
})

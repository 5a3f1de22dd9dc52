import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { DEFAULT_SETTINGS, type AppSettings } from '../../packages/shared/app-settings.ts'
import { emptyDataFolder } from '../../test/data-folder.ts'
import {
  getSettings,
  howSettingsWereFound,
  resetSettings,
  settingsAtCurrentVersion,
  updateSettings,
} from './settings-store.ts'

const dataFolder = emptyDataFolder()

function writeStored(text: string) {
  mkdirSync(dataFolder(), { recursive: true })
  writeFileSync(join(dataFolder(), 'settings.json'), text)
}

const storedText = () => readFileSync(join(dataFolder(), 'settings.json'), 'utf8')

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue())

test('a first start has the defaults of its platform', () => {
  expect(getSettings()).toEqual({
    ...DEFAULT_SETTINGS,
    mapsProvider: 'google',
    quickPasteAcceleratorPrefix: 'Control+Shift',
    pasteQueueAccelerator: 'Control+Shift+Enter',
    settingsVersion: 12,
  })
})

test('changes are on disk at once, replace lists whole and keep what others wrote', () => {
  writeStored(
    JSON.stringify({ settingsVersion: 13, ofANewerVersion: { a: 1 }, ignoredApplications: ['Notes', 'Mail'] }),
  )
  const changed = updateSettings({ ignoredApplications: ['Safe'], theme: 'light' })
  expect(changed).toMatchObject({ theme: 'light', ignoredApplications: ['Safe'], ofANewerVersion: { a: 1 } })
  expect(JSON.parse(storedText())).toEqual(changed)
  getSettings().ignoredApplications.push('not ours to change')
  expect(getSettings()).toEqual(changed)
})

test.each(['{"theme": "li', '[1]', ''])('a damaged file %j reads as the defaults and is kept', (text) => {
  writeStored(text)
  expect(getSettings().theme).toBe('dark')
  updateSettings({ theme: 'light' })
  expect(getSettings().theme).toBe('light')
  const aside = readdirSync(dataFolder()).filter((name) => name.startsWith('settings.json.corrupt-'))
  expect(aside.map((name) => readFileSync(join(dataFolder(), name), 'utf8'))).toEqual([text])
})

test.each([
  ['a file', ['settings.json']],
  ['a file and its copy', ['settings.json', 'settings.last-good.json']],
])('%s that cannot be read are not overwritten', (_what, names) => {
  for (const name of names) mkdirSync(join(dataFolder(), name), { recursive: true })
  expect(getSettings()).toMatchObject({ theme: 'dark', historyRetentionDays: 0, analyticsEnabled: false })
  expect(() => updateSettings({ theme: 'light' })).toThrow()
})

describe('what the user chose', () => {
  const chosen = { historyRetentionDays: 36_500, analyticsEnabled: false, captureMode: 'manual' }

  test.each(['{"theme": "li', '', null])('outlives a file that became %j', (text) => {
    writeStored(JSON.stringify({ settingsVersion: 12, ...chosen }))
    expect(howSettingsWereFound()).toBe('kept')
    if (text === null) rmSync(join(dataFolder(), 'settings.json'))
    else writeStored(text)
    for (const _start of [1, 2]) expect(getSettings()).toMatchObject(chosen)
    expect(JSON.parse(storedText())).toMatchObject(chosen)
  })

  test('is not guessed where nothing is left of it: every clip stays, and no use is reported', () => {
    writeStored('')
    expect(howSettingsWereFound()).toBe('lost')
    expect(getSettings()).toMatchObject({ historyRetentionDays: 0, analyticsEnabled: false })
    expect(updateSettings({ historyRetentionDays: 30 })).toMatchObject({ historyRetentionDays: 30 })
  })
})

test('values of a wrong kind read as their defaults', () => {
  const stored = { ignoredApplications: 'Notes', theme: null, cardSize: 'huge', blockedWebsites: [1], maxItemBytes: 5 }
  writeStored(JSON.stringify({ settingsVersion: 12, ...stored }))
  const usual = { ignoredApplications: [], theme: 'dark', cardSize: 'large', blockedWebsites: [] }
  expect(getSettings()).toMatchObject({ ...usual, maxItemBytes: 5 })
})

test('a reset is a fresh install that keeps its library, and the next start changes nothing more', () => {
  updateSettings({ databasePath: '/music/clips.db', hasOnboarded: true, theme: 'light', historyRetentionSetAt: 5 })
  const reset = resetSettings()
  expect(reset).toMatchObject({ databasePath: '/music/clips.db', hasOnboarded: false, mapsProvider: 'google' })
  expect(reset).not.toHaveProperty('historyRetentionSetAt')
  const chosen = updateSettings({ mapsProvider: 'apple' })
  expect(settingsAtCurrentVersion(chosen)).toBeNull()
})

type Stored = Partial<AppSettings> & Record<string, unknown>

test.each<[string, NodeJS.Platform, Stored, Stored]>([
  ['5', 'win32', { mapsProvider: 'apple' }, { mapsProvider: 'google' }],
  ['5', 'darwin', { mapsProvider: 'apple' }, { mapsProvider: 'apple' }],
  [
    '7',
    'linux',
    { quickPasteEnabled: false },
    { quickPasteEnabled: true, quickPasteAcceleratorPrefix: 'Control+Shift' },
  ],
  ['8', 'darwin', { pasteQueueEnabled: false }, { pasteQueueEnabled: true, pasteQueueAccelerator: 'Alt+Shift+Enter' }],
  ['9', 'darwin', { quickPasteAcceleratorPrefix: 'Alt+Shift' }, { quickPasteAcceleratorPrefix: 'Command+Alt' }],
  ['9', 'darwin', { quickPasteAcceleratorPrefix: '' }, { quickPasteAcceleratorPrefix: 'Command+Alt' }],
  ['9', 'darwin', { quickPasteAcceleratorPrefix: 'Meta' }, { quickPasteAcceleratorPrefix: 'Meta' }],
  ['10', 'linux', { quickPasteAutoPaste: false }, { quickPasteAutoPaste: true }],
])('settings of version %s on %s: %j become %j', (version, platform, stored, expected) => {
  expect(settingsAtCurrentVersion({ ...stored, settingsVersion: Number(version) }, platform)).toMatchObject(expected)
})

test('the last versions changed little', () => {
  const stored: Stored = {
    settingsVersion: 11,
    quickPasteAutoPaste: false,
    closeOverlayOnCopy: false,
    aiApiKey: 'k',
    x: 1,
  }
  expect(settingsAtCurrentVersion(stored, 'linux')).toEqual({
    settingsVersion: 12,
    quickPasteAutoPaste: false,
    closeOverlayOnCopy: false,
    x: 1,
    hasOnboarded: true,
    autoCopyRemoteClipboard: true,
    v2Ui: false,
  })
})

import { DEFAULT_SETTINGS, isSettingValue, type AppSettings } from '../../packages/shared/app-settings.ts'
import {
  defaultPasteQueueAccelerator,
  defaultQuickPasteAcceleratorPrefix,
} from '../../packages/shared/quick-paste-accelerators.ts'
import { PersistedStore } from './persisted-store.ts'

export const CURRENT_SETTINGS_VERSION = 12

/** A quick-paste prefix that macOS takes for typing special characters. */
const OLD_MAC_PREFIX = 'Alt+Shift'

/** Access to an AI service of the user's own; AI goes through the account now. */
const RETIRED_KEYS = ['aiEndpoint', 'aiModel', 'aiApiKey']

const store = new PersistedStore<AppSettings>(
  'settings',
  {
    ...DEFAULT_SETTINGS,
    quickPasteAcceleratorPrefix: defaultQuickPasteAcceleratorPrefix(process.platform),
    pasteQueueAccelerator: defaultPasteQueueAccelerator(process.platform),
  },
  { keepsCopy: true },
)

/** The file that was brought up to date: the data folder can change between two tests. */
let migratedPath: string | undefined
/** How this start found the settings. */
let found: 'kept' | 'none' | 'lost' = 'kept'
/** What holds while the settings cannot be written. */
let unsaved: Partial<AppSettings> = {}

/** As this program last read or wrote them, to tell what others change in the file. */
let known: AppSettings | undefined

/** The usual limits were never the user's choice: without one, every clip is kept. No time stands for "not chosen". */
const KEEP_ALL = { historyRetentionDays: 0, historyRetentionSetAt: 0 }
/** The user may have chosen against reports of use. */
const AFTER_LOSS = { ...KEEP_ALL, analyticsEnabled: false }

/** Stored settings as the current version wants them; null when they are. No version means a fresh install. */
export function settingsAtCurrentVersion(
  stored: Partial<AppSettings>,
  platform: NodeJS.Platform = process.platform,
): Partial<AppSettings> | null {
  const version = typeof stored.settingsVersion === 'number' ? stored.settingsVersion : undefined
  if (version !== undefined && version >= CURRENT_SETTINGS_VERSION) return null
  const isBefore = (step: number) => version === undefined || version < step
  const prefix = defaultQuickPasteAcceleratorPrefix(platform)

  const settings: Partial<AppSettings> = { ...stored, autoCopyRemoteClipboard: true, v2Ui: false }
  if (version === undefined) settings.closeOverlayOnCopy = true
  else settings.hasOnboarded = true
  if (isBefore(6) && platform !== 'darwin') settings.mapsProvider = 'google'
  if (isBefore(8))
    Object.assign(settings, {
      quickPasteEnabled: true,
      quickPasteSource: 'recent',
      quickPasteAcceleratorPrefix: prefix,
    } satisfies Partial<AppSettings>)
  if (isBefore(9)) {
    settings.pasteQueueEnabled = true
    settings.pasteQueueAccelerator = defaultPasteQueueAccelerator(platform)
  }
  if (
    isBefore(10) &&
    platform === 'darwin' &&
    ['', OLD_MAC_PREFIX].includes(settings.quickPasteAcceleratorPrefix ?? '')
  )
    settings.quickPasteAcceleratorPrefix = prefix
  if (isBefore(11)) settings.quickPasteAutoPaste = true
  settings.settingsVersion = CURRENT_SETTINGS_VERSION

  for (const key of RETIRED_KEYS) Reflect.deleteProperty(settings, key)
  return settings
}

/** Brings an older record up to date, once, before anything reads a setting. */
export function migrateSettings(): void {
  const { path } = store
  if (migratedPath === path) return
  migratedPath = path
  unsaved = {}
  let stored: Partial<AppSettings>
  try {
    stored = store.stored()
    found = Object.keys(stored).length > 0 ? 'kept' : store.wasLost ? 'lost' : 'none'
  } catch {
    // `read` tells what is wrong, and takes the copy.
    found = store.hasCopy ? 'kept' : 'lost'
    if (found === 'lost') unsaved = AFTER_LOSS
    return
  }
  try {
    const settings = settingsAtCurrentVersion(found === 'lost' ? AFTER_LOSS : stored)
    if (settings) store.replace(settings)
    else store.copyOnce()
  } catch (error) {
    console.warn('[settings] the stored settings could not be brought up to date:', error)
  }
}

/** Whether this start had settings to go by. */
export function howSettingsWereFound(): typeof found {
  migrateSettings()
  return found
}

/** A file that somebody edited, or that a newer version wrote, can hold what no screen knows how to show. */
function readable(settings: AppSettings): AppSettings {
  for (const [key, usual] of Object.entries(store.defaults))
    if (!isSettingValue(key, settings[key as keyof AppSettings]))
      Object.assign(settings, { [key]: structuredClone(usual) })
  return settings
}

/** The current settings, a record of the caller's own. */
export function getSettings(): AppSettings {
  migrateSettings()
  return readable({ ...store.read(), ...unsaved })
}

/** For a library that came from elsewhere: its clips stay until the user chooses how long to keep them. */
export function keepHistoryUntilChosen(): void {
  if (getSettings().historyRetentionSetAt === undefined) updateSettings(KEEP_ALL)
}

/** Changes the named settings. Telling the windows and applying the consequences is the caller's part. */
export function updateSettings(partial: Partial<AppSettings>): AppSettings {
  migrateSettings()
  const before = known
  store.update({ ...unsaved, ...partial })
  unsaved = {}
  const settings = readable(store.read())
  known = { ...(before ?? settings), ...partial }
  return settings
}

/** The names of the settings that another program, or the user in an editor, has changed since this was last asked. */
export function takeOutsideChanges(): string[] {
  const before = known
  const settings = getSettings()
  known = settings
  return Object.keys(settings).filter(
    (key) => before && JSON.stringify(settings[key as never]) !== JSON.stringify(before[key as never]),
  )
}

/** Back to a fresh install, except that the library stays where it is: elsewhere it would seem to be lost. */
export function resetSettings(): AppSettings {
  const { databasePath } = getSettings()
  const settings = databasePath ? { databasePath } : {}
  store.replace(settingsAtCurrentVersion(settings) ?? settings)
  known = readable(store.read())
  return known
}

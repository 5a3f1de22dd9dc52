import type { AppSettings } from '../app-settings.ts'
import type { SettingCondition } from '../setting-conditions.ts'
import type { SettingsPlatform } from '../settings-platforms.ts'

export type SettingsGroupId =
  'account' | 'sync' | 'encryption' | 'capture' | 'privacy' | 'paste' | 'ai' | 'appearance' | 'library' | 'help'

export type DesktopOs = 'mac' | 'windows' | 'linux'

/** How far this device can read the account's encrypted clips; "password-only" can, but may not hand out keys. */
export type EncryptionState = 'off' | 'locked' | 'unlocked' | 'password-only'

/** What the icons of groups and settings show. Each app draws them with glyphs of its own. */
export type SettingsIconName =
  | 'ai'
  | 'alert'
  | 'app'
  | 'backup'
  | 'chart'
  | 'clipboard'
  | 'clock'
  | 'close'
  | 'cloud'
  | 'code'
  | 'cursor'
  | 'devices'
  | 'download'
  | 'enter'
  | 'export'
  | 'file'
  | 'folder'
  | 'globe'
  | 'help'
  | 'hidden'
  | 'history'
  | 'idea'
  | 'image'
  | 'import'
  | 'info'
  | 'invite'
  | 'key'
  | 'keyboard'
  | 'language'
  | 'library'
  | 'link'
  | 'location'
  | 'lock'
  | 'message'
  | 'palette'
  | 'paste'
  | 'pause'
  | 'pin'
  | 'queue'
  | 'refresh'
  | 'search'
  | 'separator'
  | 'shelf'
  | 'shield'
  | 'sign-out'
  | 'size'
  | 'snippet'
  | 'sound'
  | 'start'
  | 'text'
  | 'theme'
  | 'trash'
  | 'user'
  | 'video'
  | 'window'

type SettingKind = 'toggle' | 'select' | 'number' | 'action' | 'link' | 'custom'

type SettingControl =
  | 'segmented'
  | 'status'
  | 'form'
  | 'list'
  | 'shortcutRecorder'
  | 'presets'
  | 'tagList'
  | 'text'
  | 'inlinePanel'
  | 'appList'
  | 'domainList'

export interface SettingsSection {
  /** Unique within its group. */
  id: string
  /** Empty for a section without a heading. */
  title: string
  /** All of its rows are for admin accounts only. */
  adminOnly?: boolean
}

export interface SettingsGroup {
  id: SettingsGroupId
  /** Counts from 1. */
  order: number
  title: string
  subtitle: string
  icon: SettingsIconName
  platforms: readonly SettingsPlatform[]
  sections: readonly SettingsSection[]
  keywords: readonly string[]
}

interface SettingOption {
  value: string | number
  label: string
  labelByPlatform?: Partial<Record<SettingsPlatform, string>>
  platforms?: readonly SettingsPlatform[]
  desktopOs?: readonly DesktopOs[]
  /** Stands for a value that the user types, within the setting's `range`. */
  custom?: true
}

export interface SettingRange {
  min: number
  max: number
  step: number
  /** As shown beside the number. */
  unit: string
}

/** Where the phone apps keep the same setting. */
interface PhonePreference {
  key: string
  /** A member of the record stored under the key. */
  field?: string
  /** The stored flag means the opposite. */
  inverted?: true
}

/** One part of a setting that has several. */
interface SettingField {
  id: string
  label: string
  appSettingsKey: keyof AppSettings
  mobilePref?: PhonePreference
  range: SettingRange
  platforms?: readonly SettingsPlatform[]
}

/** What replaces a setting's own words in some situation; what is missing or empty stays. */
interface SettingWords {
  title?: string
  subtitle?: string
}

interface ConfirmWording {
  title: string
  body: string
  confirmLabel: string
  /** "Cancel" when absent. */
  cancelLabel?: string
  /** A word that the user types before yes can be said. */
  typeToConfirm?: string
  /** Texts that can stand in for the body, by the name that the asking control gives. */
  variants?: Readonly<Record<string, string>>
  /** Sentences that can follow the body. */
  extras?: Readonly<Record<string, string>>
}

/** Title, body and label may hold "{clips}", "{count}" and "{date}". */
interface SettingConfirmCopy extends ConfirmWording {
  byPlatform?: Partial<Record<SettingsPlatform, Partial<ConfirmWording>>>
}

/** One row of the settings, on whichever platforms it exists. */
export interface SettingItem {
  /** The group's id, a dot and a name: "paste.quickPasteKeys". */
  id: string
  group: SettingsGroupId
  section: string
  title: string
  subtitle: string
  icon: SettingsIconName
  /** What people may call it, for the settings search. */
  keywords: readonly string[]
  platforms: readonly SettingsPlatform[]
  kind: SettingKind
  /** Its name in links, unique among all settings and groups. */
  deepLink: string
  control?: SettingControl
  /** The settings that the row edits, the one that a plain control shows first. */
  appSettingsKeys?: readonly (keyof AppSettings)[]
  mobilePrefs?: readonly PhonePreference[]

  /** Works through the account's cloud, signed in or not. Rows that need an account need it anyway. */
  needsCloud?: true
  requiresSignIn?: true
  signedOutOnly?: true
  adminOnly?: true
  /** On the desktop, only on these systems. */
  desktopOs?: readonly DesktopOs[]
  /** Hidden unless all hold. */
  visibleWhen?: readonly SettingCondition[]
  visibleWhenByPlatform?: Partial<Record<SettingsPlatform, readonly SettingCondition[]>>
  /** Shown but off, with the reason, unless all hold. */
  enabledWhen?: readonly SettingCondition[]
  enabledWhenByPlatform?: Partial<Record<SettingsPlatform, readonly SettingCondition[]>>

  options?: readonly SettingOption[]
  range?: SettingRange
  fields?: readonly SettingField[]
  link?: { url?: string; mobileRoute?: string; desktopPanel?: string }

  learnMore?: string
  learnMoreByPlatform?: Partial<Record<SettingsPlatform, string>>
  learnMoreByOs?: Partial<Record<DesktopOs, string>>
  copyByPlatform?: Partial<Record<SettingsPlatform, SettingWords>>
  copyByOs?: Partial<Record<DesktopOs, SettingWords>>
  /** `value` is a short status beside the row's name. */
  copyByE2ee?: Partial<Record<EncryptionState, SettingWords & { value?: string; learnMore?: string }>>

  /** When to ask first: before its action runs, before it is switched on, or before a new value holds. */
  confirm?: 'onRun' | 'onEnable' | 'onChange'
  /** Asks only while all hold. */
  confirmWhen?: readonly SettingCondition[]
  confirmCopy?: SettingConfirmCopy
  /** Cannot be undone. */
  destructive?: true
  /** Folded away under "Advanced". */
  advanced?: true
  /** The phone apps ask who is holding the phone. */
  deviceAuth?: 'onRun' | 'onEnable'
  /** The other apps mark it as new. */
  newOn?: readonly SettingsPlatform[]
  /** A link to the row also opens the panel or dialog behind it. */
  deepLinkOpens?: true
}

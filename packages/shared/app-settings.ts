import type { CardSize } from './app-constants.ts'
import { CAPTURE_MODE_OPTIONS, type CaptureMode } from './capture-policy.ts'

export type Theme = 'dark' | 'light' | 'system'
type ShelfLayout = 'horizontal' | 'vertical'
type ShelfSide = 'left' | 'right'
export type QuickPasteSource = 'recent' | 'pinned' | 'favorites'
export type MapsProvider = 'apple' | 'google'
export type WebsiteCaptureMode = 'blocklist' | 'allowlist'

/** Everything that the user can set, and what the program remembers beside it. */
export interface AppSettings {
  theme: Theme
  runOnStartup: boolean
  showTrayIcon: boolean
  checkForUpdatesAutomatically: boolean
  /** Remembered size of the overlay in px; 0 derives it from the shelf's settings. */
  windowWidth: number
  windowHeight: number
  /** The redesigned overlay, offered to admin accounts. */
  v2Ui: boolean

  /** "horizontal" lies along the bottom edge, "vertical" along a side. */
  shelfLayout: ShelfLayout
  shelfSide: ShelfSide
  /** Share of the screen's edge that the shelf spans. */
  shelfSizePercent: number
  cardSize: CardSize
  pasteOnEnter: boolean
  copyOnClick: boolean
  pasteOnClick: boolean
  closeOverlayOnPaste: boolean
  closeOverlayOnCopy: boolean
  pasteWithoutFormatting: boolean
  /** Joins the clips when several are pasted at once. */
  multiPasteSeparator: string
  copySound: boolean
  mapsProvider: MapsProvider

  globalShortcut: string
  quickPasteEnabled: boolean
  /** The modifiers before the slot's digit. */
  quickPasteAcceleratorPrefix: string
  quickPasteSource: QuickPasteSource
  /** A quick-paste shortcut also sends the paste keystroke. */
  quickPasteAutoPaste: boolean
  pasteQueueEnabled: boolean
  pasteQueueAccelerator: string
  osTextExpansion: boolean

  captureMode: CaptureMode
  /** When the pause ends, epoch ms; 0 for none, `CAPTURE_PAUSE_UNTIL_RESUME` for one without an end. */
  capturePausedUntil: number
  /** Parts of application names whose copies are skipped. */
  ignoredApplications: string[]
  ignorePasswordManagers: boolean
  ignoredFileTypes: string[]
  ignoredClipboardFormats: string[]
  websiteCaptureMode: WebsiteCaptureMode
  blockedWebsites: string[]
  allowedWebsites: string[]
  /** Larger copies are not saved; 0 for no limit. */
  maxItemBytes: number
  captureMacScreenshots: boolean
  captureScreenRecordings: boolean
  notifyOnScreenshot: boolean
  /** macOS: turns the floating thumbnail off, so that screenshots land at once. */
  fastScreenshotCapture: boolean
  linkPreviews: boolean
  detectSensitiveContent: boolean
  persistSensitiveContent: boolean

  /** Empty for "vellumate.db" in the data folder. */
  databasePath: string
  /** 0 or less, or 36500 and more, keep every clip. */
  historyRetentionDays: number
  /** So many of the newest clips stay whatever their age. */
  historyRetentionCount: number
  cloudSyncEnabled: boolean
  /** Puts copies of the user's other devices on this clipboard. */
  autoCopyRemoteClipboard: boolean
  notifyOnRemoteCopy: boolean
  e2eeEnabled: boolean
  sendCrashReports: boolean
  analyticsEnabled: boolean

  smartSearchEnabled: boolean
  aiEnabled: boolean
  aiImageCaptions: boolean
  /** A language's English name. */
  aiTranslateLanguage: string
  hasOnboarded: boolean
  hasSignedIn: boolean
  shownTips: string[]
  postSubscribeGuideShown: boolean

  /** Which changes the stored record has been through. */
  settingsVersion?: number
  /** When the user last chose how long the history is kept, epoch ms; 1 for a choice older than this stamp. */
  historyRetentionSetAt?: number
}

export const DEFAULT_SETTINGS: Readonly<AppSettings> = {
  theme: 'dark',
  runOnStartup: true,
  showTrayIcon: true,
  checkForUpdatesAutomatically: true,
  windowWidth: 0,
  windowHeight: 0,
  v2Ui: false,

  shelfLayout: 'horizontal',
  shelfSide: 'right',
  shelfSizePercent: 80,
  cardSize: 'large',
  pasteOnEnter: true,
  copyOnClick: true,
  pasteOnClick: false,
  closeOverlayOnPaste: true,
  closeOverlayOnCopy: true,
  pasteWithoutFormatting: false,
  multiPasteSeparator: '\n',
  copySound: true,
  mapsProvider: 'apple',

  globalShortcut: 'CommandOrControl+Shift+V',
  quickPasteEnabled: true,
  quickPasteAcceleratorPrefix: 'Alt+Shift',
  quickPasteSource: 'recent',
  quickPasteAutoPaste: true,
  pasteQueueEnabled: true,
  pasteQueueAccelerator: 'Alt+Shift+Enter',
  osTextExpansion: false,

  captureMode: 'automatic',
  capturePausedUntil: 0,
  ignoredApplications: [],
  ignorePasswordManagers: true,
  ignoredFileTypes: [],
  ignoredClipboardFormats: [],
  websiteCaptureMode: 'blocklist',
  blockedWebsites: [],
  allowedWebsites: [],
  maxItemBytes: 100 * 1024 * 1024,
  captureMacScreenshots: true,
  captureScreenRecordings: true,
  notifyOnScreenshot: true,
  fastScreenshotCapture: true,
  linkPreviews: false,
  detectSensitiveContent: true,
  persistSensitiveContent: true,

  databasePath: '',
  historyRetentionDays: 90,
  historyRetentionCount: 5000,
  cloudSyncEnabled: true,
  autoCopyRemoteClipboard: true,
  notifyOnRemoteCopy: true,
  e2eeEnabled: false,
  sendCrashReports: false,
  analyticsEnabled: true,

  smartSearchEnabled: true,
  aiEnabled: false,
  aiImageCaptions: false,
  aiTranslateLanguage: 'English',
  hasOnboarded: false,
  hasSignedIn: false,
  shownTips: [],
  postSubscribeGuideShown: false,
}

/** Settings that are one of a few words. */
const CHOICES: { readonly [Key in keyof AppSettings]?: readonly AppSettings[Key][] } = {
  theme: ['dark', 'light', 'system'],
  shelfLayout: ['horizontal', 'vertical'],
  shelfSide: ['left', 'right'],
  cardSize: ['small', 'medium', 'large'],
  mapsProvider: ['apple', 'google'],
  quickPasteSource: ['recent', 'pinned', 'favorites'],
  captureMode: CAPTURE_MODE_OPTIONS.map(({ id }) => id),
  websiteCaptureMode: ['blocklist', 'allowlist'],
}

/** Whether something from a file or a page can be the value of a setting. */
export function isSettingValue(key: string, value: unknown): boolean {
  if (!Object.hasOwn(DEFAULT_SETTINGS, key)) return false
  const usual = DEFAULT_SETTINGS[key as keyof typeof DEFAULT_SETTINGS]
  if (Array.isArray(usual)) return Array.isArray(value) && value.every((entry) => typeof entry === 'string')
  const choices: readonly unknown[] | undefined = CHOICES[key as keyof AppSettings]
  return typeof value === typeof usual && !Number.isNaN(value) && (!choices || choices.includes(value))
}

import type { AppSettings } from '../app-settings.ts'
import { isCapturePaused } from '../capture-policy.ts'
import type { SettingCondition } from '../setting-conditions.ts'
import type { SyncState } from '../sync-records.ts'
import type { DesktopOs, EncryptionState } from './setting-item.ts'

/** The conditions that follow from the encryption state alone. */
const ENCRYPTION_CONDITIONS = {
  e2eeOff: ['off'],
  e2eeOn: ['locked', 'unlocked', 'password-only'],
  e2eeLocked: ['locked'],
  e2eeUnlocked: ['unlocked', 'password-only'],
  e2eePasswordOnly: ['password-only'],
  deviceVerified: ['unlocked'],
} as const satisfies Partial<Record<SettingCondition, readonly EncryptionState[]>>

type EncryptionCondition = keyof typeof ENCRYPTION_CONDITIONS
type FlagCondition = Exclude<SettingCondition, EncryptionCondition>

/** The state of the user and the program that decides which settings there are and which can be used. */
export interface SettingsContext {
  /** There is a cloud to have an account with. */
  hasAccounts: boolean
  signedIn: boolean
  admin: boolean
  /** Absent while signed out. */
  e2ee?: EncryptionState
  /** Absent on an unknown system. */
  os?: DesktopOs
  conditions: Readonly<Record<FlagCondition, boolean>>
}

interface SettingsFacts {
  settings: AppSettings
  sync: SyncState
  /** As the bridge reports it: "darwin", "win32", "linux" or another. */
  platform: string
  hasAccounts: boolean
  /** Snippets can expand in other applications. */
  expansionAvailable: boolean
  /** Invites are open to every account. */
  affiliatesEnabled: boolean
  hasReferralCode: boolean
  now?: number
}

const SYSTEMS: Partial<Record<string, DesktopOs>> = { darwin: 'mac', win32: 'windows', linux: 'linux' }

function encryptionState({ userId, e2ee, e2eePasswordOnly }: SyncState): EncryptionState | undefined {
  if (!userId) return undefined
  return e2ee === 'unlocked' && e2eePasswordOnly ? 'password-only' : e2ee
}

export function buildSettingsContext(facts: SettingsFacts): SettingsContext {
  const {
    settings,
    sync,
    platform,
    hasAccounts,
    expansionAvailable,
    affiliatesEnabled,
    hasReferralCode,
    now = Date.now(),
  } = facts
  const signedIn = Boolean(sync.userId)
  const { quickPasteEnabled, pasteQueueEnabled } = settings
  return {
    hasAccounts,
    signedIn,
    admin: sync.isAdmin,
    e2ee: encryptionState(sync),
    os: SYSTEMS[platform],
    conditions: {
      hasPasswordAuth: signedIn && sync.hasPasswordAuth,
      affiliatesEnabled: signedIn && hasReferralCode && (sync.isAdmin || affiliatesEnabled),
      syncOn: signedIn && settings.cloudSyncEnabled,
      e2eeKeywrapThere: sync.e2eeBlocked !== 'keywrap-removed',
      e2eeKeywrapRemoved: sync.e2eeBlocked === 'keywrap-removed',
      pendingDeviceApprovals: sync.pendingDeviceApprovals.length > 0,
      captureManualOrPaused: settings.captureMode === 'manual' || isCapturePaused(settings.capturePausedUntil, now),
      quickPasteOn: quickPasteEnabled,
      pasteQueueOn: pasteQueueEnabled,
      pasteShortcutsOn: quickPasteEnabled || pasteQueueEnabled,
      aiOn: settings.aiEnabled,
      imageCaptionsOn: settings.aiImageCaptions,
      detectSensitiveOn: settings.detectSensitiveContent,
      shelfVertical: settings.shelfLayout === 'vertical',
      textExpansionAvailable: expansionAvailable,
    },
  }
}

/** A name that is no condition never holds. */
export function conditionHolds(condition: string, { e2ee, conditions }: SettingsContext): boolean {
  const states: readonly EncryptionState[] | undefined = ENCRYPTION_CONDITIONS[condition as EncryptionCondition]
  if (states) return e2ee !== undefined && states.includes(e2ee)
  return conditions[condition as FlagCondition] === true
}

import { DEFAULT_SETTINGS, type AppSettings } from '../packages/shared/app-settings.ts'
import { SIGNED_OUT_STATE, type SyncState } from '../packages/shared/sync-records.ts'
import { buildSettingsContext, type SettingsContext } from '../packages/shared/settings-catalogue/settings-context.ts'

/** The context of a signed-out user on Linux, unless told otherwise. */
export const contextOf = ({
  settings,
  sync,
  ...facts
}: {
  settings?: Partial<AppSettings>
  sync?: Partial<SyncState>
  platform?: string
  hasAccounts?: boolean
  hasReferralCode?: boolean
  expansionAvailable?: boolean
} = {}): SettingsContext =>
  buildSettingsContext({
    settings: { ...DEFAULT_SETTINGS, ...settings },
    sync: { ...SIGNED_OUT_STATE, ...sync },
    platform: 'linux',
    hasAccounts: true,
    expansionAvailable: true,
    affiliatesEnabled: false,
    hasReferralCode: false,
    ...facts,
  })

import {
  formatSettingsDeepLink,
  type SettingsTarget,
} from '../../packages/shared/settings-catalogue/settings-deep-links.ts'
import { core } from '../bridge/vellumate.ts'

/** Opens the settings window, at a group or a setting when one is named. */
export function openSettings(target?: Partial<SettingsTarget>) {
  void core().settings.openWindow(target && formatSettingsDeepLink(target, 'desktop'))
}

import { core } from '../bridge/vellumate.ts'

/** Opens the settings window, at a setting when one is named by its id in the settings catalogue. */
export function openSettings(target?: { group?: string; item?: string }) {
  const setting = target?.item ?? target?.group
  void core().settings.openWindow(setting ? `/settings?setting=${encodeURIComponent(setting)}` : undefined)
}

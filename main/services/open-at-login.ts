import type { Desktop } from '../../platform/desktop.ts'
import { getSettings, updateSettings } from '../core/settings-store.ts'

/** Has the system start the program at log-in, or no longer; returns what the system then does, whatever was asked. */
export async function setOpenAtLogin({ login }: Pick<Desktop, 'login'>, wish: boolean): Promise<boolean> {
  let refused = false
  try {
    await login.setLoginItem(wish, 'Vellumate')
  } catch (error) {
    refused = true
    console.warn('[startup] the log-in item could not be set:', (error as Error).message)
  }
  return login.getLoginItem().catch(() => (refused ? !wish : wish))
}

/** At a start: the system does what the setting says, or else the setting says what the system does. */
export async function keepOpenAtLogin(desktop: Pick<Desktop, 'login'>): Promise<void> {
  const wish = getSettings().runOnStartup
  const runOnStartup = await setOpenAtLogin(desktop, wish)
  if (runOnStartup !== wish) updateSettings({ runOnStartup })
}

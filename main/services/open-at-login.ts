import type { Desktop } from '../../platform/desktop.ts'
import { PersistedStore } from '../core/persisted-store.ts'
import { getSettings, updateSettings } from '../core/settings-store.ts'

/** What held when the program last set it: a difference is the user's choice in the desktop's own list. */
const store = new PersistedStore<{ isOn: boolean | null }>('login-item', { isOn: null })

/** Has the system start the program at log-in, or no longer; returns what the system then does, whatever was asked. */
export async function setOpenAtLogin({ login }: Pick<Desktop, 'login'>, wish: boolean): Promise<boolean> {
  let refused = false
  try {
    // An entry that is turned off in the desktop's list stays there, to be turned on again.
    if (wish || (await login.getLoginItem())) await login.setLoginItem(wish, 'Vellumate')
  } catch (error) {
    refused = true
    console.warn('[startup] the log-in item could not be set:', (error as Error).message)
  }
  const isOn = await login.getLoginItem().catch(() => (refused ? !wish : wish))
  store.update({ isOn })
  return isOn
}

/** Takes over what the user changed in the desktop's own list. */
export async function followLoginItem({ login }: Pick<Desktop, 'login'>): Promise<void> {
  const { isOn } = store.read()
  const isOnNow = isOn === null ? null : await login.getLoginItem().catch(() => isOn)
  if (isOnNow === null || isOnNow === isOn) return
  updateSettings({ runOnStartup: isOnNow })
  store.update({ isOn: isOnNow })
}

/** At a start: the system does what the setting says, or else the setting says what the system does. */
export async function keepOpenAtLogin(desktop: Pick<Desktop, 'login'>): Promise<void> {
  await followLoginItem(desktop)
  const wish = getSettings().runOnStartup
  const runOnStartup = await setOpenAtLogin(desktop, wish)
  if (runOnStartup !== wish) updateSettings({ runOnStartup })
}

import { expect, test } from 'vitest'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import { emptyDataFolder } from '../../test/data-folder.ts'
import { getSettings, updateSettings } from '../core/settings-store.ts'
import { followLoginItem, keepOpenAtLogin, setOpenAtLogin } from './open-at-login.ts'

emptyDataFolder()

test('the system follows the setting, and the setting what the user changes in the system’s own list', async () => {
  const desktop = createMemoryDesktop()
  const { login } = desktop
  const start = async () => {
    await keepOpenAtLogin(desktop)
    return [getSettings().runOnStartup, login.on]
  }
  expect(await start()).toEqual([true, true])
  login.on = false
  expect(await start()).toEqual([false, false])
  // Its entry stays in that list.
  expect(desktop.calls.of('login.setLoginItem').map(([on]) => on)).toEqual([true])
  login.on = true
  await followLoginItem(desktop)
  expect(getSettings().runOnStartup).toBe(true)

  await setOpenAtLogin(desktop, false)
  updateSettings({ runOnStartup: true })
  expect(await start()).toEqual([true, true])
})

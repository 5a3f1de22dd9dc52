import { expect, it, vi } from 'vitest'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import type { MemoryWindow } from '../../../platform/memory/memory-windows.ts'
import { emptyDataFolder } from '../../../test/data-folder.ts'
import { until } from '../../../test/until.ts'
import { createAtRestCipher } from '../../library/store/at-rest-cipher.ts'
import { unlockLibrary } from './unlock-library.ts'

const dataFolder = emptyDataFolder()

it('asks for the keyring only when the key lies in it, and waits in a window for a user who declined', async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  const bridge = { handle: vi.fn() }
  const desktop = createMemoryDesktop()
  const { secrets, windows, calls } = desktop
  Object.assign(secrets, { service: 'locked', unlocks: false })
  expect(await unlockLibrary(desktop, bridge)).toBe(true)
  expect(calls.of('secrets.open')).toEqual([[{ ask: false }]])

  secrets.service = 'open'
  await secrets.open()
  createAtRestCipher(dataFolder(), secrets).loadOrCreateKey()

  for (const unlocks of [true, false]) {
    Object.assign(secrets, { service: 'locked', available: false })
    const unlocked = unlockLibrary(desktop, bridge)
    await until(() => expect(windows.all).toHaveLength(1))
    const window = windows.all[0] as MemoryWindow
    expect(window.url).toMatch(/#\/locked\?locked$/)
    if (unlocks) secrets.service = 'open'
    else await window.close()
    expect(await unlocked).toBe(unlocks)
    expect(windows.all).toEqual([])
  }
})

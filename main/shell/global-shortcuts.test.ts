import { beforeEach, expect, it, vi } from 'vitest'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import { emptyDataFolder } from '../../test/data-folder.ts'
import { getSettings, updateSettings } from '../core/settings-store.ts'
import { createGlobalShortcuts, slotAccelerators } from './global-shortcuts.ts'

emptyDataFolder()

/** A system where other programs hold some keys. */
function shortcuts(taken: string[] = []) {
  const desktop = createMemoryDesktop()
  const overlay = { toggleOverlay: vi.fn(async () => true) }
  const { shortcuts: port } = desktop
  const registered = new Set<string>()
  vi.spyOn(port, 'register').mockImplementation(async (key) => {
    if (taken.includes(key) || registered.has(key)) return false
    registered.add(key)
    return true
  })
  vi.spyOn(port, 'unregister').mockImplementation(async (keys) => keys.forEach((key) => registered.delete(key)))
  vi.spyOn(port, 'isRegistered').mockImplementation(async (keys) => keys.map((key) => registered.has(key)))
  const press = (key: string) => registered.has(key) && port.emit('pressed', key, 0)
  return { overlay, port, registered, press, global: createGlobalShortcuts({ desktop, overlay }) }
}

const SUMMON = 'CommandOrControl+Shift+V'
beforeEach(() => void updateSettings({ quickPasteAcceleratorPrefix: 'Control+Shift' }))

it('registers the overlay, ten slots with their keypad keys and the queue, and tells which was pressed', async () => {
  const { global, registered, press, overlay } = shortcuts()
  const onSlot = vi.fn()
  global.setQuickPasteSlotHandler(onSlot)
  const answer = await global.registerAllShortcuts(getSettings())
  expect(answer).toEqual({ overlay: true, quickPaste: { ok: 10, failed: [] }, pasteQueue: true })
  expect(registered.size).toBe(22)
  press(SUMMON)
  press('Control+Shift+num0')
  expect(overlay.toggleOverlay).toHaveBeenCalledTimes(1)
  expect(onSlot).toHaveBeenCalledWith(10)
})

it('hears a press that comes before the answer to its registration', async () => {
  const { global, port, overlay } = shortcuts()
  vi.mocked(port.register).mockImplementation(async (key) => {
    port.emit('pressed', key, 0)
    return true
  })
  await global.tryRegisterShortcut(SUMMON)
  expect(overlay.toggleOverlay).toHaveBeenCalledTimes(1)
})

it('leaves no part of a row of slots whose third key is taken; a taken keypad key does not matter', async () => {
  const third = shortcuts(['Control+Shift+3'])
  const answer = await third.global.registerAllShortcuts(getSettings())
  expect(answer.quickPaste).toEqual({ ok: 0, failed: ['Control+Shift+3'] })
  expect([...third.registered].filter((key) => /\d$/.test(key))).toEqual([])
  const keypad = shortcuts(['Control+Shift+num3'])
  expect((await keypad.global.registerAllShortcuts(getSettings())).quickPaste?.ok).toBe(10)
})

it('holds nothing while paused, whatever the check, a try or a change of settings would register', async () => {
  const { global, registered } = shortcuts()
  await global.registerAllShortcuts(getSettings())
  void global.pauseAllShortcuts()
  expect(await global.tryRegisterShortcut('Alt+Space')).toBe(true)
  await global.tryRegisterQuickPastePrefix('Alt+Shift')
  await global.registerAllShortcuts(getSettings())
  await global.reregisterShortcutIfLost()
  expect([...registered]).toEqual([])
  await global.resumeAllShortcuts()
  expect(registered.has(SUMMON)).toBe(true)
})

it('registers nothing twice for a page that resumes what was never paused', async () => {
  const { global, port, registered } = shortcuts()
  await global.registerAllShortcuts(getSettings())
  vi.mocked(port.register).mockClear()
  expect(await global.resumeAllShortcuts()).toMatchObject({ overlay: true, pasteQueue: true })
  expect(port.register).not.toHaveBeenCalled()
  await global.tryRegisterShortcut('Alt+Space')
  await global.resumeAllShortcuts()
  expect([registered.has(SUMMON), registered.has('Alt+Space')]).toEqual([true, false])
})

it('brings back what the system dropped, and the old shortcut after a refused new one', async () => {
  const { global, registered } = shortcuts(['Alt+F4'])
  await global.registerAllShortcuts(getSettings())
  expect(await global.reregisterShortcutIfLost()).toBe(false)
  registered.delete(SUMMON)
  registered.delete('Control+Shift+5')
  expect(await global.reregisterShortcutIfLost()).toBe(true)
  expect(registered.size).toBe(22)
  expect(await global.tryRegisterShortcut('Alt+F4')).toBe(false)
  expect(registered.has(SUMMON)).toBe(true)
})

it('goes on trying for keys that it could not have, until it has them', async () => {
  const taken = [SUMMON, 'Control+Shift+Enter']
  const { global, registered, press, overlay } = shortcuts(taken)
  expect(await global.registerAllShortcuts(getSettings())).toMatchObject({ overlay: false, pasteQueue: false })
  for (let check = 0; check < 2; check++) expect(await global.reregisterShortcutIfLost()).toBe(false)
  taken.length = 0
  expect(await global.reregisterShortcutIfLost()).toBe(true)
  expect(registered.size).toBe(22)
  press(SUMMON)
  expect(overlay.toggleOverlay).toHaveBeenCalledOnce()
})

it('gives one of our own keys to another of our shortcuts', async () => {
  const { global } = shortcuts()
  const settings = getSettings()
  await global.registerAllShortcuts(settings)
  const { globalShortcut: pasteQueueAccelerator, pasteQueueAccelerator: globalShortcut } = settings
  const swapped = { ...settings, globalShortcut, pasteQueueAccelerator }
  expect(await global.registerAllShortcuts(swapped)).toMatchObject({ overlay: true, pasteQueue: true })
})

it('goes back to the slots that it held when a new prefix is refused', async () => {
  const { global, registered } = shortcuts(['Alt+9'])
  await global.registerAllShortcuts(getSettings())
  expect((await global.tryRegisterQuickPastePrefix('Control+Alt')).ok).toBe(10)
  expect(await global.tryRegisterQuickPastePrefix('Alt')).toEqual({ ok: 0, failed: ['Alt+9'] })
  expect(registered.has('Control+Alt+9')).toBe(true)
  expect(registered.has('Control+Shift+9')).toBe(false)
})

it('outlives a desktop that is out of reach for a while', async () => {
  const { global, port, registered } = shortcuts()
  await global.registerAllShortcuts(getSettings())
  vi.mocked(port.isRegistered).mockRejectedValue(new Error('no answer'))
  vi.mocked(port.unregister).mockRejectedValueOnce(new Error('no answer'))
  expect(await global.reregisterShortcutIfLost()).toBe(false)
  registered.clear()
  expect(await global.registerAllShortcuts(getSettings())).toMatchObject({ overlay: true, pasteQueue: true })
})

it('treats a prefix that makes no sense as no slots', async () => {
  const { global } = shortcuts()
  const answer = await global.registerAllShortcuts({ ...getSettings(), quickPasteAcceleratorPrefix: '' })
  expect(answer).toMatchObject({ overlay: true, quickPaste: { ok: 0 }, pasteQueue: true })
  expect(slotAccelerators('Command+Alt', 1, 'darwin')).toEqual([
    'Command+Alt+1',
    'Command+Alt+num1',
    'Alt+Shift+1',
    'Alt+Shift+num1',
  ])
})

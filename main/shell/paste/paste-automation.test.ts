import { afterEach, expect, it, vi } from 'vitest'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import { emptyDataFolder } from '../../../test/data-folder.ts'
import type { ToolAnswer } from '../../core/processes.ts'
import { createPasteAutomation } from './paste-automation.ts'

emptyDataFolder()

function automation(platform: NodeJS.Platform, working: readonly string[]) {
  const desktop = createMemoryDesktop()
  const run = vi.fn(async (file: string): Promise<ToolAnswer> => ({
    ok: working.includes(file),
    stdout: Buffer.alloc(0),
  }))
  const events = { toOverlay: vi.fn(), toEveryWindow: vi.fn(), toWindow: vi.fn() }
  return { desktop, run, events, paste: createPasteAutomation({ desktop, events, tools: { platform, run } }) }
}

afterEach(() => void vi.unstubAllEnvs())

it.each([
  ['"gnome-terminal-server", "Gnome-terminal"', 'Shift+Insert'],
  ['"st", "st-256color"', 'Shift+Insert'],
  ['"emacs", "Emacs"', 'Shift+Insert'],
  ['"mousepad", "Mousepad"', 'Control+V'],
])('in front of %s presses %s', async (names, keys) => {
  const { desktop, paste } = automation('linux', [])
  desktop.keyboard.inFront = names
  await paste.simulatePaste({ erased: 2 })
  expect(desktop.calls.of('keyboard.pressPaste')).toEqual([[keys, 2]])
})

it('says once why the keys could not be pressed', async () => {
  const { desktop, events, paste } = automation('linux', [])
  vi.spyOn(desktop.keyboard, 'pressPaste').mockRejectedValue(new Error('This keyboard has no keys to paste with'))
  await paste.simulatePaste()
  await paste.simulatePaste()
  expect(events.toOverlay.mock.calls).toEqual([
    ['paste:failed', expect.stringMatching(/no keys to paste with.*press Ctrl\+V/)],
  ])
})

it.each([
  ['a terminal', '"foot"', 'words', 'Insert'],
  ['an editor', '"org.kde.kwrite"', 'words', 'v'],
  ['an unknown window, for a text', undefined, 'words', 'Insert'],
  ['an unknown window, for a picture', undefined, undefined, 'v'],
])('under Wayland in front of %s pastes as it takes it', async (_name, front, text, key) => {
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
  const { desktop, run, paste } = automation('linux', ['wtype'])
  desktop.keyboard.inFront = front
  desktop.clipboard.copy(text ? { text } : { image: Buffer.from('picture') })
  await paste.simulatePaste()
  expect(run).toHaveBeenLastCalledWith('wtype', expect.arrayContaining([key]), expect.anything())
})

it('under Wayland lets the desktop press the keys where wtype cannot, and says what either needs', async () => {
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
  const { desktop, events, paste } = automation('linux', [])
  await paste.simulatePaste()
  expect(events.toOverlay).not.toHaveBeenCalled()
  desktop.keyboard.pastes = false
  await paste.simulatePaste()
  expect(events.toOverlay).toHaveBeenCalledWith('paste:failed', expect.stringContaining('needs wtype'))
})

it('pastes nothing into the shelf or a window beneath it, and says so', async () => {
  const { desktop, events, paste } = automation('linux', [])
  desktop.keyboard.returned = false
  await paste.simulatePaste({ isElsewhere: true })
  expect(desktop.calls.of('keyboard.pressPaste')).toEqual([])
  expect(events.toOverlay).toHaveBeenCalledWith('paste:failed', expect.stringContaining('keyboard back'))
  await paste.simulatePaste()
  expect(desktop.calls.of('keyboard.pressPaste')).toHaveLength(1)
})

it('finds pastes outdated that were asked for before the user let the desktop press keys', async () => {
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
  vi.useFakeTimers({ toFake: ['Date'], now: 100_000 })
  const { desktop, events, paste } = automation('linux', [])
  desktop.keyboard.pressPaste = async () => Boolean(vi.setSystemTime(Date.now() + 5000))
  await paste.simulatePaste()
  expect(events.toOverlay).not.toHaveBeenCalled()
  expect([paste.isOutdated(105_001), paste.isOutdated(102_000)]).toEqual([false, true])
  expect(events.toOverlay).toHaveBeenCalledWith('paste:failed', expect.stringContaining('not pasted'))
  vi.useRealTimers()
})

it('pastes once the user has let go of keys that spoil the paste keys', async () => {
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
  const { desktop, run, events, paste } = automation('linux', [])
  const pressPaste = vi.fn<typeof desktop.keyboard.pressPaste>().mockResolvedValueOnce('held').mockResolvedValue(true)
  desktop.keyboard.pressPaste = pressPaste
  await paste.simulatePaste()
  expect(pressPaste).toHaveBeenCalledTimes(2)
  expect(run).not.toHaveBeenCalledWith('xdotool', expect.anything(), expect.anything())
  expect(events.toOverlay).not.toHaveBeenCalled()
})

it('sends nothing on macOS without the permission', () => {
  const { desktop, run, events, paste } = automation('darwin', [])
  desktop.app.trusted = false
  paste.simulatePaste()
  expect(run).not.toHaveBeenCalled()
  expect(events.toOverlay).toHaveBeenCalledWith('paste:failed', expect.stringContaining('Accessibility'))
})

it('erases only what there is to erase', async () => {
  const { run, paste } = automation('win32', ['powershell.exe'])
  await paste.simulatePaste()
  expect(run).toHaveBeenCalledOnce()
  await paste.simulatePaste({ erased: 4 })
  expect(run).toHaveBeenCalledTimes(3)
})

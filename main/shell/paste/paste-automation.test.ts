import { expect, it, vi } from 'vitest'
import { until } from '../../../test/until.ts'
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

it('tries the other tool of a Linux desktop, and tells the user once when none works', async () => {
  const wayland = automation('linux', ['wtype'])
  wayland.paste.simulatePaste()
  await until(() => expect(wayland.run.mock.calls.map(([file]) => file)).toEqual(['bash', 'xdotool', 'wtype']))
  expect(wayland.events.toOverlay).not.toHaveBeenCalled()

  const without = automation('linux', [])
  without.paste.simulatePaste()
  without.paste.simulatePaste()
  await until(() => expect(without.run).toHaveBeenCalledTimes(6))
  await until(() => expect(without.events.toOverlay).toHaveBeenCalledTimes(1))
  expect(without.events.toOverlay).toHaveBeenCalledWith('paste:failed', expect.stringContaining('press Ctrl+V'))
})

it.each([
  ['"gnome-terminal-server", "Gnome-terminal"', 'shift+Insert'],
  ['"st", "st-256color"', 'shift+Insert'],
  ['"mousepad", "Mousepad"', 'ctrl+v'],
])('in front of %s presses %s', async (names, keys) => {
  const { run, paste } = automation('linux', ['xdotool'])
  run.mockResolvedValueOnce({ ok: true, stdout: Buffer.from(`WM_CLASS(STRING) = ${names}\n`) })
  await paste.simulatePaste()
  expect(run).toHaveBeenLastCalledWith('xdotool', ['key', keys], expect.anything())
})

it.each([
  ['a terminal', { program: 'foot' }, 'words', 'Insert'],
  ['an editor', { program: 'org.kde.kwrite' }, 'words', 'v'],
  ['an unknown window, for a text', null, 'words', 'Insert'],
  ['an unknown window, for a picture', null, undefined, 'v'],
])('under Wayland in front of %s pastes as it takes it', async (_name, front, text, key) => {
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
  const { desktop, run, paste } = automation('linux', ['wtype'])
  desktop.screen.windowInFront = front && { ...front, pid: null, title: '' }
  desktop.clipboard.copy(text ? { text } : { image: Buffer.from('picture') })
  await paste.simulatePaste()
  expect(run).toHaveBeenLastCalledWith('wtype', expect.arrayContaining([key]), expect.anything())
  vi.unstubAllEnvs()
})

it('under Wayland presses keys through the X server only in front of a window that hears them', async () => {
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
  const { run, events, paste } = automation('linux', ['xdotool'])
  await paste.simulatePaste()
  expect(events.toOverlay).toHaveBeenCalledWith('paste:failed', expect.stringContaining('needs wtype'))
  run.mockResolvedValue({ ok: true, stdout: Buffer.from('4194310\n') })
  run.mockResolvedValueOnce({ ok: false, stdout: Buffer.alloc(0) })
  await paste.simulatePaste()
  expect(run).toHaveBeenLastCalledWith('xdotool', ['key', 'ctrl+v'], expect.anything())
  vi.unstubAllEnvs()
})

it('pastes nothing into the shelf or a window beneath it, and says so', async () => {
  const { desktop, run, events, paste } = automation('linux', ['xdotool'])
  desktop.keyboard.returned = false
  await paste.simulatePaste({ isElsewhere: true })
  expect(run).not.toHaveBeenCalled()
  expect(events.toOverlay).toHaveBeenCalledWith('paste:failed', expect.stringContaining('keyboard back'))
  await paste.simulatePaste()
  expect(run).toHaveBeenCalled()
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
  vi.unstubAllEnvs()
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
  vi.unstubAllEnvs()
})

it('sends nothing on macOS without the permission', () => {
  const { desktop, run, events, paste } = automation('darwin', [])
  desktop.app.trusted = false
  paste.simulatePaste()
  expect(run).not.toHaveBeenCalled()
  expect(events.toOverlay).toHaveBeenCalledWith('paste:failed', expect.stringContaining('Accessibility'))
})

it('erases only what there is to erase', async () => {
  const { run, paste } = automation('linux', ['xdotool'])
  await paste.simulateBackspaces(0)
  expect(run).not.toHaveBeenCalled()
  await paste.simulateBackspaces(4)
  expect(run).toHaveBeenCalledWith('xdotool', ['key', '--repeat', '4', 'BackSpace'], expect.anything())
})

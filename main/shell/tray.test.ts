import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { until } from '../../test/until.ts'
import { CAPTURE_PAUSE_UNTIL_RESUME } from '../../packages/shared/capture-policy.ts'
import type { ClipboardLightItem } from '../../packages/shared/clip.ts'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import type { MenuTemplate } from '../../platform/menus.ts'
import { emptyDataFolder } from '../../test/data-folder.ts'
import { updateSettings } from '../core/settings-store.ts'
import { createTrayMenu, labelFor, updateMenuLabel } from './tray.ts'

emptyDataFolder()
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const clips = (count: number, isPinned: boolean) =>
  Array.from({ length: count }, (_, index) => ({
    id: `${isPinned}${index}`,
    title: `clip ${index}`,
    isPinned,
    metadata: {},
  }))

function tray(items: unknown[]) {
  const desktop = createMemoryDesktop()
  const quickPaste = vi.fn()
  const library = { getRecentLightItems: vi.fn(() => items as ClipboardLightItem[]) }
  const updates = { getUpdateState: () => ({ updateAvailable: false }), checkForUpdates: vi.fn() }
  const menu = createTrayMenu({
    desktop,
    library,
    quickPaste,
    updates: updates as never,
    overlay: {} as never,
    settingsWindow: {} as never,
  })
  menu.createTray()
  const labels = (template: MenuTemplate = desktop.menus.tray!.menu) =>
    template.map((entry) => (entry === 'separator' ? '-' : entry.label))
  return { desktop, menu, library, quickPaste, labels }
}

it('lists pinned and recent clips, pastes the one picked, and says when there are none', async () => {
  const { desktop, labels, quickPaste } = tray([...clips(3, true), ...clips(12, false)])
  await until(() => expect(labels().slice(2, 8)).toEqual(['Pinned', '★ clip 0', '★ clip 1', '★ clip 2', '-', 'Recent']))
  expect(labels().filter((label) => label.startsWith('clip'))).toHaveLength(10)
  desktop.menus.pickTray('★ clip 2')
  expect(quickPaste).toHaveBeenCalledWith('true2')
  const empty = tray([])
  await until(() => expect(empty.labels()).toContain('No clips yet'))
})

it('shows a pause and how to end it, after one rebuild for many changes', async () => {
  const { desktop, menu, library, labels } = tray([])
  const resume = vi.fn()
  menu.setTrayCaptureHandlers({ pause() {}, resume, keep() {} })
  updateSettings({ capturePausedUntil: CAPTURE_PAUSE_UNTIL_RESUME })
  for (let call = 0; call < 10; call++) menu.refreshTrayMenu()
  await vi.advanceTimersByTimeAsync(300)
  expect(library.getRecentLightItems).toHaveBeenCalledTimes(2)
  expect(labels()).toEqual(
    expect.arrayContaining(['Paused until you resume', 'Resume capture', 'Keep current clipboard']),
  )
  expect(desktop.menus.tray).toMatchObject({
    icon: expect.stringContaining('paused'),
    tooltip: 'Vellumate — Paused until you resume',
  })
  desktop.menus.pickTray('Resume capture')
  expect(resume).toHaveBeenCalled()
})

it.each([
  [{ title: ' two \n\n words ', type: 'text' }, 'two words'],
  [{ title: 'x'.repeat(60), type: 'text' }, `${'x'.repeat(48)}…`],
  [{ title: '', preview: '', type: 'image' }, 'Image'],
  [{ title: 'hunter2', type: 'text', metadata: { sensitive: true } }, '••••••••'],
])('labels a clip', (clip, label) => expect(labelFor({ metadata: {}, ...clip } as never)).toBe(label))

it.each([
  [{ updateAvailable: false }, 'Check for Updates…'],
  [{ updateAvailable: true, downloaded: true, canBackgroundUpdate: true }, 'Restart & Update…'],
  [{ updateAvailable: true, downloading: true, downloadProgress: 40 }, 'Downloading Update (40%)…'],
  [{ updateAvailable: true, latestVersion: null }, 'Download Update (new)…'],
])('names the update entry', (state, label) => expect(updateMenuLabel(state as never)).toBe(label))

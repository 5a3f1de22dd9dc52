import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, it, vi } from 'vitest'
import { DEFAULT_SETTINGS } from '../../../packages/shared/app-settings.ts'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import { startCore } from '../../../test/handler-fixture.ts'
import { quiet } from '../../../test/memory-cloud.ts'
import { updateSettings } from '../../core/settings-store.ts'
import { createOverlay } from '../overlay/overlay.ts'
import { PasteTurns } from '../paste/paste-turns.ts'
import { answerLaunches, installLifeCycle } from './application-events.ts'

it('ends capture before the library, however far a copy has come when the program quits', async () => {
  const listening = vi.spyOn(process, 'on').mockReturnThis()
  const failed = vi.spyOn(console, 'error')
  for (let turns = 0; turns < 12; turns++) {
    const { desktop, library, monitor, stop } = startCore()
    installLifeCycle(desktop, { library, monitor, timers: [] })
    monitor.start()
    desktop.clipboard.copy({ text: 'just now' })
    const reading = monitor.captureNow()
    for (let turn = 0; turn < turns; turn++) await nextTurn()
    desktop.app.quit()
    await reading
    await quiet(30)
    stop()
  }
  expect(failed).not.toHaveBeenCalled()
  listening.mockRestore()
})

it('opens and hides the shelf at a second start, but leaves the first steps in view', async () => {
  vi.useFakeTimers()
  const desktop = createMemoryDesktop()
  const events = { toOverlay: vi.fn() }
  const updates = { requestBackgroundUpdateCheck: vi.fn() }
  const overlay = createOverlay({ desktop, events, updates, pasteTurns: new PasteTurns(desktop.keyboard) })
  overlay.setOverlayWindowProvider(() => overlay.createOverlayWindow(DEFAULT_SETTINGS))
  answerLaunches(desktop, { overlay } as never)
  for (const [hasOnboarded, isThereAfterwards] of [
    [false, true],
    [true, false],
  ] as const) {
    updateSettings({ hasOnboarded })
    void overlay.showOverlay()
    await vi.advanceTimersByTimeAsync(1000)
    desktop.app.emit('second-launch', [])
    await vi.advanceTimersByTimeAsync(1000)
    expect(overlay.isOverlayVisible()).toBe(isThereAfterwards)
  }
  vi.useRealTimers()
})

import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, it, vi } from 'vitest'
import { startCore } from '../../../test/handler-fixture.ts'
import { quiet } from '../../../test/memory-cloud.ts'
import { installLifeCycle } from './application-events.ts'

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

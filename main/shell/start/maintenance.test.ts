import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { APP_VERSION } from '../../../packages/shared/app-constants.ts'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import { emptyDataFolder } from '../../../test/data-folder.ts'
import { armMaintenance, isEngineOutdated } from './maintenance.ts'

const folder = emptyDataFolder()
const dataFile = (name: string) => join(folder(), name)

beforeEach(() => {
  mkdirSync(dataFile('vellumate-images'), { recursive: true })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setImmediate'] })
})
afterEach(() => void vi.useRealTimers())

function arm({ health = { sampled: 0, failed: 0 }, isCompacted = true } = {}) {
  const desktop = createMemoryDesktop()
  const library = {
    probeDecryptHealth: () => health,
    deflateInflatedUpdatedAt: async () => 0,
    rehashRecentImageDupKeys: async () => 0,
    dedupImages: async (onDone: (removed: never[]) => void) => onDone([]),
    migrateImagesToDisk: (onProgress: (done: number, total: number) => void) => onProgress(0, 0),
    vacuum: vi.fn(() => isCompacted),
    path: dataFile('none.db'),
  }
  const overlay = { showOverlay: vi.fn(), getOverlayWindow: () => null }
  const events = { toOverlay: vi.fn() }
  const disarm = armMaintenance({ desktop, library, overlay, events } as never)
  const warnings = () => desktop.calls.made.filter(({ name }) => name === 'dialogs.messageBox').length
  return { library, overlay, events, disarm, warnings }
}

it.each([
  ['3.2.21', true],
  [APP_VERSION, false],
  ['99.0.0', false],
  [undefined, false],
])('a start after version %s shows the shelf with the news: %s', async (before, isNews) => {
  if (before) writeFileSync(dataFile('last-run-version'), `${before}\n`)
  const { overlay, events } = arm()
  expect(readFileSync(dataFile('last-run-version'), 'utf8')).toBe(APP_VERSION)
  await vi.advanceTimersByTimeAsync(3400)
  expect(overlay.showOverlay).toHaveBeenCalledTimes(isNews ? 1 : 0)
  expect(events.toOverlay.mock.calls).toEqual(isNews ? [['update:justUpdated', APP_VERSION]] : [])
})

it.each([
  [9, 9, 0],
  [10, 5, 0],
  [10, 6, 1],
])('of %i clips %i cannot be read: %i warnings', async (sampled, failed, count) => {
  const { warnings } = arm({ health: { sampled, failed } })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(warnings()).toBe(count)
})

it('compacts the library once, and tries again at the next start when that failed', async () => {
  const runs: number[] = []
  for (const isCompacted of [false, true, true]) {
    const { library, disarm } = arm({ isCompacted })
    await vi.advanceTimersByTimeAsync(15_001)
    runs.push(library.vacuum.mock.calls.length)
    disarm()
  }
  expect(runs).toEqual([1, 1, 0])
})

it('does nothing any more once it is disarmed', async () => {
  const { library, disarm } = arm()
  disarm()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(library.vacuum).not.toHaveBeenCalled()
})

it.each([
  ['2.40.5', '2025-04-01', true],
  ['2.50.6', '2026-12-23', false],
  ['2.50.6', '2027-10-01', true],
  ['2.54.0', '2027-10-01', false],
  [undefined, '2027-10-01', false],
])('the web engine %s is dangerously old on %s: %s', (version, day, isOutdated) => {
  expect(isEngineOutdated(version, Date.parse(day))).toBe(isOutdated)
})

import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { CloudPushSchedule, SOURCE_WAIT_MS } from './cloud-push-schedule.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const clip = (title: string) => ({ id: 'a', title }) as ClipboardItem

function schedule() {
  const syncEngine = { pushItem: vi.fn(async () => {}), patchItemMetadata: vi.fn(async () => {}) }
  const library = { getItem: () => clip('newest'), isTrashed: vi.fn(() => false) }
  return { ...syncEngine, library, pushes: new CloudPushSchedule({ library, syncEngine, isSyncOn: () => true }) }
}

it('sends a clip once for several changes, as it is then, and keeps a wanted hand-off', () => {
  const { pushes, pushItem, patchItemMetadata } = schedule()
  pushes.scheduleSyncMetadataPatch(clip('old'))
  pushes.scheduleSyncPush(clip('old'), { handoff: true })
  pushes.scheduleSyncPush(clip('old'))
  pushes.scheduleSyncMetadataPatch(clip('old'))
  vi.advanceTimersByTime(149)
  expect(pushItem).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1000)
  expect(pushItem.mock.calls).toEqual([[clip('newest'), { handoff: true }]])
  expect(patchItemMetadata).not.toHaveBeenCalled()
})

it('keeps a new copy on the device until its source is known, and for good when it is withdrawn', () => {
  const { pushes, pushItem, library } = schedule()
  pushes.scheduleSyncPush(clip('new'), { handoff: true, wait: SOURCE_WAIT_MS })
  pushes.scheduleUpdate(clip('with a preview'))
  vi.advanceTimersByTime(SOURCE_WAIT_MS - 100)
  expect(pushItem).not.toHaveBeenCalled()
  pushes.forget('a')
  vi.advanceTimersByTime(5000)
  expect(pushItem).not.toHaveBeenCalled()

  pushes.scheduleSyncPush(clip('new'), { handoff: true, wait: SOURCE_WAIT_MS })
  pushes.scheduleSyncPush(clip('source known'))
  vi.advanceTimersByTime(200)
  expect(pushItem).toHaveBeenCalledTimes(1)

  pushes.scheduleSyncPush(clip('new'), { handoff: true, wait: SOURCE_WAIT_MS })
  pushes.release('a') // Nothing tells the source.
  vi.advanceTimersByTime(200)
  expect(pushItem).toHaveBeenCalledTimes(2)
  pushes.scheduleSyncPush(clip('deleted at once'))
  library.isTrashed.mockReturnValue(true)
  vi.advanceTimersByTime(200)
  expect(pushItem).toHaveBeenCalledTimes(2)
})

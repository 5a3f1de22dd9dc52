import { afterEach, expect, it, vi } from 'vitest'
import { watchUnnoticedSleep } from './unnoticed-sleep.ts'

afterEach(() => void vi.useRealTimers())

it('tells once that the computer has slept', () => {
  vi.useFakeTimers()
  const woke = vi.fn()
  const stop = watchUnnoticedSleep(woke)
  vi.advanceTimersByTime(60_000)
  expect(woke).not.toHaveBeenCalled()
  vi.setSystemTime(Date.now() + 3_600_000)
  vi.advanceTimersByTime(60_000)
  expect(woke).toHaveBeenCalledOnce()
  stop()
})

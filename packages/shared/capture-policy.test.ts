import { describe, expect, test } from 'vitest'
import {
  capturePauseLabel,
  decideCaptureAction,
  isCaptureMode,
  isCapturePaused,
  pauseUntilTimestamp,
  shouldDropTransientPredecessor,
} from './capture-policy.ts'

const AFTERNOON = new Date(2024, 4, 15, 14, 5).getTime()
const MINUTE = 60_000

describe('pausing capture', () => {
  test('ends by itself, or when the user resumes', () => {
    expect([0, undefined, -5, AFTERNOON].some((until) => isCapturePaused(until, AFTERNOON))).toBe(false)
    expect([-1, AFTERNOON + 1].every((until) => isCapturePaused(until, AFTERNOON))).toBe(true)
    expect(pauseUntilTimestamp('resume')).toBe(-1)
    expect(pauseUntilTimestamp('1h', AFTERNOON)).toBe(AFTERNOON + 60 * MINUTE)
    const beforeMidnight = new Date(2024, 4, 15, 23, 59).getTime()
    expect(pauseUntilTimestamp('tomorrow', beforeMidnight)).toBe(beforeMidnight + MINUTE)
  })

  test('says until when', () => {
    const time = (at: number) => new Date(at).toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' })
    const midnight = pauseUntilTimestamp('tomorrow', AFTERNOON)
    expect(capturePauseLabel(0, AFTERNOON)).toBeNull()
    expect(capturePauseLabel(-1, AFTERNOON)).toBe('Paused until you resume')
    expect(capturePauseLabel(AFTERNOON + MINUTE, AFTERNOON)).toBe(`Paused until ${time(AFTERNOON + MINUTE)}`)
    expect(capturePauseLabel(midnight, AFTERNOON)).toBe(`Paused until tomorrow ${time(midnight)}`)
  })
})

test('what becomes of a copy', () => {
  const copy = {
    isKeep: false,
    pausedUntil: 0,
    now: 1,
    mode: 'automatic',
    sensitive: false,
    persistSensitive: false,
  } as const
  expect(decideCaptureAction(copy)).toBe('persist')
  expect(decideCaptureAction({ ...copy, sensitive: true })).toBe('ignore')
  expect(decideCaptureAction({ ...copy, sensitive: true, persistSensitive: true })).toBe('persist')
  expect(decideCaptureAction({ ...copy, mode: 'manual', sensitive: true })).toBe('handoff-only')
  expect(decideCaptureAction({ ...copy, mode: 'manual', pausedUntil: -1 })).toBe('ignore')
  expect(decideCaptureAction({ ...copy, mode: 'manual', pausedUntil: -1, sensitive: true, isKeep: true })).toBe(
    'persist',
  )
  expect(['smart', 'Smart', null].map(isCaptureMode)).toEqual([true, false, false])
})

test('smart mode takes back only what passed through', () => {
  const passing = {
    mode: 'smart',
    previousAt: 1_000,
    now: 2_999,
    previousType: 'text',
    nextType: 'url',
    previousCreated: true,
    previousProtected: false,
  } as const
  expect(shouldDropTransientPredecessor(passing)).toBe(true)
  for (const change of [
    { mode: 'automatic' },
    { now: 3_000 },
    { previousAt: null },
    { previousType: 'image' },
    { nextType: 'file' },
    // The address that was copied once more, the pinned one.
    { previousCreated: false },
    { previousProtected: true },
  ] as const) {
    expect(shouldDropTransientPredecessor({ ...passing, ...change })).toBe(false)
  }
})

import { expect, test } from 'vitest'
import {
  cloudRetentionPolicy,
  effectiveRetentionKey,
  legacyRetentionSetAt,
  normalizeRetentionPolicy,
  retentionPatchChanges,
  retentionResetPatch,
  sanitizeRetentionPatch,
  shouldOverwriteCloudRetention,
} from './retention.ts'

test('an unusable value never shortens the history', () => {
  expect(normalizeRetentionPolicy({ maxDays: -5, maxCount: 'many' })).toEqual({ maxDays: 0, maxCount: 5000 })
  expect(normalizeRetentionPolicy({ maxDays: 1e9, maxCount: 1e9 })).toEqual({ maxDays: 36_500, maxCount: 500_000 })
  const patch = { historyRetentionDays: Number.NaN, historyRetentionCount: 12.7, theme: 'dark' }
  expect(sanitizeRetentionPatch(patch)).toEqual({ historyRetentionCount: 12, theme: 'dark' })
})

test('keeping everything is one policy, however it is written', () => {
  expect([effectiveRetentionKey(0, 100), effectiveRetentionKey(36_500, 5000)]).toEqual(['forever', 'forever'])
  const current = { historyRetentionDays: 0, historyRetentionCount: 100 }
  expect(retentionPatchChanges(current, { historyRetentionDays: 36_500, historyRetentionCount: 5000 })).toBe(false)
  expect(retentionPatchChanges(current, { historyRetentionDays: 30 })).toBe(true)
  expect(cloudRetentionPolicy({ maxDays: 0, maxCount: 10 })).toEqual({ maxDays: 36_500, maxCount: 10 })
})

test('only a later choice of the user reaches the account', () => {
  expect(shouldOverwriteCloudRetention(1, undefined)).toBe(true)
  expect(shouldOverwriteCloudRetention(6, 5)).toBe(true)
  for (const [local, cloud] of [
    [0, 0],
    [5, 5],
    [undefined, 0],
  ])
    expect(shouldOverwriteCloudRetention(local, cloud)).toBe(false)
  expect(legacyRetentionSetAt({ historyRetentionDays: 30, historyRetentionCount: 5000 })).toBe(1)
  expect(legacyRetentionSetAt({ historyRetentionDays: 90, historyRetentionCount: 5000 })).toBeUndefined()
  expect(legacyRetentionSetAt({ historyRetentionDays: 30, historyRetentionSetAt: 7 })).toBeUndefined()
  const chosen = { historyRetentionDays: 30, historyRetentionCount: 1, historyRetentionSetAt: 7 }
  expect(retentionResetPatch({ ...chosen, theme: 'dark' } as typeof chosen)).toEqual(chosen)
})

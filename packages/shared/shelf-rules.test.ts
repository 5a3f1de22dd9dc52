import { expect, test } from 'vitest'
import { DEVICE_FILTER_PRESETS, offeredDevicePresets } from './device-filters.ts'
import { formatSasCode } from './device-linking.ts'
import { SCRAMBLE_CHARS, scrambleProgress } from './encryption-demo.ts'
import {
  clipShelfRecency,
  collectionAcceptsClipDrop,
  horizontalShelfHeight,
  insertNewestFirst,
  verticalSidebarWidth,
} from './shelf-rules.ts'

const clip = (id: string, createdAt: number, contentEventAt?: unknown) =>
  ({ id, createdAt, metadata: { contentEventAt } }) as Parameters<typeof clipShelfRecency>[0] & { id: string }

test('a clip goes ahead of its equals, moves instead of showing twice, and is last when it is oldest', () => {
  const shelf = [clip('a', 120), clip('b', 100), clip('c', 90)]
  const idsWith = (added: ReturnType<typeof clip>) =>
    insertNewestFirst(shelf, added, clipShelfRecency).map(({ id }) => id)
  expect(idsWith(clip('new', 100))).toEqual(['a', 'new', 'b', 'c'])
  expect(idsWith(clip('c', 1, 130))).toEqual(['c', 'a', 'b'])
  expect(idsWith(clip('a', 5))).toEqual(['b', 'c', 'a'])
  expect(shelf).toHaveLength(3)
})

test.each([[0], [undefined], [NaN], ['130']])('a content time of %j leaves the time of capture', (contentEventAt) => {
  expect(clipShelfRecency(clip('a', 7, contentEventAt))).toBe(7)
})

test('clips can be dropped on manual and shared collections only', () => {
  const accepting = (['system', 'smart', 'manual', 'shared'] as const).filter((kind) =>
    collectionAcceptsClipDrop({ id: 'x', kind }),
  )
  expect(accepting).toEqual(['manual', 'shared'])
  expect(collectionAcceptsClipDrop({ id: 'shared-with-me', kind: 'shared' })).toBe(false)
})

test('the shelf is as large as its cards want it', () => {
  expect([horizontalShelfHeight('large'), verticalSidebarWidth('large')]).toEqual([378, 312])
  expect([horizontalShelfHeight('medium'), verticalSidebarWidth('medium')]).toEqual([342, 268])
})

test('only kinds of devices that the account has are offered', () => {
  const labels = offeredDevicePresets(['win32', 'ios']).map(({ label }) => label)
  expect(labels).toEqual(['Windows', 'iPhone & iPad', 'Mobile', 'Apple devices', 'Computers'])
  expect(DEVICE_FILTER_PRESETS).toHaveLength(8)
})

test('a comparison code is read in two halves, anything else as it came', () => {
  expect(['012345', '12345', '1234567', '12a456'].map(formatSasCode)).toEqual(['012 345', '12345', '1234567', '12a456'])
})

test('the demonstration runs from 0 to 1', () => {
  expect([-5, 700, 9999].map((elapsed) => scrambleProgress(elapsed, 1400))).toEqual([0, 0.5, 1])
  expect(new Set(SCRAMBLE_CHARS).size).toBe(34)
})

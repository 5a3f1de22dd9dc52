import { describe, expect, test } from 'vitest'
import {
  dhashFromBgra,
  dhashFromLuma9x8,
  formatImageDhash,
  isFreshImageRecapture,
  isNearDuplicateImageHash,
  normalizeCopyCount,
  parseImageDhash,
  sampleLuma9x8,
} from './image-identity.ts'

const ZERO = formatImageDhash(0n)

describe('dHash keys', () => {
  test('the first pixel pair gives the highest bit', () => {
    const luma = new Uint8Array(72)
    luma[0] = 1
    expect(dhashFromLuma9x8(luma)).toBe('dhash:8000000000000000')
    expect(dhashFromLuma9x8(Uint8Array.from({ length: 72 }, (_, i) => 8 - (i % 9)))).toBe(`dhash:${'f'.repeat(16)}`)
  })

  test('pixels are read as blue, green, red and spread over the whole picture', () => {
    // 17 columns: every second one is taken, from the first to the last.
    const bgra = new Uint8Array(17 * 1 * 4)
    bgra.set([10, 20, 30, 255], 16 * 4)
    const luma = sampleLuma9x8(bgra, 17, 1)
    expect(luma[8]).toBe((77 * 30 + 150 * 20 + 29 * 10) >> 8)
    expect(luma[71]).toBe(luma[8])
    expect(luma[7]).toBe(0)
    expect(dhashFromBgra(Uint8Array.of(9, 9, 9, 255), 1, 1)).toBe(ZERO)
    expect(dhashFromBgra(new Uint8Array(), 0, 0)).toBe(ZERO)
  })

  test('only well-formed keys parse', () => {
    expect(parseImageDhash('dhash:00000000000000ff')).toBe(255n)
    for (const key of ['dhash:00000000000000FF', 'dhash:ff', `${ZERO}0`, `x${ZERO}`, `${ZERO}\n`, 255, null]) {
      expect(parseImageDhash(key)).toBeNull()
    }
  })

  test('up to 3 bits apart is the same picture', () => {
    expect(isNearDuplicateImageHash(ZERO, formatImageDhash(0b111n << 61n))).toBe(true)
    expect(isNearDuplicateImageHash(ZERO, formatImageDhash(0b1111n))).toBe(false)
    expect(isNearDuplicateImageHash('some hash', 'some hash')).toBe(true)
    expect(isNearDuplicateImageHash('', '')).toBe(false)
  })
})

test('a recapture is fresh for 800 ms and never from the future', () => {
  expect([200, 199, 1001, Number.NaN].map((createdAt) => isFreshImageRecapture(createdAt, 1000))).toEqual([
    true,
    false,
    false,
    false,
  ])
})

test('copy counts are whole numbers of at least 1, whatever was stored', () => {
  expect([2.9, '2.9', ' 7 '].map(normalizeCopyCount)).toEqual([2, 2, 7])
  for (const value of [0, -3, '', 'abc', undefined, null, Infinity, Number.NaN, [5], true]) {
    expect(normalizeCopyCount(value)).toBe(1)
  }
})

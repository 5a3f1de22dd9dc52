import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { computeClipHash, computeClipHashFromBytes } from './content-hash.ts'

test('a clip is known by its type and content, as text or as bytes', () => {
  expect(computeClipHash('text', '')).toBe(createHash('sha256').update('text:').digest('hex'))
  expect(computeClipHash('text', 'abc')).not.toBe(computeClipHash('code', 'abc'))
  const content = 'größer 😀'
  expect(computeClipHashFromBytes('image', new TextEncoder().encode(content))).toBe(computeClipHash('image', content))
})

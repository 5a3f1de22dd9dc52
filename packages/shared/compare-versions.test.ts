import { expect, test } from 'vitest'
import { compareVersions, versionGte } from './compare-versions.ts'

test.each([
  ['3.2.22', '3.2.3', 1],
  ['1.9', '1.10', -1],
  ['v1.2', '1.2.0', 0],
  ['1.2.0-beta.1', '1.2.0', 1],
  ['v3.2.0-beta.4', '3.2.0.3', 1],
  ['', '0', 0],
])('%s against %s', (a, b, sign) => {
  expect(Math.sign(compareVersions(a, b))).toBe(sign)
  expect(Math.sign(compareVersions(b, a))).toBe(0 - sign)
  expect([versionGte(a, b), versionGte(b, a)]).toEqual([sign >= 0, sign <= 0])
})

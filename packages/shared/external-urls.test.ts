import { expect, test } from 'vitest'
import { safeExternalUrl, urlHostMatches } from './external-urls.ts'

test.each([
  [' ht\ntps://example.com/a b\t', 'https://example.com/a%20b'],
  ['MAILTO:ann@example.com', 'MAILTO:ann@example.com'],
  ['tel:+49 30 1', 'tel:+49%2030%201'],
  ['java\u0000script:alert(1)', null],
  ['file:///etc/passwd', null],
  ['example.com', null],
  ['https:', null],
  ['https:/example.com', null],
  ['https:///example.com', null],
  [7, null],
])('%j opens as %j', (value, expected) => {
  expect(safeExternalUrl(value)).toBe(expected)
})

test.each([
  ['https://Login.example.com', true],
  [' https://login.example.com:8443/x', true],
  ['https://a.trusted.org?x', true],
  ['http://login.example.com', false],
  ['https://ann@login.example.com', false],
  ['https://login.example.com@evil.org', false],
  ['https://login.example.com.evil.org', false],
  ['https://login.example.com\\@evil.org', false],
  ['https://evil.org\\.trusted.org', false],
])('%s is one of our hosts: %s', (value, expected) => {
  expect(urlHostMatches(value, ['login.example.com'], ['.trusted.org'])).toBe(expected)
})

import { describe, expect, test } from 'vitest'
import { htmlIndicatesPasswordField, looksLikePasswordValue, looksSensitive } from './sensitive-content.ts'

// Put together at run time: scanners take whole tokens in a source file for leaked ones.
const token = (prefix: string) => `${prefix}${'a1B2'.repeat(6)}`

describe('secrets', () => {
  test.each([
    `-----BEGIN ${'RSA'} PRIVATE KEY-----`,
    `-----BEGIN ${'PRIVATE'} KEY-----`,
    ...['sk_live_', 'pk_test_', 'ghp_', 'github_pat_', 'AKIA', 'AIza', 'xoxb-', 'eyJ'].map(
      (prefix) => `use ${token(prefix)}.`,
    ),
    'ssn 078-05-1120',
    '4111 1111 1111 1111',
    'Your verification code is 123456',
    '2FA: 9876',
    'mypassword = x',
    'Tr0ub4dor&3',
    'the code: 8K7K-0000-ABCD-EFGH-JKMN',
    'recovery 8k7k 0000 abcd efgh jkmn',
    '8K7K\n0000\nABCD\nEFGH\nJKMN',
    'code=8K7K0000ABCDEFGHJKMN',
  ])('%j is sensitive', (text) => {
    expect(looksSensitive(text)).toBe(true)
  })

  test.each([
    '',
    'eyJafjalla',
    'The code of conduct, in its newest version, has 12345 words',
    'the password is secret',
    'that year 2024 when they were here',
    '00000000: 7768 6174 206e 6577 7320 616e',
    'commit 8a000b5e01c01cab57d0',
  ])('%j is not', (text) => {
    expect(looksSensitive(text)).toBe(false)
  })

  test('only the head of a long text is read', () => {
    expect(looksSensitive(`${'a '.repeat(2_000)}password: x`)).toBe(false)
    expect(htmlIndicatesPasswordField('<input type="password">'.padStart(8_010))).toBe(false)
  })

  test('how it was copied goes before what it says', () => {
    expect(looksSensitive('', { formats: ['public.utf8-plain-text', 'org.nspasteboard.ConcealedType'] })).toBe(true)
    expect(looksSensitive('', { html: '<input type=password>' })).toBe(true)
  })
})

test.each([
  ['<p><INPUT id="a" Type = "password"></p>', true],
  ["<input autocomplete='new-password'/>", true],
  ['<input data-type="password"><b type="password">', false],
  ['<input type="passwordless">', false],
])('%j shows a password field: %s', (html, shows) => {
  expect(htmlIndicatesPasswordField(html)).toBe(shows)
})

test.each([
  ['aB3$efghi', true],
  [' aB3$efghi\n', true],
  ['aB3$ efghi', false],
  ['aB3xefghi', false],
  ['aB3$efg', false],
  ['abc$efghi', false],
  ['da39a3ee5e6b4b0d3255bfef95601890afd80709', false],
  ['https://a.b/C?d=1', false],
  ['Ada1+x@example.com', false],
  ['Screen$hot1.PNG', false],
  ['Version@1.2', false],
  ['#FF8800CC', false],
  ['hsl(210,50%,40%)', false],
])('%j has the shape of a password: %s', (text, shaped) => {
  expect(looksLikePasswordValue(text)).toBe(shaped)
})

import { expect, test } from 'vitest'
import { cutText } from './cut-text.ts'

test.each([
  ['a word', 4, 'a wo'],
  ['short', 10, 'short'],
  ['ab👩‍👩‍👧cd', 5, 'ab'],
  ['e\u0301e\u0301', 3, 'e\u0301'],
  ['🇩🇪🇫🇷', 6, '🇩🇪'],
  [`${'x'.repeat(199)}😀`, 200, 'x'.repeat(199)],
])('%j is cut at %i to %j', (text, length, beginning) => {
  expect(cutText(text, length)).toBe(beginning)
})

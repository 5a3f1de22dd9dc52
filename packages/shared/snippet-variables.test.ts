import { expect, test } from 'vitest'
import { expandSnippetVariables } from './snippet-variables.ts'

const now = new Date(2024, 2, 5, 7, 8)

test.each([
  ['{isodate} {DAY}.{Month}.{year}', '2024-03-05 05.03.2024'],
  ['{datetime}', `${now.toLocaleDateString()} ${now.toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' })}`],
  ['a{cursor}b {iso-date} {name} {}', 'ab {iso-date} {name} {}'],
  ['<{clipboard}>', '<$& {year} $1>'],
])('%s expands', (body, expected) => {
  expect(expandSnippetVariables(body, { clipboardText: '$& {year} $1', now })).toBe(expected)
})

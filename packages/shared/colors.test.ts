import { expect, test } from 'vitest'
import { detectColor } from './colors.ts'

test.each([
  [' #ABC\n', '#aabbcc', 'hex'],
  ['#abcd', '#aabbcc', 'hex'],
  ['#11223344', '#112233', 'hex'],
  ['rgb(300, 0, 0)', '#ff0000', 'rgb'],
  ['RGBA(1 2 3 / 50%)', '#010203', 'rgb'],
  ['hsl(120, 100%, 50%)', '#00ff00', 'hsl'],
  ['hsl(480deg 100% 50%)', '#00ff00', 'hsl'],
  ['hsla(210, 50%, 40%, .5)', '#336699', 'hsl'],
])('%j is %s', (text, hex, format) => {
  expect(detectColor(text)).toEqual({ hex, format, raw: text.trim() })
})

test.each([
  '',
  '123456',
  '#12345',
  'red',
  'rgb(1, 2)',
  'hsl(-120, 100%, 50%)',
  'hsl(1.2.3, 4%, 5%)',
  `#abc${'x'.repeat(70)}`,
])('%j is no colour', (text) => {
  expect(detectColor(text)).toBeNull()
})

import { expect, it } from 'vitest'
import { isWithin, safeSegment } from './safe-segment.ts'

it.each([
  ['report.pdf', 'report.pdf'],
  ['a/b\\c:d*?.txt', 'a_b_c_d__.txt'],
  ['new\nline', 'new_line'],
  [' .profile ', ' .profile '],
  [' .. ', '_'],
  ['...', '_'],
  ['  ', 'file'],
  ['', 'file'],
  ['e\u0301', '\u00e9'],
])('makes of "%s" the name "%s"', (name, safe) => {
  expect(safeSegment(name, 'file')).toBe(safe)
})

it('cuts long names where file systems do, and keeps their extension', () => {
  expect(safeSegment(`${'a'.repeat(300)}.pdf`, 'file')).toBe(`${'a'.repeat(176)}.pdf`)
  const cut = safeSegment(`${'漢😀'.repeat(100)}.docx`, 'file')
  expect(Buffer.byteLength(cut)).toBeLessThanOrEqual(240)
  expect(cut).toMatch(/^(?:漢😀)+漢?\.docx$/u)
})

it('tells what lies in a folder', () => {
  expect(['/a', '/a/b', '/a/..b'].map((path) => isWithin('/a', path))).toEqual([true, true, true])
  expect(['/', '/ab', '/a/../b'].map((path) => isWithin('/a', path))).toEqual([false, false, false])
})

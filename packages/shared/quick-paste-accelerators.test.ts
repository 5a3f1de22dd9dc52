import { expect, test } from 'vitest'
import {
  parseQuickPastePrefixFromAccelerator,
  quickPasteAccelerators,
  quickPasteAcceleratorsForSlot,
  quickPasteSlotFromKey,
} from './quick-paste-accelerators.ts'

test('each slot has its digit, the tenth has 0', () => {
  expect(quickPasteAccelerators('Alt')).toEqual([...'1234567890'].map((digit) => `Alt+${digit}`))
  expect(quickPasteAcceleratorsForSlot('Control+Shift', 10)).toEqual(['Control+Shift+0', 'Control+Shift+num0'])
  expect(['1', 'num7', '0', 'num0', '10', 'num', 'a'].map(quickPasteSlotFromKey)).toEqual([
    1,
    7,
    10,
    10,
    null,
    null,
    null,
  ])
  for (const slot of [0, 11, 1.5]) expect(() => quickPasteAcceleratorsForSlot('Alt', slot)).toThrow('must be 1–10')
  expect(() => quickPasteAccelerators('')).toThrow('prefix is required')
})

test.each([
  ['Alt+Shift+3', 'Alt+Shift'],
  [' Shift+num7 ', 'Shift'],
  ['Alt+K', null],
  ['3', null],
  ['F1+3', null],
  ['alt+3', null],
  ['', null],
])('the recorded shortcut "%s" gives the prefix %j', (accelerator, expected) => {
  expect(parseQuickPastePrefixFromAccelerator(accelerator)).toBe(expected)
})

import { expect, it } from 'vitest'
import { parseAccelerator } from './accelerators.ts'

const plain = { control: false, alt: false, shift: false, meta: false }

it.each([
  ['CommandOrControl+Shift+V', { ...plain, control: true, shift: true, key: 'V' }],
  ['ctrl+shift+num1', { ...plain, control: true, shift: true, key: 'num1' }],
  ['Alt+Shift+Enter', { ...plain, alt: true, shift: true, key: 'Enter' }],
  ['Control++', { ...plain, control: true, key: '+' }],
  ['+', { ...plain, key: '+' }],
  ['Option+f12', { ...plain, alt: true, key: 'F12' }],
  ['Command+,', { ...plain, meta: true, key: ',' }],
  ['CommandOrControl', undefined],
  ['Hyper+A', undefined],
  ['Control+', undefined],
  ['', undefined],
])('reads %s', (text, accelerator) => {
  expect(parseAccelerator(text, false)).toEqual(accelerator)
})

it('takes the primary modifier of the system', () => {
  expect(parseAccelerator('CmdOrCtrl+K', true)).toEqual({ ...plain, meta: true, key: 'K' })
})

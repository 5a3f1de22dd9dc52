import { expect, it } from 'vitest'
import { emptyDataFolder } from '../../test/data-folder.ts'
import { captureReferralFromArgv, captureReferralFromUrl, getPendingReferral } from './referral.ts'

emptyDataFolder()

it.each([
  ['vellumate://invite?ref=Ab-C_12', 'abc12'],
  ['Friend2024', 'friend2024'],
  ['?ref=zzzz9&x=1', 'zzzz9'],
  ['vellumate://invite?ref=abcdefghijklmnopq', null],
  ['vellumate://open', null],
])('reads %s as %s', (link, code) => expect(captureReferralFromUrl(link)).toBe(code))

it('keeps the first code and finds it again at later launches', () => {
  expect(captureReferralFromArgv(['--hidden', 'vellumate:open'])).toBeNull()
  expect(captureReferralFromArgv(['--hidden', '--ref=x', '--ref=ab12c'])).toBe('ab12c')
  expect(captureReferralFromUrl('vellumate://invite?ref=zzzz9')).toBe('zzzz9')
  expect(getPendingReferral()).toBe('ab12c')
  expect(captureReferralFromArgv([])).toBe('ab12c')
})

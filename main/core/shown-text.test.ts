import { expect, test } from 'vitest'
import { shownText } from './shown-text.ts'

const refusal = (code: string, fields = {}) =>
  Object.assign(new Error(`${code}: as the system says it`), { code, ...fields })
const RIGHT = 'Vellumate has no permission to use “/usb/a.db”. Allow it, or choose another place.'

test.each([
  [refusal('ENOSPC'), 'There is not enough space on this disk. Free some, then try again.'],
  [refusal('SQLITE_FULL'), 'There is not enough space on this disk. Free some, then try again.'],
  [refusal('EIO'), 'The drive can’t be read. Is it still connected?'],
  [refusal('EDQUOT'), 'Your share of this disk is used up. Free some space, then try again.'],
  [refusal('EACCES', { path: '/usb/a.db.81-3.part' }), RIGHT],
  [refusal('EPERM', { path: '/home/a.db', dest: '/usb/a.db' }), RIGHT],
  [refusal('EROFS', { path: '/usb/a.db' }), 'The disk with “/usb/a.db” can only be read. Choose another place.'],
  [refusal('ENOENT', { path: '/a', dest: '/b' }), 'Vellumate can’t find “/a”. It may have been moved or deleted.'],
  [
    refusal('SQLITE_READONLY'),
    'Vellumate has no permission to use a file that it needs. Allow it, or choose another place.',
  ],
  [new Error('Wrong password.'), 'Wrong password.'],
  [new Error(''), 'It failed.'],
  ['a text', 'It failed.'],
])('%s is told in words for people', (error, text) => expect(shownText(error, 'It failed.')).toBe(text))

import { describe, expect, it } from 'vitest'
import {
  dateOfReturn,
  deletedUpTo,
  flagsOnAllDevices,
  type KnownUses,
  mayDeletionGoUp,
  mayGoUp,
  mayReplace,
  NO_NEWS,
} from './which-change-wins.ts'

const HOUR = 3_600_000
/** What the account knows of a clip that the phone copied at 1000, by its own clock and the server's. */
const there: KnownUses = {
  createdAt: 1000,
  contentEventAt: 1000,
  restoredAt: 1000,
  deletedAt: null,
  isPinned: false,
  isFavorite: false,
  flagChanges: {},
  use: 'phone 1000',
  usedAt: 1000,
}
const deleted = { ...there, deletedAt: 2000 }
/** Documents of older versions name no uses. */
const old = { ...there, use: '', usedAt: 0 }
const pinned = { ...NO_NEWS, flags: { isPinned: 'here 1500' } }
const heard = { here: { isPinned: 'here 1500' } }
const copied = { ...NO_NEWS, copy: 'here 1500' }
const plain = { updatedAt: 1000, isPinned: false, isFavorite: false }

describe('a clip that is live here goes up', () => {
  it.each([
    ['when the account has it live', plain, there, NO_NEWS, false, true],
    ['not when it was deleted there', plain, deleted, NO_NEWS, false, false],
    ['when it was copied here, whatever the clocks say', plain, { ...deleted, deletedAt: HOUR }, copied, false, true],
    ['not when the account has had this very copy', plain, { ...deleted, use: 'here 1500' }, copied, false, false],
    ['when it was pinned or restored here meanwhile', plain, deleted, pinned, false, true],
    ['not when the account has had that pin', plain, { ...deleted, flagChanges: heard }, pinned, false, false],
    [
      'when whoever deleted it did not know of its pin',
      { ...plain, isPinned: true },
      { ...deleted, isPinned: true },
      NO_NEWS,
      false,
      true,
    ],
    ['from a device that joins, by the clocks', { ...plain, updatedAt: 3000 }, deleted, NO_NEWS, true, true],
  ] as const)('%s', (_case, here, account, news, isJoining, expected) =>
    expect(mayGoUp(here, account, news, isJoining)).toBe(expected),
  )
})

describe('pin and favourite are on all devices', () => {
  const [pin, star, both, none] = [
    [true, false],
    [false, true],
    [true, true],
    [false, false],
  ] as const
  const flags = ([isPinned, isFavorite]: readonly [boolean, boolean]) => ({ isPinned, isFavorite })
  it.each([
    ['as the account has them', pin, star, {}, NO_NEWS, star],
    ['the pin as it was changed here, the favourite as it was there', pin, none, {}, pinned, pin],
    ['also when each was changed on one side', pin, star, {}, pinned, both],
    ['as another device has changed them after this one’s change', pin, star, { flagChanges: heard }, pinned, star],
    ['as they are here where the account has deleted the clip', pin, star, { deletedAt: 2000 }, NO_NEWS, pin],
  ] as const)('%s', (_case, here, account, more, news, expected) =>
    expect(flagsOnAllDevices(flags(here), { ...there, ...flags(account), ...more }, news)).toEqual(flags(expected)),
  )
})

describe('a deletion made here goes up', () => {
  it.each([
    ['when the last use was known here', { at: 5, seen: 1000, wasKept: false }, there, true],
    ['not when another device has used the clip since', { at: HOUR, seen: 999, wasKept: false }, there, false],
    [
      'when the last use was this device’s own',
      { at: 5, seen: 0, wasKept: false },
      { ...there, use: 'here 1000' },
      true,
    ],
    [
      'not when the clip was pinned elsewhere meanwhile',
      { at: 5, seen: 1000, wasKept: false },
      { ...there, isPinned: true },
      false,
    ],
    ['by the clocks where no use has a name', { at: 999, seen: 1000, wasKept: false }, old, false],
  ] as const)('%s', (_case, deletion, account, expected) =>
    expect(mayDeletionGoUp(deletion, account, 'here', HOUR)).toBe(expected),
  )
})

describe('a deletion that arrives takes', () => {
  it.each([
    ['every copy that the account has had', deleted, NO_NEWS, false, Infinity],
    ['no copy that it has not had', deleted, copied, false, -Infinity],
    ['no clip whose pin it did not know', { ...deleted, isPinned: true }, NO_NEWS, false, -Infinity],
    ['what is older than it on a device that joins', deleted, NO_NEWS, true, 2000],
  ] as const)('%s', (_case, account, news, isJoining, expected) =>
    expect(deletedUpTo(account, news, isJoining)).toBe(expected),
  )
})

it('dates what comes back after the deletion that it undoes, also by a clock that is behind', () => {
  expect(dateOfReturn(deleted, 50)).toBe(2001)
  expect(dateOfReturn({ ...there, restoredAt: 3000 }, 50)).toBe(3000)
  expect(dateOfReturn(undefined, 50)).toBe(50)
})

it('replaces a snippet by the later change, and the version that was changed also by a clock that is behind', () => {
  expect(mayReplace({ at: 2, over: 1 }, 3)).toBe(false)
  expect(mayReplace({ at: 4, over: 1 }, 3)).toBe(true)
  expect(mayReplace({ at: 2, over: 3 }, 3)).toBe(true)
})

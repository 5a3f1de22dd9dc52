import { expect, test } from 'vitest'
import { planRetentionConfirm, type RetentionLookups } from './retention-confirmation.ts'

const FOREVER = 36_500
const policy = (maxDays: number, maxCount = 5000) => ({ maxDays, maxCount })
const fails = () => Promise.reject(new Error('offline'))

type Account = Awaited<ReturnType<NonNullable<RetentionLookups['account']>>>

const plan = (next: ReturnType<typeof policy>, count: number | null, account: Account = null) =>
  planRetentionConfirm(policy(90), next, {
    preview: count === null ? fails : async () => count,
    account: async () => account,
  })

test.each([
  ['the same limits', policy(90), 12, 'unknown', null],
  ['keeping more, without an account', policy(FOREVER), 0, null, null],
  ['losing clips here', policy(30), 120, null, { count: 120, extras: ['kept'] }],
  [
    'an account that cannot be asked',
    policy(FOREVER),
    0,
    'unknown',
    { variant: 'nothingLocal', extras: ['cloudMaybe', 'kept'] },
  ],
  [
    'fewer days than the account',
    policy(30),
    0,
    policy(FOREVER),
    { variant: 'nothingLocal', extras: ['cloudTightens', 'kept'] },
  ],
  ['fewer clips than the account', policy(90, 1000), 3, policy(90), { count: 3, extras: ['cloudTightens', 'kept'] }],
  ['forever, whatever the count', policy(0, 1), 0, policy(90), null],
  [
    'clips that cannot be counted',
    policy(30),
    null,
    policy(90),
    { count: null, variant: 'countUnknown', extras: ['cloudTightens'] },
  ],
] as const)('%s', async (_case, next, count, account, expected) => {
  const found = await plan(next, count, account)
  if (expected) expect(found).toMatchObject(expected)
  else expect(found).toBeNull()
})

test('one text says it all where there is only a plain box', async () => {
  expect((await plan(policy(30), 5000, policy(90)))?.message).toBe(
    'This permanently deletes 5,000 clips from this computer. Older clips in your synced (cloud) history will be permanently deleted at the next nightly cleanup. Pinned and favorite clips are kept.\n\nKeep the new setting?',
  )
})

import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { bareDevice } from '../../../test/bare-device.ts'
import { MemoryCloud } from '../../../test/memory-cloud.ts'
import { noteSignOut, takeOverLibrary } from './last-account.ts'

let device: ReturnType<typeof bareDevice>
let now = 1_000_000

beforeEach(() => {
  device = bareDevice(new MemoryCloud())
  vi.spyOn(Date, 'now').mockImplementation(() => ++now)
})
afterEach(() => {
  device.remove()
  vi.restoreAllMocks()
})

const signOut = (userId: string) => device.on(() => noteSignOut(device.library, userId))
const syncAs = (uid: string) => device.on(() => takeOverLibrary(device.library, { uid, email: `${uid}@example.com` }))
const copy = (content: string) => device.library.upsertItem({ content })
/** The clips that may go to this account. */
const of = (userId: string) =>
  device.library
    .getAllItems()
    .filter(({ id }) => !device.library.staysHere(id, userId))
    .map(({ content }) => content)
    .toSorted()

it('tells apart what is whose also after accounts that left before their sync had begun', async () => {
  await syncAs('ann')
  copy("Ann's")
  signOut('ann')
  copy("Bob's")
  signOut('bob')
  await syncAs('bob')
  expect(of('bob')).toEqual(["Bob's"])
  signOut('bob')
  copy("Ann's second")
  signOut('ann')
  signOut('bob')
  await syncAs('ann')
  expect([of('ann'), of('bob')]).toEqual([["Ann's", "Ann's second"], ["Bob's"]])
})

it('knows whose a thing is that is dated ahead, by a clock that was wrong', async () => {
  await syncAs('ann')
  const ahead = now + 3_600_000
  device.library.upsertItem({ content: 'of tomorrow', createdAt: ahead, updatedAt: ahead })
  const snippet = { id: 's', trigger: ';s', body: '', createdAt: ahead, updatedAt: ahead }
  device.library.upsertSnippet(snippet)
  signOut('ann')
  copy("Bob's")
  await syncAs('bob')
  expect(of('bob')).toEqual(["Bob's"])
  expect(device.library.staysHere('s', 'bob')).toBe(true)
})

it('notes a sign-out that comes while the library still changes hands', async () => {
  await syncAs('ann')
  copy("Ann's")
  signOut('ann')
  const begun = syncAs('bob')
  copy("Bob's")
  signOut('bob')
  await begun
  await syncAs('ann')
  expect([of('ann'), of('bob')]).toEqual([["Ann's"], ["Bob's"]])
})

import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { SIGNED_OUT_STATE } from '../../packages/shared/sync-records.ts'
import { PIXEL, textClip } from '../../test/library-fixture.ts'
import { updateSettings } from '../core/settings-store.ts'
import { deletionHandlers } from './deletion-handlers.ts'
import { startCore, type TestCore } from '../../test/handler-fixture.ts'

let core: TestCore
beforeEach(() => void (core = startCore()))
afterEach(() => {
  vi.useRealTimers()
  core.stop()
})

const add = (content: string) => core.library.upsertItem(textClip(content))
const signIn = (cloud: Partial<TestCore['syncEngine']>) =>
  Object.assign(core.syncEngine, { getState: () => ({ ...SIGNED_OUT_STATE, enabled: true, userId: 'u' }), ...cloud })
const binned = async () => (await core.ask('trash:list')).items.map(({ id }) => id)

it('moves clips to Recently Deleted and back, and erases every copy of one for good', async () => {
  const clips = ['one', 'two', 'three'].map(add)
  const [one, two, three] = clips.map(({ id }) => id) as [string, string, string]
  expect(await core.ask('clipboard:delete', one)).toBe(true)
  expect(core.tray.refreshTrayMenu).toHaveBeenCalled()
  expect(await core.ask('clipboard:deleteMany', [two, three, 'unknown', 4])).toBe(true)
  expect((await binned()).toSorted()).toEqual([one, two, three].toSorted())

  expect(await core.ask('trash:restore', one)).toEqual({ ok: true })
  expect(core.told).toContainEqual(['all', 'clipboard:refresh'])
  // A live clip is out of reach, whatever a page asks.
  expect(await core.ask('trash:purge', one)).toEqual({ ok: true })
  expect(await core.ask('trash:purge', two)).toEqual({ ok: true })
  expect(await core.ask('trash:restore', two)).toMatchObject({ ok: false, error: expect.stringMatching('gone') })
  expect(core.library.getAllItemIds().toSorted()).toEqual([one, three].toSorted())

  expect(await core.ask('trash:restoreAll')).toEqual({ ok: true, restored: 1, failed: 0 })
  await core.ask('clipboard:delete', three)
  expect(await core.ask('trash:purgeAll')).toEqual({ ok: true, purged: [three], cloudPurgedCount: 0 })
})

it('takes what it erases out of the collections of the account, also offline', async () => {
  const deleteMembership = vi.fn()
  Object.assign(core.syncEngine, { deleteMembership })
  const trip = core.library.createCollection('Trip').id
  const [one, two, stays] = ['one', 'two', 'stays'].map(add)
  for (const { id } of [one!, two!, stays!]) core.library.addToCollection(trip, id)
  await core.ask('clipboard:deleteMany', [one!.id, two!.id])
  await core.ask('trash:purge', one!.id)
  expect(deleteMembership.mock.calls).toEqual([[trip, one!.hash]])
  await core.ask('trash:purgeAll')
  expect(deleteMembership.mock.calls.slice(1)).toEqual([[trip, two!.hash]])
})

it('deletes at the next start what could still be taken back when the program ended, and nothing else', async () => {
  const [gone, stays] = ['gone', 'stays'].map(add)
  const restart = async () => {
    deletionHandlers(core.services)
    await new Promise(setImmediate)
  }
  await core.ask('clipboard:planDelete', [gone!.id])
  expect(await binned()).toEqual([])
  await restart()
  expect(await binned()).toEqual([gone!.id])
  await core.ask('clipboard:planDelete', [stays!.id])
  await core.ask('clipboard:planDelete', [])
  await restart()
  expect(await binned()).toEqual([gone!.id])

  await core.ask('clipboard:planDelete', [stays!.id])
  await core.ask('clipboard:deleteMany', [stays!.id])
  await core.ask('trash:restoreAll')
  await restart()
  expect(await binned()).toEqual([])
})

it('clears the history once for a preview, and only while it is fresh', async () => {
  vi.useFakeTimers()
  const kept = add('kept')
  core.library.togglePin(kept.id)
  add('goes')
  const first = await core.ask('clipboard:clearHistoryPreview')
  const { token, ...preview } = await core.ask('clipboard:clearHistoryPreview')
  expect(preview).toEqual({ count: 1, localOnly: true })
  for (const wrong of [first.token, undefined, 7])
    expect(await core.ask('clipboard:clear', wrong)).toMatchObject({ ok: false, moved: 0 })
  expect(await core.ask('clipboard:clear', token)).toEqual({ ok: true, moved: 1, scope: 'this-device' })
  expect(await core.ask('clipboard:clear', token)).toMatchObject({ ok: false, error: expect.stringContaining('again') })
  expect(core.library.countActiveItems()).toBe(1)

  const late = await core.ask('clipboard:clearHistoryPreview')
  vi.advanceTimersByTime(15 * 60_000 + 1)
  expect(await core.ask('clipboard:clear', late.token)).toMatchObject({ ok: false })
})

it('takes a clip that is still awaited out of its collection', async () => {
  const { id } = core.library.createCollection('Trip')
  core.library.upsertMembershipFromCloud({ collectionId: id, hash: 'dhash:00ff', title: 'Map.pdf' })
  const [awaited] = core.library.search({ query: '', collectionId: id })
  await core.ask('clipboard:delete', awaited!.id)
  expect(core.library.search({ query: '', collectionId: id })).toEqual([])
})

it('lists a deleted content once, and none that is there again', async () => {
  const [here, everywhere, again] = ['here', 'everywhere', 'again'].map(add)
  await core.ask('clipboard:deleteMany', [here!.id, everywhere!.id, again!.id])
  add('again')
  const ofAccount = {
    ...core.library.listRecentlyDeletedLocal()[0]!,
    id: 'cloud',
    hash: everywhere!.hash,
    deletedAt: 1,
  }
  signIn({ listRecentlyDeleted: async () => [ofAccount] })
  expect(await binned()).toEqual([here!.id, 'cloud'])

  signIn({ listRecentlyDeleted: () => Promise.reject(new Error('No connection.')) })
  const answer = await core.ask('trash:list')
  expect(answer).toMatchObject({ ok: false, error: 'Showing clips on this computer only. No connection.' })
  expect(answer.items).toHaveLength(3)
})

it('gives the account back what it has lost, and keeps the bin when the account cannot be asked', async () => {
  const { id } = add('mine')
  await core.ask('clipboard:delete', id)
  const pushRestored = vi.fn(async () => {})
  signIn({ pushRestored, restoreDeletedItem: () => Promise.reject(new Error('No connection.')) })
  expect(await core.ask('trash:restore', id)).toEqual({ ok: false, error: 'No connection.' })
  expect(core.library.isTrashed(id)).toBe(true)

  const gone = Object.assign(new Error('This clip is no longer available.'), { code: 'clip-unavailable' })
  signIn({ restoreDeletedItem: () => Promise.reject(gone) })
  expect(await core.ask('trash:restore', 'nowhere')).toMatchObject({ ok: false })
  expect(await core.ask('trash:restore', id)).toEqual({ ok: true })
  expect(pushRestored).toHaveBeenCalledWith([id])

  await core.ask('clipboard:delete', id)
  signIn({ restoreAllDeleted: async () => ({ restored: 0, failed: 0 }) })
  await core.ask('trash:restoreAll')
  expect(pushRestored.mock.calls).toEqual([[[id]], [[id]]])
})

it('takes duplicate pictures out of the account as well, and always answers how many went', async () => {
  expect(await core.ask('clipboard:dedup')).toEqual({ ok: true, removed: 0 })
  updateSettings({ cloudSyncEnabled: true })
  const deleteItems = vi.spyOn(core.syncEngine, 'deleteItems')
  for (const [createdAt, id] of ['first', 'again'].entries())
    core.library.upsertItem({
      type: 'image',
      id,
      hash: id,
      content: PIXEL + id,
      createdAt,
      metadata: { dupKey: `dhash:${'0'.repeat(16)}` },
    })
  expect(await core.ask('clipboard:dedup')).toEqual({ ok: true, removed: 1 })
  expect(deleteItems).toHaveBeenCalledExactlyOnceWith([{ id: 'again', hash: 'again' }])
  expect(core.told).toContainEqual(['overlay', 'clipboard:refresh'])
})

import { expect, it, vi } from 'vitest'
import { setPendingFlags } from '../../core/pending-operations.ts'
import { MemoryCloud } from '../../../test/memory-cloud.ts'
import { putClip, syncingDevices } from '../../../test/syncing-device.ts'
import { until } from '../../../test/until.ts'

let cloud: MemoryCloud
const device = syncingDevices(() => (cloud = new MemoryCloud()))

const inCloud = () => cloud.in('users/ann/clipboard')

it('uploads the older history, clips of the same moment included, not what has just come from the cloud', async () => {
  putClip(cloud, 'theirs', { createdAt: 500, updatedAt: 500 })
  const a = device()
  for (let at = 0; at < 90; at++) a.library.upsertItem({ content: `clip ${at}`, createdAt: 1000, updatedAt: 1000 })
  await a.enable()
  await until(() => expect(inCloud()).toHaveLength(91))
  await until(() => expect(a.state().status).toBe('synced'))
  expect(cloud.fields('users/ann/clipboard/theirs')!.deviceId).toBe('phone')
})

it('goes on where a lost connection stopped it', async () => {
  const a = device()
  for (let at = 0; at < 60; at++) a.library.upsertItem({ content: `clip ${at}`, createdAt: at + 1, updatedAt: at + 1 })
  let writes = 0
  cloud.refuse = (operation, path) =>
    operation === 'write' && path.includes('/clipboard/') && ++writes > 20 ? 'unavailable' : null
  await a.enable()
  await until(() => expect(a.state().status).toBe('offline'))
  const before = inCloud().length
  a.on(a.disable)
  a.library.upsertItem({ content: 'copied meanwhile' })
  cloud.refuse = () => null
  cloud.log.length = 0
  await a.enable()
  await until(() => expect(inCloud()).toHaveLength(61))
  const written = cloud.log.filter((entry) => entry.startsWith('merge users/ann/clipboard/'))
  expect(written.length).toBeLessThanOrEqual(61 - before + 4)
})

it('catches up with what was copied while sync was off, and leaves alone what other devices deleted', async () => {
  const a = device()
  const old = a.library.upsertItem({ content: 'old', createdAt: 1000, updatedAt: 1000 })
  await a.enable()
  await a.copy('first')
  a.on(a.disable)
  const { updatedAt: copiedAgainAt } = a.library.upsertItem({ content: 'old' })
  const missed = a.library.upsertItem({ content: 'copied meanwhile' })
  const gone = a.library.upsertItem({ content: 'erased elsewhere', metadata: { deviceId: 'phone' } })
  cloud.apply([{ kind: 'set', path: `users/ann/clip_hashes/${gone.hash}`, fields: { clipId: 'x', createdAt: 1 } }])
  await a.enable()
  await until(() => expect(inCloud().map(({ id }) => id)).toContain(missed.id))
  await until(() => expect(cloud.fields(`users/ann/clipboard/${old.id}`)!.contentEventAt).toBe(copiedAgainAt))
  expect(inCloud()).toHaveLength(3)
})

it('brings an imported history to the account, also when another clip goes up meanwhile', async () => {
  const a = device()
  await a.enable()
  await a.copy('before')
  for (let at = 1; at < 60; at++) a.library.upsertItem({ content: `from a file ${at}`, createdAt: at, updatedAt: at })
  const done = a.on(() => a.context.historyUpload.uploadImported('ann'))
  await a.copy('meanwhile')
  await done
  expect(inCloud()).toHaveLength(61)
  expect(a.context.historyUpload.isCatchUpOwed()).toBe(false)
})

it('stays offline until the cloud has answered, also with nothing to send', async () => {
  const a = device()
  await a.enable()
  await until(() => expect(a.state().status).toBe('synced'))
  a.connection.isOffline = true
  a.context.published.emitState({ status: 'offline' })
  await a.on(() => a.context.historyUpload.catchUpLocalHistory('ann'))
  expect(a.state().status).toBe('offline')
  a.connection.goOnline()
  a.on(a.context.pending.tick)
  await until(() => expect(a.state().status).toBe('synced'))
})

it('leaves a copy of just now to its own push, which waits for the program that it comes from', async () => {
  const a = device()
  await a.enable()
  await until(() => expect(a.state().status).toBe('synced'))
  const clip = a.library.upsertItem({ content: 'from a password manager?' })
  a.on(() => a.context.push.noteCopy(clip))
  await a.on(() => a.context.historyUpload.catchUpLocalHistory('ann'))
  expect(inCloud()).toEqual([])
  // It never came, as when the user signed out in that moment.
  const now = Date.now()
  const clock = vi.spyOn(Date, 'now').mockReturnValue(now + 11_000)
  a.on(a.context.pending.tick)
  await until(() => expect(inCloud()).toHaveLength(1))
  clock.mockRestore()
})

it('sends a pin whose own push is lost: it would stand against the account’s for good', async () => {
  const a = device()
  await a.enable()
  const { id, hash } = await a.copy('pinned')
  a.library.togglePin(id)
  a.on(() => setPendingFlags('ann', [{ hash, flags: ['isPinned'] }], 'here 1'))
  await a.on(() => a.context.historyUpload.catchUpLocalHistory('ann'))
  await until(() => expect(cloud.fields(`users/ann/clipboard/${id}`)).toMatchObject({ isPinned: true }))
})

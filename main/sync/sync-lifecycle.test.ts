import { expect, it, vi } from 'vitest'
import { MemoryCloud } from '../../test/memory-cloud.ts'
import { syncingDevices } from '../../test/syncing-device.ts'
import { until } from '../../test/until.ts'

let cloud: MemoryCloud
const device = syncingDevices(() => (cloud = new MemoryCloud()))

it('brings a copy to the other device, its clipboard included, and a deletion as well', async () => {
  const [a, b] = [device(), device()]
  await Promise.all([a.enable(), b.enable()])
  const clip = await a.copy('hello')
  await until(() => expect(b.texts()).toEqual(['hello']))
  await until(() => expect(b.heard('remoteCopy')).toMatchObject([{ content: 'hello' }]))

  b.library.softDeleteItem(b.library.getAllItems()[0]!.id)
  await b.on(() => b.context.deletion.deleteItem(clip))
  await until(() => expect(a.texts()).toEqual([]))
  expect(a.heard('remoteDelete')).toEqual([[clip.id]])
})

it('starts once for callers at the same time, and again after it was switched off', async () => {
  const a = device()
  await Promise.all([a.enable(), a.enable()])
  const attached = cloud.listeners.size
  expect(a.state()).toMatchObject({ enabled: true, status: 'synced', error: null })
  await a.on(a.resync)
  expect(cloud.listeners.size).toBe(attached)
  a.on(a.disable)
  expect([cloud.listeners.size, a.state().enabled, a.state().status]).toEqual([0, false, 'synced'])

  const starting = a.enable()
  a.on(a.disable)
  await starting
  expect([cloud.listeners.size, a.state().enabled]).toEqual([0, false])

  void a.enable()
  a.on(a.disable)
  await a.enable()
  expect([cloud.listeners.size, a.state().enabled]).toEqual([attached, true])
})

it('seals at each start what the account still has readable, once it is encrypted', async () => {
  const a = device()
  const seal = vi.fn(async () => {})
  Object.assign(a.context.encryption, { encryptExistingPlaintextCloud: seal })
  await a.enable()
  expect(seal).not.toHaveBeenCalled()
  a.on(a.disable)
  Object.assign(a.context.held, { key: Buffer.alloc(32), keyId: 'k' })
  await a.enable()
  expect(seal).toHaveBeenCalledExactlyOnceWith('ann')
})

it('says that it is offline, and starts again by itself once the cloud answers', async () => {
  const a = device()
  a.context.encryption.isE2eeOptedOut = async () => {
    throw new Error('offline')
  }
  await a.enable()
  expect(a.state()).toMatchObject({ enabled: false, status: 'offline', error: null })
  expect(a.context.encryption.scheduleE2eeLoadRetry).toHaveBeenCalledWith('ann')
})

it('asks for a fresh sign-in once a minute at most when a start is refused', async () => {
  const a = device()
  const refresh = vi.spyOn(a.context.session, 'refreshRestoredSession')
  a.context.encryption.isE2eeOptedOut = () =>
    Promise.reject(Object.assign(new Error('no'), { code: 'unauthenticated' }))
  await a.enable()
  await a.enable()
  expect(refresh).toHaveBeenCalledTimes(1)
  expect(a.state().error).toBe("Couldn't reach your account just now. Retrying automatically.")
  await until(() => expect(a.context.encryption.scheduleE2eeLoadRetry).toHaveBeenCalledTimes(2))
})

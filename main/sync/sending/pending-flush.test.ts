import { expect, it, vi } from 'vitest'
import { MemoryCloud } from '../../../test/memory-cloud.ts'
import { syncingDevices } from '../../../test/syncing-device.ts'
import { until } from '../../../test/until.ts'
import { CloudError } from '../../cloud/cloud.ts'

let cloud: MemoryCloud
const device = syncingDevices(() => (cloud = new MemoryCloud()))

it('keeps what was copied offline, and sends it when the cloud can be reached again', async () => {
  const [a, b] = [device(), device()]
  await Promise.all([a.enable(), b.enable()])
  a.connection.isOffline = true
  const clip = await a.copy('on the train')
  expect([a.state().status, a.pendingPushes()]).toEqual(['offline', [clip.id]])
  a.connection.goOnline()
  a.on(a.context.pending.tick)
  await until(() => expect(b.texts()).toEqual(['on the train']))
  await until(() => expect(a.state().status).toBe('synced'))
  expect(a.pendingPushes()).toEqual([])
})

it('sends at once what waits when sync starts over while the last flush is still ending', async () => {
  const a = device()
  await a.enable()
  a.connection.isOffline = true
  await a.copy('on the train')
  let end = (_error: Error) => {}
  const write = vi.spyOn(a.context.push, 'writeItemToCloud')
  write.mockReturnValueOnce(new Promise((_, reject) => (end = reject)))
  a.connection.goOnline()
  a.on(a.context.pending.tick)
  await until(() => expect(write).toHaveBeenCalledOnce())
  a.on(a.context.pending.stopPendingFlushLoop)
  a.on(a.context.pending.startPendingFlushLoop)
  // Nothing comes by the clock.
  a.on(a.context.pending.stopPendingFlushLoop)
  a.on(() => end(new CloudError('unavailable', 'The connection was dropped.')))
  await until(() => expect(a.pendingPushes()).toEqual([]))
})

it('gives up a refused change with its reason, and sends the others', async () => {
  const a = device()
  await a.enable()
  a.connection.isOffline = true
  const [bad, good] = [await a.copy('bad'), await a.copy('good')]
  cloud.refuse = (operation, path) =>
    operation === 'write' && path.endsWith(`clip_hashes/${bad.hash}`) ? 'invalid-argument' : null
  a.connection.goOnline()
  await until(() => expect(a.pendingPushes()).toEqual([]))
  expect(cloud.in('users/ann/clipboard').map(({ id }) => id)).toEqual([good.id])
  expect(a.state()).toMatchObject({ status: 'error', error: expect.stringContaining('Refused') })
})

it('drops a clip that the account has refused ten times in ten minutes', async () => {
  const a = device()
  await a.enable()
  cloud.refuse = (operation) => (operation === 'write' ? 'permission-denied' : null)
  const { id } = await a.copy('never')
  const start = Date.now()
  const now = vi.spyOn(Date, 'now')
  const tryAfter = async (minutes: number) => {
    now.mockReturnValue(start + minutes * 60_000)
    await a.on(a.context.pending.flushPendingOps)
  }
  for (let minute = 0; minute < 10; minute++) await tryAfter(minute)
  expect(a.pendingPushes()).toEqual([id])
  await tryAfter(10)
  now.mockRestore()
  expect(a.pendingPushes()).toEqual([])
  expect(a.heard('skipped')).toEqual([{ id, reason: 'the cloud kept refusing it' }])
  expect(a.context.encryption.recoverFromBlockedWrite).toHaveBeenCalledTimes(11)
})

it('finishes a clear that waited, or says why the other devices keep their history', async () => {
  const a = device()
  await a.enable()
  await a.copy('kept there')
  a.on(() => a.context.historyClear.queueHistoryClear(Date.now() + 1))
  vi.spyOn(a.context.historyClear, 'retryPendingHistoryClear').mockRejectedValue(new Error('not yours'))
  await a.on(a.context.pending.flushPendingOps)
  expect(a.state()).toMatchObject({
    status: 'error',
    error: "Clear history didn't reach your other devices: not yours",
  })
  expect(a.on(() => a.context.pending.flushPendingOps())).resolves.toBeUndefined()
})

it('carries out a clear also when it was asked for while an earlier one was under way', async () => {
  const a = device()
  await a.enable()
  const { historyClear, pending } = a.context
  const [first, second] = [Date.now(), Date.now() + 1]
  const carryOut = vi.spyOn(historyClear, 'retryPendingHistoryClear')
  carryOut.mockImplementationOnce(async () => historyClear.queueHistoryClear(second))
  a.on(() => historyClear.queueHistoryClear(first))
  await a.on(pending.flushPendingOps)
  await a.on(pending.flushPendingOps)
  expect(carryOut.mock.calls).toEqual([
    ['ann', first],
    ['ann', second],
  ])
})

import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { textClip } from '../../../test/library-fixture.ts'
import { MemoryCloud, quiet } from '../../../test/memory-cloud.ts'
import { syncingDevice } from '../../../test/syncing-device.ts'
import { until } from '../../../test/until.ts'
import { bareDevice } from '../../../test/bare-device.ts'
import { getPendingHistoryClear, getPendingHistoryClearCursor } from '../../core/pending-operations.ts'
import { SERVER_TIME } from '../../cloud/cloud.ts'
import { applyClearHistory, previewClearHistory, type ClearHistoryCloud } from './clear-history.ts'
import { createCloudDeletion } from './cloud-deletion.ts'
import { createCloudHistoryClear } from './cloud-clear-history.ts'

let cloud: MemoryCloud
let device: ReturnType<typeof bareDevice>
let clear: ReturnType<typeof createCloudHistoryClear>
const path = (id: string) => `users/ann/clipboard/${id}`
const put = (id: string, fields = {}) =>
  cloud.apply([{ kind: 'set', path: path(id), fields: { id, hash: id, updatedAt: 1000, ...fields } }])
const deleted = () => cloud.in('users/ann/clipboard').filter(({ fields }) => fields.deletedAt)

beforeEach(() => {
  cloud = new MemoryCloud()
  device = bareDevice(cloud)
  Object.assign(device.context, { deletion: createCloudDeletion(device.context) })
  clear = createCloudHistoryClear(device.context)
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => device.remove())

it('marks the clips of the account, and names those that are refused or gone', async () => {
  for (let i = 0; i < 510; i++) put(`c${i}`)
  const clips = await device.on(() => clear.listClearableClips())
  expect(clips).toHaveLength(510)
  expect(clips[0]).toMatchObject({
    id: 'c0',
    hash: 'c0',
    deletedAt: null,
    isPinned: false,
    isFavorite: false,
    updatedAt: 1000,
  })
  cloud.refuse = (operation, at) => (operation === 'write' && at === path('c9') ? 'permission-denied' : null)
  cloud.apply([{ kind: 'delete', path: path('c500') }])
  const { failedIds } = await device.on(() =>
    clear.tombstoneClips(
      clips.map(({ id }) => id),
      5000,
    ),
  )
  expect(failedIds.toSorted()).toEqual(['c500', 'c9'])
  expect(deleted()).toHaveLength(508)

  device.connection.isOffline = true
  await expect(clear.tombstoneClips(['c9'], 6000)).rejects.toMatchObject({ code: 'unavailable' })
})

it('finishes a clear that could not reach the cloud, and spares what has been kept or used since', async () => {
  const here = device.library.upsertItem(textClip('live here'))
  put('old')
  put('pinned', { isPinned: true })
  put('its-twin', { hash: 'pinned' })
  put('later', { updatedAt: 9000 })
  put('restored', { restoredAt: 9000 })
  put('here', { hash: here.hash })
  device.on(() => clear.queueHistoryClear(5000))
  await device.on(() => clear.retryPendingHistoryClear('ann', 5000))
  expect(deleted()).toMatchObject([{ id: 'old', fields: { deletedAt: 5000 } }])
  expect(device.on(() => getPendingHistoryClearCursor('ann'))).toBe('old')
  device.on(() => clear.unqueueHistoryClear(4000))
  expect(device.on(() => getPendingHistoryClear('ann'))).toBe(5000)
})

it('spares what another device sends in the very moment of a clear that comes late, also while the next is planned', async () => {
  put('old')
  put('copied again')
  const { documents } = device.connection
  const { transaction } = documents
  vi.spyOn(documents, 'transaction').mockImplementationOnce(async (run) => {
    cloud.apply([{ kind: 'merge', path: path('copied again'), fields: { use: 'phone 1', usedAt: SERVER_TIME } }])
    await clear.listClearableClips()
    return transaction(run)
  })
  await device.on(() => clear.retryPendingHistoryClear('ann', 5000))
  expect(deleted()).toMatchObject([{ id: 'old' }])
})

it('brings back what the account keeps because it is pinned there, though not here', async () => {
  const { id, hash } = device.library.upsertItem(textClip('pinned elsewhere'))
  device.library.softDeleteItem(id)
  put(id, { hash, type: 'text', content: 'pinned elsewhere', createdAt: 1000, isPinned: true })
  device.on(() => clear.queueHistoryClear(5000))
  await device.on(() => clear.retryPendingHistoryClear('ann', 5000))
  expect(device.library.getAllItems()).toMatchObject([{ content: 'pinned elsewhere', isPinned: true }])
})

it('brings back what another device has used since, without the pin that it had here', async () => {
  const clip = device.library.upsertItem(textClip('pinned once'))
  device.library.togglePin(clip.id)
  device.library.softDeleteItem(clip.id)
  const { id, hash } = clip
  put(id, { hash, type: 'text', content: 'pinned once', createdAt: 1000, use: 'phone 1', usedAt: SERVER_TIME })
  device.on(() => clear.queueHistoryClear(5000))
  await device.on(() => clear.retryPendingHistoryClear('ann', 5000))
  expect(device.library.getAllItems()).toMatchObject([{ content: 'pinned once', isPinned: false }])
})

it('clears the account also when what waits was flushed while the clips were still here', async () => {
  const { hash } = device.library.upsertItem(textClip('private'))
  put('there', { hash })
  const flush = async () => {
    const at = getPendingHistoryClear('ann')!
    await clear.retryPendingHistoryClear('ann', at)
    clear.unqueueHistoryClear(at)
  }
  const account: ClearHistoryCloud = {
    isActive: () => true,
    listClips: () => clear.listClearableClips(),
    listNews: () => clear.listClearableClips({ onlyNews: true }),
    tombstone: () => flush().then(() => Promise.reject(new Error('offline'))),
    underWay: () => new Set(),
    deleteLate: () => {},
    queue: clear.queueHistoryClear,
    unqueue: clear.unqueueHistoryClear,
    isRetryable: () => true,
  }
  await device.on(async () => {
    const plan = await previewClearHistory(device.library, account)
    expect(await applyClearHistory(plan, device.library, account)).toMatchObject({ moved: 1, scope: 'pending' })
    expect(deleted()).toHaveLength(0)
    await flush()
  })
  expect(deleted()).toHaveLength(1)
})

it('leaves alone what another device copies between the account’s part and this computer’s', async () => {
  vi.spyOn(console, 'log').mockReturnValue()
  const here = syncingDevice(cloud)
  const { pull, historyClear } = here.context
  await here.enable()
  const { id } = await here.copy('copied again')
  const account: ClearHistoryCloud = {
    isActive: () => true,
    listClips: () => historyClear.listClearableClips(),
    listNews: () => historyClear.listClearableClips({ onlyNews: true }),
    async tombstone(ids, at) {
      const answer = await historyClear.tombstoneClips(ids, at)
      const fields = { deletedAt: null, use: 'phone 1', usedAt: SERVER_TIME, deviceId: 'phone', syncedAt: SERVER_TIME }
      cloud.apply([{ kind: 'merge', path: path(id), fields }])
      await quiet()
      return answer
    },
    underWay: () => new Set(),
    deleteLate: () => {},
    queue: historyClear.queueHistoryClear,
    unqueue: historyClear.unqueueHistoryClear,
    isRetryable: () => true,
  }
  const clear = async () => applyClearHistory(await previewClearHistory(here.library, account), here.library, account)
  expect(await here.on(() => pull.holdNews(clear))).toMatchObject({ ok: true, moved: 1 })
  await until(() => expect(here.texts()).toEqual(['copied again']))
  here.remove()
})

import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { textClip } from '../../../test/library-fixture.ts'
import { MemoryCloud } from '../../../test/memory-cloud.ts'
import { bareDevice } from '../../../test/bare-device.ts'
import { getPendingDeletes } from '../../core/pending-operations.ts'
import { SERVER_TIME, type CloudFields } from '../../cloud/cloud.ts'
import { createClipPush } from '../sending/clip-push.ts'
import { createCloudDeletion } from './cloud-deletion.ts'

let cloud: MemoryCloud
let device: ReturnType<typeof startDevice>

function startDevice() {
  const base = bareDevice(cloud)
  const { context, library, on } = base
  const push = createClipPush(context)
  Object.assign(context, { push, pending: { flushPendingOps: vi.fn() } })
  const deletion = createCloudDeletion(context)
  Object.assign(context, { deletion })
  return {
    ...base,
    deletion,
    async copied(text: string, more = {}) {
      const clip = library.upsertItem(textClip(text, more))
      await on(() => {
        push.noteCopy(clip)
        return push.pushItem(clip)
      })
      return clip
    },
    trash(...clips: { id: string; hash: string }[]) {
      library.softDeleteItems(clips.map(({ id }) => id))
      return on(() => deletion.deleteItems(clips))
    },
    pending: () => on(() => getPendingDeletes('ann')),
  }
}

const path = (id: string) => `users/ann/clipboard/${id}`
/** A document as another device left it. */
const put = (id: string, fields: CloudFields) =>
  cloud.apply([{ kind: 'merge', path: path(id), fields: { id, type: 'text', createdAt: 1000, ...fields } }])

beforeEach(() => {
  cloud = new MemoryCloud()
  device = startDevice()
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => device.remove())

it('deletes a content in all its documents, lists it once and restores it everywhere', async () => {
  const clip = await device.copied('twice')
  put('other', { hash: clip.hash, content: 'twice', title: 'twice' })
  const twin = device.library.duplicateItem(clip.id)!
  await device.trash(twin)
  expect(cloud.fields(path(clip.id))?.deletedAt).toBeNull() // The content is still in the library.

  await device.trash(clip)
  const { deletedAt } = cloud.fields(path(clip.id))!
  expect(cloud.fields(path('other'))?.deletedAt).toBe(deletedAt)
  expect(device.deletion.isOwnTombstone(clip.hash, deletedAt as number)).toBe(true)
  const never = device.library.upsertItem(textClip('never pushed'))
  await device.trash(never)
  expect(cloud.fields(path(never.id))).toMatchObject({ hash: never.hash, deletedAt: expect.any(Number) })
  expect(await device.deletion.listRecentlyDeleted()).toMatchObject([{ title: 'twice', sensitive: false }])

  await device.deletion.restoreDeletedItem(clip.id)
  for (const id of [clip.id, 'other'])
    expect(cloud.fields(path(id))).toMatchObject({ deletedAt: null, restoredAt: expect.any(Number) })
  expect(device.library.hasItemWithHash(clip.hash)).toBe(true)
  expect(device.told.map(([name]) => name)).toContain('remoteItem')
  // The cloud has nothing of it to give back: it goes up again, past the mark that it was deleted.
  await expect(device.deletion.restoreDeletedItem(never.id)).rejects.toMatchObject({ code: 'clip-unavailable' })
  const back = device.library.restoreDeletedItemLocal(never.id)!
  await device.on(() => device.deletion.pushRestored([never.id]))
  await device.on(() => device.context.push.pushItem(back))
  expect(cloud.fields(path(never.id))).toMatchObject({ content: 'never pushed', deletedAt: null })
})

it('deletes later what it could not delete at once, but not what was copied elsewhere since', async () => {
  const [gone, copiedAgain, back] = await Promise.all(
    ['gone', 'copied again', 'back'].map((text) => device.copied(text)),
  )
  const clips = [gone!, copiedAgain!, back!]
  device.library.togglePin(copiedAgain!.id)
  const now = Date.now()
  const clock = vi.spyOn(Date, 'now').mockReturnValue(now)
  device.connection.isOffline = true
  await device.trash(...clips)
  expect(device.pending()).toHaveLength(3)
  expect(device.context.published.get().status).toBe('offline')

  clock.mockReturnValue(now + 60_000)
  put(copiedAgain!.id, { contentEventAt: now + 30_000, isPinned: false, use: 'phone 1', usedAt: SERVER_TIME })
  device.library.restoreDeletedItemLocal(back!.id)
  device.connection.goOnline()
  await device.on(() => device.deletion.flushDeletes('ann'))
  expect(clips.map(({ id }) => cloud.fields(path(id))?.deletedAt)).toEqual([now, null, null])
  expect(device.pending()).toEqual([])
  expect(device.library.getItemByHash(copiedAgain!.hash)?.isPinned).toBe(false)

  // Before sync runs, as at the start.
  device.context.published.emitState({ enabled: false })
  await device.trash(copiedAgain!)
  expect(device.pending()).toHaveLength(1)
  clock.mockRestore()
})

it('deletes what was there before, and nothing copied since, by a wrong clock and before the history was fetched', async () => {
  cloud.clock = () => Date.now() - 3_600_000
  const [gone, copiedAgain] = [await device.copied('gone'), await device.copied('copied again')]
  put(gone.id, { use: 'phone 1', usedAt: SERVER_TIME })
  await pause(20)
  device.connection.isOffline = true
  await device.trash(gone, copiedAgain)
  await pause(20)
  put(copiedAgain.id, { use: 'phone 2', usedAt: SERVER_TIME })
  device.connection.goOnline()
  await device.on(() => device.deletion.flushDeletes('ann'))
  const isDeleted = ({ id }: { id: string }) => cloud.fields(path(id))?.deletedAt !== null
  expect([gone, copiedAgain].map(isDeleted)).toEqual([true, false])
})

it('tells the account nothing of a copy that was turned away before it was sent', async () => {
  const { library, context, deletion, on } = device
  const secret = library.upsertItem(textClip('from a password manager'))
  await on(() => {
    context.push.noteCopy(secret)
    library.softDeleteItem(secret.id)
    return deletion.takeBackItem(secret)
  })
  expect(cloud.documents.size).toBe(0)

  const sent = await device.copied('sent before its source was known')
  library.softDeleteItem(sent.id)
  await on(() => deletion.takeBackItem(sent))
  expect(cloud.fields(path(sent.id))?.deletedAt).toEqual(expect.any(Number))
})

it('deletes nothing that another device uses between the look at the account and the deletion', async () => {
  const clip = await device.copied('just now')
  let isUsed = false
  cloud.refuse = (operation, at) => {
    if (operation === 'read' && at === path(clip.id) && !isUsed) {
      isUsed = true
      put(clip.id, { use: 'phone 1', usedAt: SERVER_TIME, isPinned: true })
    }
    return null
  }
  await device.trash(clip)
  expect(isUsed).toBe(true)
  expect(cloud.fields(path(clip.id))?.deletedAt).toBeNull()
  expect(device.library.getItemByHash(clip.hash)?.isPinned).toBe(true)
})

it('restores and erases a whole bin, files included, and counts what is refused', async () => {
  for (let i = 0; i < 320; i++)
    put(`c${i}`, { hash: `h${i}`, content: 'x', createdAt: i, deletedAt: 5000 + i, updatedAt: 5000 + i })
  put('mark', { hash: 'mark', deletedAt: 1 })
  cloud.refuse = (operation, at) => (operation === 'write' && at === path('c7') ? 'permission-denied' : null)
  expect(await device.deletion.restoreAllDeleted()).toEqual({ restored: 319, failed: 1 })
  expect(cloud.fields(path('c8'))).toMatchObject({ deletedAt: null, updatedAt: 8 })
  expect(cloud.fields(path('mark'))?.deletedAt).toBe(1)

  cloud.refuse = () => null
  put('picture', { hash: 'p', type: 'image', storagePath: `${path('picture')}/content`, deletedAt: 9000 })
  cloud.objects.set(`${path('picture')}/content`, new Uint8Array(3))
  put('live', { hash: 'p', content: 'x' })
  expect(await device.deletion.purgeDeletedItem('picture')).toBe('p')
  expect([cloud.objects.size, cloud.fields(path('live'))?.content]).toEqual([0, 'x'])
  // A device that was away has still to learn of the deletion.
  expect(cloud.fields(path('picture'))).toMatchObject({
    id: 'picture',
    hash: 'p',
    deletedAt: 9000,
    erasedAt: expect.any(Number),
    updatedAt: 9000,
    deviceId: expect.any(String),
    syncedAt: expect.any(Number),
  })
  // Other devices may still have what the account knows only as deleted; they keep what has been copied again since.
  const { hash } = await device.copied('copied again')
  put('old mark', { hash, deletedAt: 1 })
  expect(await device.deletion.purgeAllDeleted()).toBe(2)
  expect(cloud.fields(path('mark'))?.erasedAt).toEqual(expect.any(Number))
  expect(cloud.fields(path('old mark'))?.erasedAt).toBeUndefined()
  expect(await device.deletion.purgeAllDeleted()).toBe(0)
  expect(await device.deletion.listRecentlyDeleted()).toEqual([])
})

import { expect, it, vi } from 'vitest'
import { MemoryCloud, quiet } from '../../../test/memory-cloud.ts'
import { putClip, putClips, syncingDevices } from '../../../test/syncing-device.ts'
import { until } from '../../../test/until.ts'

import { getDeviceId } from '../../core/device-identity.ts'
import { noteRestoredBackup } from '../../core/sync-progress.ts'

const numbered = (word: string, count: number) => Array.from({ length: count }, (_, at) => `${word}${at}`)

let cloud: MemoryCloud
const device = syncingDevices(() => (cloud = new MemoryCloud()))

it('fetches the whole history at first, from then on what is new, and keeps its place', async () => {
  for (let at = 0; at < 650; at++) putClip(cloud, `old${at}`, { updatedAt: 1000 + at, createdAt: 1000 + at })
  const a = device()
  await a.enable()
  await until(() => expect(a.cursor()).not.toBeNull())
  expect(a.library.countActiveItems()).toBe(650)
  expect(a.state().status).toBe('synced')
  expect(a.heard('remoteItem')).toEqual([])
  expect(a.heard('remoteRefresh').length).toBeLessThan(10)

  const cursor = a.cursor()!
  putClip(cloud, 'new', { createdAt: Date.now(), updatedAt: Date.now() })
  await until(() => expect(a.cursor()).toBeGreaterThan(cursor))
  expect(a.heard('remoteItem')).toMatchObject([{ id: 'new' }])
})

it('goes on with a first download that was cut off, also with what is older than the clips that came', async () => {
  cloud.clock = () => Date.now() - 3_600_000
  putClips(cloud, numbered('old', 60))
  cloud.clock = () => Date.now()
  putClips(cloud, numbered('new', 60), { updatedAt: 2000 })
  const a = device()
  // The first page comes, and nothing after it.
  cloud.refuse = (_operation, path) =>
    path === 'users/ann/clipboard' && a.library.countActiveItems() > 0 ? 'unavailable' : null
  await a.enable()
  await until(() => expect(a.state().status).toBe('offline'))
  await until(() => expect(a.heard('remoteRefresh')).toHaveLength(1))
  await quiet()
  expect(a.library.countActiveItems()).toBe(60)
  a.on(a.disable)
  cloud.refuse = () => null
  await a.enable()
  await until(() => expect(a.library.countActiveItems()).toBe(120))
})

it('goes on by itself with a first download whose connection was lost, and only once when it wakes up as well', async () => {
  putClips(cloud, numbered('old', 200))
  const a = device()
  const losses = [0, 60]
  cloud.refuse = (_operation, path) => {
    if (path !== 'users/ann/clipboard' || a.library.countActiveItems() < (losses[0] ?? Infinity)) return null
    losses.shift()
    a.connection.isOffline = true
    return 'unavailable'
  }
  await a.enable()
  for (const isWaking of [false, true]) {
    await until(() => expect(a.connection.isOffline).toBe(true))
    await quiet()
    a.connection.goOnline()
    if (isWaking) a.on(a.connectivityRestored)
  }
  await until(() => expect(a.cursor()).not.toBeNull())
  await quiet()
  expect(a.library.countActiveItems()).toBe(200)
  const completed = vi.mocked(console.log).mock.calls.filter(([text]) => /full pull complete/.test(text as string))
  expect(completed).toHaveLength(1)
})

it('misses nothing when this computer has the wrong time', async () => {
  putClip(cloud, 'before')
  const now = vi.spyOn(Date, 'now').mockImplementation(() => performance.timeOrigin + performance.now() + 3_600_000)
  const a = device()
  await a.enable()
  await until(() => expect(a.texts()).toEqual(['before']))
  now.mockRestore()
  putClip(cloud, 'after')
  await until(() => expect(a.texts().toSorted()).toEqual(['after', 'before']))
})

it('knows how wrong this computer’s clock is, also before the account has a clip', async () => {
  cloud.clock = () => Date.now() - 90_000
  const a = device()
  await a.enable()
  await until(() => expect(a.context.clockBehind / 1000).toBeCloseTo(-90, 0))
})

it('follows a deletion elsewhere of what was copied here by a clock that goes ahead', async () => {
  const a = device()
  await a.enable()
  const inAnHour = Date.now() + 3_600_000
  const { id, hash } = await a.copy('deleted', { createdAt: inAnHour, updatedAt: inAnHour })
  const again = a.library.upsertItem({ content: 'copied again since' })
  a.on(() => a.context.push.noteCopy(again))
  const deletedAt = Date.now()
  const known = { createdAt: inAnHour, deletedAt, updatedAt: deletedAt }
  putClip(cloud, id, { ...known, hash })
  putClip(cloud, 'other', { ...known, hash: again.hash })
  await until(() => expect(a.texts()).toEqual(['copied again since']))
})

it('keeps what a restored backup brought back, and fetches what came since it was made', async () => {
  const a = device()
  const { id, hash } = a.library.upsertItem({ content: 'deleted since', createdAt: 1000, updatedAt: 1000 })
  putClip(cloud, id, { hash, deletedAt: Date.now() - 5000 })
  putClip(cloud, 'came since')
  a.on(noteRestoredBackup)
  await a.enable()
  await until(() => expect(a.texts().toSorted()).toEqual(['came since', 'deleted since']))
  await until(() => expect(a.cursor()).not.toBeNull())
  expect(a.texts()).toHaveLength(2)
})

it('goes on with what came while the disk was full', async () => {
  const a = device()
  await a.enable()
  await until(() => expect(a.state().status).toBe('synced'))
  const receive = vi.spyOn(a.library, 'receiveClip')
  receive.mockRejectedValueOnce(Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' }))
  putClip(cloud, 'late')
  await until(() => expect(a.state().error).toContain('Your disk is full.'))
  await until(() => expect(a.texts()).toEqual(['late']))
  await until(() => expect(a.state()).toMatchObject({ status: 'synced', error: null }))
})

it('skips what is no clip and what it cannot open, and moves on', async () => {
  putClip(cloud, 'sealed', { enc: { content: 'x', preview: '', title: '', metadata: '' }, content: '' })
  putClip(cloud, 'broken', { createdAt: 'yesterday', metadata: 7 })
  putClip(cloud, 'good', { metadata: { paths: ['/home/ann/secret'], note: 'kept' } })
  const a = device()
  await a.enable()
  await until(() => expect(a.cursor()).not.toBeNull())
  expect(a.texts()).toEqual(['good'])
  expect(a.library.getAllItems()[0]!.metadata).toMatchObject({ note: 'kept', deviceId: 'phone' })
  expect(a.library.getAllItems()[0]!.metadata).not.toHaveProperty('paths')
})

it('keeps where a clip came from when another device only pins it', async () => {
  const [a, b] = [device(), device()]
  await Promise.all([a.enable(), b.enable()])
  const clip = await a.copy('mine', { metadata: { deviceId: 'desk', deviceName: 'Desk' } })
  await until(() => expect(b.texts()).toEqual(['mine']))
  const pinned = b.library.togglePin(b.library.getItemByHash(clip.hash)!.id)!
  // As a third device sees it: the document names the device that wrote last.
  putClip(cloud, clip.id, { ...pinned, deviceId: 'phone', deviceName: 'Phone', contentEventAt: clip.createdAt })
  await until(() => expect(a.library.getItem(clip.id)!.isPinned).toBe(true))
  expect(a.library.getItem(clip.id)!.metadata).toMatchObject({ deviceId: 'desk', deviceName: 'Desk' })
})

it.each([
  ['later', 5000, false, 1],
  ['earlier', -5000, false, 0],
  ['earlier, and pinned', -5000, true, 1],
])('a clip deleted here that another device used %s', async (_when, later, isPinned, live) => {
  const a = device()
  const { id, hash } = a.library.upsertItem({ type: 'text', content: 'back?' })
  a.library.softDeleteItem(id)
  putClip(cloud, 'theirs', { hash, content: 'back?', updatedAt: Date.now() + later, isPinned })
  await a.enable()
  await until(() => expect(a.cursor()).not.toBeNull())
  expect(a.texts()).toHaveLength(live)
})

it('sends its history up again when another device has wiped the account’s', async () => {
  const a = device()
  const day = 86_400_000
  const { id } = a.library.upsertItem({ content: 'mine', createdAt: Date.now() - day, updatedAt: Date.now() - day })
  await a.enable()
  await until(() => expect(cloud.fields(`users/ann/clipboard/${id}`)).toMatchObject({ content: 'mine' }))
  cloud.apply([
    { kind: 'delete', path: `users/ann/clipboard/${id}` },
    { kind: 'merge', path: 'users/ann/config/history', fields: { clearedAt: Date.now() } },
  ])
  await until(() => expect(cloud.fields(`users/ann/clipboard/${id}`)).toMatchObject({ content: 'mine' }))
  expect(a.texts()).toEqual(['mine'])
})

it('leaves deleted what the user deleted while it was on its way up', async () => {
  const a = device()
  await a.enable()
  const { id, hash } = await a.copy('gone at once')
  await until(() => expect(a.cursor()).not.toBeNull())
  a.library.softDeleteItem(id)
  a.connection.isOffline = true
  await a.on(() => a.context.deletion.deleteItem({ id, hash }))
  const later = Date.now() + 50
  putClip(cloud, id, {
    hash,
    content: 'gone at once',
    deviceId: a.on(getDeviceId),
    updatedAt: later,
    restoredAt: later,
  })
  a.connection.goOnline()
  a.on(a.context.pending.tick)
  await until(() => expect(cloud.fields(`users/ann/clipboard/${id}`)!.deletedAt).toBeGreaterThan(0))
  await until(() => expect(a.texts()).toEqual([]))
})

it('catches up with many changes page by page, goes on after a lost connection, and listens only to what comes then', async () => {
  putClip(cloud, 'known')
  const a = device()
  await a.enable()
  await until(() => expect(a.cursor()).not.toBeNull())
  a.on(a.disable)
  putClips(cloud, numbered('missed', 350))
  const watched = vi.spyOn(a.connection.documents, 'watchQuery')
  a.connection.isOffline = true
  await a.enable()
  await until(() => expect(a.state().status).toBe('offline'))
  a.connection.goOnline()
  await until(() => {
    a.on(a.context.pull.connectionIsBack)
    expect(a.library.countActiveItems()).toBe(351)
  })
  const listened = () => watched.mock.calls.find(([{ collection }]) => collection.endsWith('/clipboard'))
  await until(() => expect(listened()).toBeDefined())
  expect((listened()![0].where![0]![2] as { amount: number }).amount).toBeGreaterThanOrEqual(a.cursor()! - 2000)
})

it('does not keep listening to all that came in a long run', async () => {
  putClip(cloud, 'known')
  const a = device()
  const watched = vi.spyOn(a.connection.documents, 'watchQuery')
  await a.enable()
  const listens = () => watched.mock.calls.filter(([{ collection }]) => collection.endsWith('/clipboard')).length
  await until(() => expect(a.cursor()).not.toBeNull())
  await until(() => expect(a.state().status).toBe('synced'))
  putClips(cloud, numbered('live', 501))
  await until(() => expect(a.library.countActiveItems()).toBe(502))
  const before = listens()
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3000)
  putClip(cloud, 'later')
  await until(() => expect(listens()).toBeGreaterThan(before))
  putClip(cloud, 'afterwards')
  await until(() => expect(a.library.countActiveItems()).toBe(504))
})

it('leaves a clip deleted that another device deletes while the page with it is on its way here', async () => {
  putClip(cloud, 'gone')
  // Of what is as old as that, the listener tells only changes.
  cloud.clock = () => Date.now() + 10_000
  putClip(cloud, 'newest')
  const a = device()
  const { documents } = a.connection
  const { query } = documents
  vi.spyOn(documents, 'query').mockImplementation(async (asked) => {
    const page = await query(asked)
    if (asked.orderBy?.[0] !== 'updatedAt') return page
    putClip(cloud, 'gone', { deletedAt: Date.now() })
    await quiet()
    return page
  })
  await a.enable()
  await until(() => expect(a.cursor()).not.toBeNull())
  expect(a.texts()).toEqual(['newest'])
})

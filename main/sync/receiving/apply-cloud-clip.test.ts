import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type CloudFields, SERVER_TIME } from '../../cloud/cloud.ts'
import { setPendingFlags } from '../../core/pending-operations.ts'
import { textClip } from '../../../test/library-fixture.ts'
import { MemoryCloud } from '../../../test/memory-cloud.ts'
import { putClip, syncingDevice } from '../../../test/syncing-device.ts'
import { until } from '../../../test/until.ts'

let cloud: MemoryCloud
let device: ReturnType<typeof syncingDevice>

beforeEach(() => {
  for (const method of ['log', 'warn', 'info'] as const) vi.spyOn(console, method).mockReturnValue()
  cloud = new MemoryCloud()
  device = syncingDevice(cloud)
})
afterEach(() => device.remove())

it('gives the account back what another device erased just as it was used or restored here', async () => {
  await device.enable()
  const { id } = await device.copy('wanted')
  const path = `users/ann/clipboard/${id}`
  // By a clock that goes ahead.
  const deletedAt = Date.now() + 3_600_000
  cloud.apply([{ kind: 'merge', path, fields: { deletedAt, syncedAt: SERVER_TIME } }])
  await until(() => expect(device.texts()).toEqual([]))
  const { hash } = await device.copy('wanted')
  const emptied = { id, hash, deviceId: 'phone', updatedAt: 1, syncedAt: SERVER_TIME }
  for (const fields of [
    { ...emptied, deletedAt, erasedAt: deletedAt },
    { ...emptied, deletedAt: null, restoredAt: 1 },
  ]) {
    cloud.apply([{ kind: 'set', path, fields }])
    await until(() => expect(cloud.fields(path)).toMatchObject({ content: 'wanted', deletedAt: null }))
    expect(device.texts()).toEqual(['wanted'])
  }
})

it('leaves an erased clip its collections until the account takes it out: a device that has it may put it into one', async () => {
  await device.enable()
  const { id, hash } = await device.copy('erased elsewhere')
  const collection = device.library.createCollection('Mine')
  device.library.addToCollection(collection.id, id)
  const at = Date.now() + 1000
  const fields = { id, hash, deviceId: 'phone', deletedAt: at, erasedAt: at, updatedAt: at, syncedAt: SERVER_TIME }
  cloud.apply([{ kind: 'set', path: `users/ann/clipboard/${id}`, fields }])
  await until(() => expect(device.library.getItem(id)).toBeNull())
  expect(device.library.collectionIdsForHash(hash)).toEqual([collection.id])
})

it('leaves the pin behind that a clip had before it was deleted here and used again elsewhere', async () => {
  const { id, hash } = device.library.upsertItem(textClip('pinned once', { createdAt: 1000, updatedAt: 1000 }))
  device.library.togglePin(id)
  device.library.softDeleteItem(id)
  // While the device still sends its own history.
  for (let i = 0; i < 60; i++) device.library.upsertItem(textClip(`own ${i}`))
  const now = Date.now() + 1000
  putClip(cloud, id, { hash, content: 'pinned once', updatedAt: now, use: 'phone 1', usedAt: now })
  await device.enable()
  await until(() => expect(device.library.getItemByHash(hash)).toMatchObject({ isPinned: false }))
})

it('takes the pin off that a clip had here, when this device itself has restored it in the account', async () => {
  await device.enable()
  const { id, hash } = await device.copy('pinned once')
  device.library.togglePin(id)
  const change = (fields: CloudFields) =>
    cloud.apply([{ kind: 'merge', path: `users/ann/clipboard/${id}`, fields: { ...fields, syncedAt: SERVER_TIME } }])
  change({ deletedAt: Date.now() })
  await until(() => expect(device.texts()).toEqual([]))
  change({ deletedAt: null, use: 'here again', usedAt: SERVER_TIME })
  await until(() => expect(device.library.getItemByHash(hash)).toMatchObject({ isPinned: false }))
})

it('leaves a pin off that the user has just taken off here, whatever another device writes meanwhile', async () => {
  await device.enable()
  const { id, hash } = await device.copy('no longer pinned')
  device.on(() => setPendingFlags('ann', [{ hash, flags: ['isPinned'] }], 'here 1'))
  const fields = { isPinned: true, isFavorite: true, title: 'found out', deviceId: 'phone', syncedAt: SERVER_TIME }
  cloud.apply([{ kind: 'merge', path: `users/ann/clipboard/${id}`, fields }])
  await until(() => expect(device.library.getItem(id)).toMatchObject({ title: 'found out' }))
  expect(device.library.getItem(id)).toMatchObject({ isPinned: false, isFavorite: true })
})

it('keeps a pin of one device and takes a star off that another has taken off meanwhile', async () => {
  const other = syncingDevice(cloud)
  await device.enable()
  await other.enable()
  const { id, hash } = await device.copy('both')
  const flagged = (which: typeof device, flag: 'isPinned' | 'isFavorite') => {
    const clip = which.library.getItemByHash(hash)!
    const changed = flag === 'isPinned' ? which.library.togglePin(clip.id) : which.library.toggleFavorite(clip.id)
    return which.on(() => which.context.push.pushItem(changed!, { flags: [flag] }))
  }
  await flagged(device, 'isFavorite')
  await until(() => expect(other.library.getItemByHash(hash)).toMatchObject({ isFavorite: true }))
  device.connection.isOffline = true
  await flagged(device, 'isPinned')
  await flagged(other, 'isFavorite')
  device.connection.goOnline()
  await device.on(() => device.context.pending.flushPendingOps())
  const both = { isPinned: true, isFavorite: false }
  await until(() => expect(other.library.getItemByHash(hash)).toMatchObject(both))
  expect(device.library.getItemByHash(hash)).toMatchObject(both)
  expect(cloud.fields(`users/ann/clipboard/${id}`)).toMatchObject(both)
  other.remove()
})

it('formats a clip as its newest copy is, also when another device pins it without having heard of that', async () => {
  const other = syncingDevice(cloud)
  await device.enable()
  await other.enable()
  const copy = async (html?: string) => {
    const { hash } = await device.copy('Download', { metadata: { html } })
    return hash
  }
  const hash = await copy('<a href="one">')
  const htmlOf = ({ library }: typeof device) => library.getItemByHash(hash)?.metadata.html
  await until(() => expect(htmlOf(other)).toBe('<a href="one">'))
  other.connection.isOffline = true
  const pinned = other.library.togglePin(other.library.getItemByHash(hash)!.id)!
  await other.on(() => other.context.push.pushItem(pinned, { flags: ['isPinned'] }))
  await copy('<a href="two">')
  await copy()
  other.connection.goOnline()
  await other.on(() => other.context.pending.flushPendingOps())
  await until(() => expect(device.library.getItemByHash(hash)).toMatchObject({ isPinned: true }))
  await until(() => expect([device, other].map(htmlOf)).toEqual(['<a href="two">', '<a href="two">']))
  other.remove()
})

it('takes a pin off in the end that another device takes off while this one still sends its history', async () => {
  for (let at = 0; at < 200; at++)
    device.library.upsertItem(textClip(`older ${at}`, { createdAt: 1000, updatedAt: 1000 }))
  const { id } = device.library.togglePin(device.library.upsertItem(textClip('sent first')).id)!
  const path = `users/ann/clipboard/${id}`
  await device.enable()
  await until(() => expect(cloud.fields(path)).toMatchObject({ isPinned: true }))
  cloud.apply([{ kind: 'merge', path, fields: { isPinned: false, deviceId: 'phone', syncedAt: SERVER_TIME } }])
  await until(() => expect(device.library.getItem(id)).toMatchObject({ isPinned: false }))
})

it('takes no file of this computer for one that the account names', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vellumate-private-'))
  const path = join(folder, 'id_ed25519')
  writeFileSync(path, 'private words')
  await device.enable()
  putClip(cloud, 'letter', { type: 'file', content: JSON.stringify([path]), metadata: { paths: [path] } })
  await until(() => expect(device.library.getItem('letter')).not.toBeNull())
  const clip = device.library.togglePin('letter')!
  expect(clip.content).toBe('')
  await device.on(() => device.context.push.pushItem(clip, { flags: ['isPinned'] }))
  expect([...cloud.objects.keys()]).toEqual([])
  rmSync(folder, { recursive: true })
})

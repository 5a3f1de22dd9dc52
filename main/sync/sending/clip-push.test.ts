import { randomBytes } from 'node:crypto'
import { rmSync } from 'node:fs'
import Database from 'better-sqlite3'
import sharp from 'sharp'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ItemMetadata } from '../../../packages/shared/clip.ts'
import { PIXEL, textClip } from '../../../test/library-fixture.ts'
import { MemoryCloud } from '../../../test/memory-cloud.ts'
import { bareDevice } from '../../../test/bare-device.ts'
import { getPendingPushes } from '../../core/pending-operations.ts'
import { markBackfillDone } from '../../core/sync-progress.ts'
import { createClipPush } from './clip-push.ts'

let cloud: MemoryCloud
let devices: { remove(): void }[]

function device() {
  const base = bareDevice(cloud)
  const push = createClipPush(base.context)
  const { publishHandoff } = base.context.handoff
  const made = {
    ...base,
    push,
    copy: (text: string, more = {}) => base.library.upsertItem(textClip(text, more)),
    pushNow: (clip: Parameters<typeof push.pushItem>[0], options = {}) =>
      base.on(() => push.pushItem(clip, { handoff: true, ...options })),
    pending: () => base.on(() => getPendingPushes('ann')),
    /** Whether the last write was offered to the other devices' clipboards. */
    wasHandedOff: () => (publishHandoff.mock.lastCall as unknown[] | undefined)?.[2],
  }
  devices.push(made)
  return made
}

/** The account is encrypted, and the device has its key. */
function encrypt({ context }: ReturnType<typeof device>, keyId = '') {
  Object.assign(context.held, { key: randomBytes(32), keyId })
  cloud.apply([{ kind: 'set', path: 'users/ann/e2e/keywrap', fields: { keyId } }])
}

const clips = () => cloud.in('users/ann/clipboard').map(({ fields }) => fields)

beforeEach(() => {
  cloud = new MemoryCloud()
  devices = []
  for (const method of ['warn', 'info'] as const) vi.spyOn(console, method).mockReturnValue()
})
afterEach(() => devices.forEach((one) => one.remove()))

it('keeps the same content of two devices in one document, and counts real copies only', async () => {
  const [a, b] = [device(), device()]
  const first = a.copy('hello', { createdAt: 1000, updatedAt: 1000 })
  await a.pushNow(first)
  const second = b.copy('hello')
  await b.pushNow(second)
  expect(clips()).toMatchObject([
    { id: first.id, content: 'hello', copyCount: 2, createdAt: 1000, contentEventAt: second.createdAt },
  ])
  expect([a.wasHandedOff(), b.wasHandedOff()]).toEqual([true, true])

  // Pinned long after it was copied: no other device's clipboard is to hold it now.
  await b.pushNow(b.library.togglePin(second.id)!, { flags: ['isPinned'] })
  expect(clips()).toMatchObject([{ isPinned: true, copyCount: 2, contentEventAt: second.createdAt }])
  expect(b.wasHandedOff()).toBe(false)

  // The first device has not heard of the pin: what it finds out about the clip must not take it away.
  a.on(() => markBackfillDone('ann'))
  await a.pushNow({ ...first, title: 'found out' })
  expect(clips()).toMatchObject([{ isPinned: true, title: 'found out' }])
})

it('leaves a clip deleted that another device deleted after its last use, and brings back one copied since', async () => {
  const a = device()
  const clip = a.copy('secret', { createdAt: 1000, updatedAt: 1000 })
  await a.pushNow(clip)
  const path = `users/ann/clipboard/${clip.id}`
  cloud.apply([{ kind: 'merge', path, fields: { deletedAt: 2000 } }])
  await a.pushNow({ ...clip, title: 'what was found out late' })
  expect(clips()).toMatchObject([{ deletedAt: 2000, title: 'secret' }])
  await a.pushNow(a.library.bumpItem(clip.id)!)
  expect(clips()).toMatchObject([{ deletedAt: null, restoredAt: expect.any(Number) }])

  cloud.apply([{ kind: 'merge', path, fields: { deletedAt: 3000 } }])
  cloud.refuse = (operation, written) => {
    if (operation === 'write' && written === path)
      cloud.apply([{ kind: 'merge', path, fields: { deletedAt: null, isPinned: true } }])
    return null
  }
  await a.pushNow(a.library.bumpItem(clip.id)!)
  expect(clips(), 'pinned by another device that brought it back, too').toMatchObject([{ isPinned: true }])
})

it('follows a write with what changed meanwhile, but not with a clip that was deleted', async () => {
  const a = device()
  const clip = a.copy('one')
  const writes = () => cloud.log.filter((line) => line.startsWith('merge users/ann/clipboard/')).length
  const running = a.pushNow(clip)
  a.library.mergeItemMetadata(clip.id, { pageTitle: 'found out' })
  await Promise.all([running, a.pushNow(clip), a.pushNow(clip)])
  expect(clips()).toMatchObject([{ metadata: { pageTitle: 'found out' } }])
  expect(writes()).toBe(2)

  const another = a.pushNow(a.library.togglePin(clip.id)!)
  a.library.softDeleteItem(clip.id)
  await Promise.all([another, a.pushNow(clip)])
  expect(writes()).toBe(3)
  const mistake = a.copy('copied by mistake')
  const sent = a.pushNow(mistake)
  a.library.softDeleteItem(mistake.id)
  await sent
  expect(a.wasHandedOff()).toBe(false)
  expect(a.pending()).toEqual([])
})

it('keeps what could not be sent, and says how it stands', async () => {
  const a = device()
  const state = () => a.context.published.get()
  const clip = a.copy('offline')
  a.connection.isOffline = true
  await a.pushNow(clip)
  expect([state().status, a.pending()]).toEqual(['offline', [clip.id]])

  a.connection.goOnline()
  a.context.handoff.publishHandoff.mockImplementationOnce(async () =>
    a.context.published.emitState({ status: 'offline' }),
  )
  await a.pushNow(a.copy('arrives as the connection goes'))
  expect(state().status).toBe('offline')

  cloud.refuse = (operation) => (operation === 'write' ? 'permission-denied' : null)
  await a.pushNow(clip)
  expect(a.context.encryption.recoverFromBlockedWrite).toHaveBeenCalledOnce()
  expect(a.pending()).toEqual([clip.id])

  cloud.refuse = (operation) => (operation === 'write' ? 'invalid-argument' : null)
  await a.pushNow(clip)
  expect(state()).toMatchObject({ status: 'error', error: expect.stringContaining('Refused') })
  expect(a.pending()).toEqual([])

  cloud.refuse = () => null
  await a.pushNow(a.copy('x'.repeat(800_001)))
  expect(state().status).toBe('synced')
  expect(a.told).toEqual([
    ['skipped', { id: expect.any(String), reason: 'content too large to inline (800001 bytes) — kept local' }],
  ])

  await a.pushNow(a.copy('a table of a web page', { metadata: { html: '<td>'.repeat(300_000) } }))
  expect(a.told.at(-1)).toEqual(['skipped', { id: expect.any(String), reason: expect.stringContaining('too large') }])

  // Sync is on but does not run, as at the start: an older clip's pin waits for it.
  a.context.published.emitState({ enabled: false })
  const old = a.copy('old', { createdAt: 1, updatedAt: 1 })
  await a.pushNow(a.library.togglePin(old.id)!, { flags: ['isPinned'] })
  expect(a.pending()).toEqual([old.id])
})

it('says nothing of a write to an account that was signed out meanwhile', async () => {
  const a = device()
  const { context } = a
  const pushing = a.pushNow(a.copy('on its way'))
  Object.assign(context.session, { user: null })
  context.published.emitState({ status: 'offline' })
  await pushing
  expect(context.published.get().status).toBe('offline')
})

it('writes a clip also to the account that signs in while the one before still gets it', async () => {
  const a = device()
  const { session, held, handoff } = a.context
  const clip = a.copy('of both')
  let another: Promise<void> | undefined
  handoff.publishHandoff.mockImplementationOnce(async () => {
    Object.assign(session, { user: { ...session.user, uid: 'bob' } })
    Object.assign(held, { owner: 'bob' })
    another = a.push.writeItemToCloud(clip)
  })
  await a.pushNow(clip)
  await another
  expect(cloud.in('users/bob/clipboard')).toHaveLength(1)
})

it('sends what was found out later without the content, and never blanks a text', async () => {
  const a = device()
  const clip = a.copy('words')
  const patch = (metadata: ItemMetadata) => {
    a.library.mergeItemMetadata(clip.id, metadata)
    return a.on(() => a.push.patchItemMetadata(a.library.getItem(clip.id)!))
  }
  await patch({ caption: 'came before the push' })
  expect(clips()).toMatchObject([{ content: 'words', metadata: { caption: 'came before the push' } }])
  a.connection.isOffline = true
  await patch({ ocrText: 'lost on the way' })
  a.connection.goOnline()
  expect(clips()).toMatchObject([{ content: 'words' }])
  await patch({ paths: ['/home/ann'], ocrText: 'arrives' })
  expect(clips()).toMatchObject([{ content: 'words', metadata: { ocrText: 'arrives' } }])
  expect(JSON.stringify(clips())).not.toContain('/home/ann')

  const large = a.copy('x'.repeat(900_000), { metadata: { caption: 'a long one' } })
  await a.on(() => a.push.patchItemMetadata(large))
  const path = `users/ann/clipboard/${large.id}`
  expect(cloud.fields(path)).toMatchObject({
    content: '',
    metadata: { caption: 'a long one', storageSkipped: true },
  })
  // The account was encrypted since, and there is no room for the whole clip in that form.
  cloud.documents.set(path, { ...cloud.fields(path), content: 'sent while there was room' })
  encrypt(a, 'k1')
  await a.on(() => a.push.patchItemMetadata(large))
  expect(cloud.fields(path)).toMatchObject({ content: 'sent while there was room' })
})

it('writes nothing readable into an encrypted account', async () => {
  const a = device()
  const clip = a.copy('my secret', { sourceApp: 'Notes', metadata: { deviceName: 'my laptop' } })
  encrypt(a, 'k1')
  await a.pushNow(clip)
  await a.on(() => a.push.patchItemMetadata({ ...clip, metadata: { caption: 'secret too' } }, { force: true }))
  expect(clips()).toMatchObject([{ hash: clip.hash, e2eeKeyId: 'k1', metadata: {}, content: '' }])
  expect(JSON.stringify(clips())).not.toMatch(/secret|Notes|laptop/)

  const recovery = a.copy('the code', { metadata: { vellumateRecoveryCode: true } })
  await a.pushNow(recovery)
  const hasNotHeard = device()
  await hasNotHeard.pushNow(hasNotHeard.copy('another secret'))
  expect(clips()).toHaveLength(1)
  expect(hasNotHeard.pending()).toHaveLength(1)
})

it('leaves the account what is lost here', async () => {
  const one = device()
  encrypt(one)
  const { id } = one.copy('wonder')
  await one.pushNow(one.library.getItem(id)!)
  const [{ enc } = {}] = clips()
  const envelope = `enc:v1:${Buffer.alloc(40).toString('base64')}`
  const damaged = new Database(one.library.path)
  damaged.prepare('UPDATE clipboard_items SET content = ?, metadata = ?').run(envelope, envelope)
  damaged.close()
  await one.pushNow(one.library.togglePin(id)!)
  await one.on(() => one.push.patchItemMetadata(one.library.getItem(id)!, { force: true }))
  expect(clips()).toMatchObject([{ enc }])
  expect(one.pending()).toEqual([])
})

it('never joins pictures that only look alike', async () => {
  const [a, b] = [device(), device()]
  const hash = 'dhash:0000000000000000'
  const page = async (shade: number) => {
    const picture = sharp({ create: { width: 9, height: 9, channels: 3, background: { r: shade, g: 255, b: 255 } } })
    return `data:image/png;base64,${(await picture.png().toBuffer()).toString('base64')}`
  }
  for (const [on, content] of [
    [a, await page(255)],
    [b, await page(254)],
  ] as const) {
    Object.assign(on.context, { memberships: { pushMembership: vi.fn() } })
    const clip = on.library.upsertItem({ type: 'image', hash, content })
    await on.pushNow(clip)
    expect(on.library.getHashForId(clip.id)).not.toBe(hash)
  }
  expect(new Set(clips().map(({ content }) => content)).size).toBe(2)
})

it('puts a large picture beside the documents, and waits when that fails for the moment', async () => {
  const a = device()
  const noise = randomBytes(200 * 200 * 3)
  const png = await sharp(noise, { raw: { width: 200, height: 200, channels: 3 } })
    .png()
    .toBuffer()
  const content = `data:image/png;base64,${png.toString('base64')}`
  const picture = a.library.upsertItem({ type: 'image', content })
  await a.pushNow(a.library.upsertItem({ type: 'image', content: PIXEL }))
  expect(clips()).toMatchObject([{ content: PIXEL, storagePath: null }])

  const storagePath = `users/ann/clipboard/${picture.id}/content`
  cloud.refuse = (_, path) => (path === storagePath ? 'retry-limit-exceeded' : null)
  await a.pushNow(picture)
  expect([a.pending(), clips().length]).toEqual([[picture.id], 1])
  cloud.refuse = () => null
  await a.pushNow(picture)
  expect(cloud.fields(`users/ann/clipboard/${picture.id}`)).toMatchObject({
    storagePath,
    content: expect.stringMatching(/^data:image\/jpeg/),
  })
  expect(cloud.objects.has(storagePath)).toBe(true)
})

it('leaves the account its picture when the one here is gone', async () => {
  const a = device()
  const { id } = a.library.upsertItem({ type: 'image', content: PIXEL })
  await a.pushNow(a.library.getItem(id)!)
  a.library.offloadImageToDisk(id)
  rmSync(a.library.getItem(id)!.metadata.imagePath!)
  await a.pushNow(a.library.togglePin(id)!)
  expect(clips()).toMatchObject([{ content: PIXEL }])
})

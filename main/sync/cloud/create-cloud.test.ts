import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { PASSWORD, startCloud, type StandInCloud } from '../../../test/cloud/start-cloud.ts'
import { cloudTime, increment, REMOVE_FIELD, SERVER_TIME, type Cloud, type QuerySnapshot } from './cloud.ts'

let standIn: StandInCloud
let cloud: Cloud
let home: string

beforeAll(async () => {
  standIn = await startCloud()
  cloud = await standIn.client('ada@example.com')
  home = `users/${cloud.identity.user!.uid}`
})
afterAll(() => standIn.close())

describe('documents', () => {
  it('are written, merged, updated and deleted as asked', async () => {
    const { documents } = cloud
    const path = `${home}/clipboard/one`
    await documents.merge(path, {
      a: 1,
      map: { x: 1, y: [true, null, 'é'] },
      missing: undefined,
      syncedAt: SERVER_TIME,
    })
    await documents.merge(path, { map: { z: 2.5 }, a: REMOVE_FIELD, 'a.key': 'kept whole' })
    await documents.update(path, { 'map.x': increment(2), count: increment(1) })
    const document = await documents.read(path)
    expect(document).toMatchObject({ id: 'one', path })
    expect(document!.fields).toEqual({
      map: { x: 3, y: [true, null, 'é'], z: 2.5 },
      'a.key': 'kept whole',
      count: 1,
      syncedAt: expect.any(Number) as number,
    })
    expect(Math.abs(Number(document!.fields.syncedAt) - Date.now())).toBeLessThan(60_000)
    await documents.set(path, { only: 'this' })
    expect((await documents.read(path))!.fields).toEqual({ only: 'this' })
    await documents.delete(path)
    expect(await documents.read(path)).toBeNull()
    await expect(documents.update(path, { a: 1 })).rejects.toMatchObject({ code: 'not-found' })
    await expect(documents.read('users/someone-else')).rejects.toMatchObject({ code: 'permission-denied' })
    await expect(documents.merge('users/someone-else', { a: 1 })).rejects.toMatchObject({ code: 'permission-denied' })
  })

  it('are found by field, in order, and page by page', async () => {
    const { documents } = cloud
    const collection = `${home}/found`
    await documents.writeAll(
      Array.from({ length: 450 }, (_, index) => ({
        kind: 'set',
        path: `${collection}/${String(index).padStart(3, '0')}`,
        fields: { at: Math.floor(index / 2), deletedAt: index % 100 === 0 ? index : null, syncedAt: SERVER_TIME },
      })),
    )
    const ids = async (query: object) => (await documents.query({ collection, ...query })).map(({ id }) => id)
    expect(await ids({})).toHaveLength(450)
    expect(await ids({ where: [['at', '==', 7]] })).toEqual(['014', '015'])
    expect(await ids({ where: [['deletedAt', '>', 0]], orderBy: ['deletedAt', 'desc'] })).toEqual([
      '400',
      '300',
      '200',
      '100',
    ])
    expect(await ids({ orderBy: ['__name__', 'asc'], startAfter: '447' })).toEqual(['448', '449'])
    const first = await documents.query({ collection, orderBy: ['at', 'desc'], limit: 3 })
    expect(first.map(({ id }) => id)).toEqual(['449', '448', '447'])
    expect(await ids({ orderBy: ['at', 'desc'], limit: 2, startAfter: first.at(-1) })).toEqual(['446', '445'])
    expect(await ids({ where: [['syncedAt', '>', cloudTime(Date.now() + 60_000)]] })).toEqual([])
    expect(await ids({ where: [['syncedAt', '>', cloudTime(Date.now() - 60_000)]] })).toHaveLength(450)
  })

  it('tell their listeners of the changes of others, and of an end of the permission', async () => {
    const other = await standIn.client('ada@example.com')
    const collection = `${home}/watched`
    const seen: QuerySnapshot[] = []
    const failed = vi.fn()
    const since = cloudTime(Date.now() - 1000)
    const stop = cloud.documents.watchQuery(
      { collection, where: [['syncedAt', '>', since]], orderBy: ['syncedAt', 'asc'] },
      (snapshot) => seen.push(snapshot),
      failed,
    )
    await vi.waitFor(() => expect(seen).toHaveLength(1))
    expect(seen[0]).toEqual({ documents: [], changes: [], fromCache: false, hasPendingWrites: false })
    await other.documents.merge(`${collection}/x`, { title: 'from there', syncedAt: SERVER_TIME })
    await vi.waitFor(() => expect(seen.at(-1)!.changes).toMatchObject([{ kind: 'added', document: { id: 'x' } }]))
    await other.documents.delete(`${collection}/x`)
    await vi.waitFor(() => expect(seen.at(-1)!.changes).toMatchObject([{ kind: 'removed' }]))
    stop()

    cloud.documents.watchDocument('users/someone-else', () => {}, failed)
    await vi.waitFor(() => expect(failed.mock.lastCall).toMatchObject([{ code: 'permission-denied' }]))
  })

  it('keep what two devices add in transactions at once', async () => {
    const other = await standIn.client('ada@example.com')
    const path = `${home}/handoff/active`
    const add = ({ documents }: Cloud) =>
      documents.transaction(async (transaction) => {
        const seq = Number((await transaction.read(path))?.fields.seq ?? 0) + 1
        transaction.write({ kind: 'set', path, fields: { seq } })
        return seq
      })
    expect((await Promise.all([add(cloud), add(other)])).toSorted()).toEqual([1, 2])
    expect(standIn.fields(path)).toEqual({ seq: 2 })
  })
})

describe('a connection that died in sleep', () => {
  it('lives again with a new client, and what waited is told', async () => {
    const wire = await standIn.openWire()
    const device = await standIn.client('ada@example.com', { wire })
    const path = `${home}/after/sleep`
    await device.documents.merge(path, { a: 1 })
    const seen: unknown[] = []
    const failed = vi.fn()
    device.documents.watchDocument(path, ({ document }) => seen.push(document?.fields.a), failed)
    await vi.waitFor(() => expect(seen).toEqual([1]))
    wire.silence()
    const lost = device.documents.merge(path, { a: 2 })
    const unanswered = device.documents.read(path)
    await Promise.all([
      expect(lost).rejects.toMatchObject({ code: 'unavailable' }),
      expect(unanswered).rejects.toMatchObject({ code: 'unavailable' }),
      device.reconnect(),
    ])
    expect(await device.documents.read(path)).toMatchObject({ fields: { a: 1 } })
    await cloud.documents.merge(path, { a: 3 })
    await vi.waitFor(() => expect(seen.at(-1)).toBe(3))
    expect(failed).not.toHaveBeenCalled()
  })
})

describe('identity', () => {
  it.each([
    ['ada@example.com', 'wrong one', 'invalid-credential', 'signIn'],
    ['ada@example.com', PASSWORD, 'email-already-in-use', 'signUp'],
    ['new@example.com', 'short', 'weak-password', 'signUp'],
    ['nothing', PASSWORD, 'invalid-email', 'signUp'],
  ] as const)('refuses %s with “%s” as %s', async (email, password, code, operation) => {
    await expect(cloud.identity[operation](email, password)).rejects.toMatchObject({ code })
  })

  it('adopts an account by its stored credential, with its profile', async () => {
    const device = await standIn.client('first@example.com')
    const tokens: string[] = []
    ;(await standIn.client('second@example.com')).identity.onRefreshToken((token) => tokens.push(token))
    await vi.waitFor(() => expect(tokens).toHaveLength(1))
    const { uid } = standIn.accounts.find('second@example.com')!
    const users: (string | undefined)[] = []
    device.identity.onUser((user) => users.push(user?.email))
    await device.identity.adopt({ uid, email: 'second@example.com', refreshToken: tokens[0]! })
    expect(device.identity.user).toMatchObject({ uid, hasPassword: true })
    expect(users.at(-1)).toBe('second@example.com')
    await device.documents.merge(`users/${uid}`, { works: true })
  })

  it('changes the password only for who knows the old one', async () => {
    const device = await standIn.client('change@example.com')
    const { identity } = device
    await expect(identity.changePassword('not it', 'new password')).rejects.toMatchObject({
      code: 'invalid-credential',
    })
    await identity.changePassword(PASSWORD, 'new password')
    await identity.reauthenticate('new password')
    await device.documents.merge(`users/${identity.user!.uid}`, { still: 'signed in' })
  })
})

describe('objects and functions', () => {
  it('uploads small and large files, lists them at every depth and deletes them', async () => {
    const { objects } = cloud
    const folder = `${home}/clipboard/c1`
    const progress: number[] = []
    const large = Buffer.alloc(900_000, 7)
    const description = { contentType: 'application/octet-stream', metadata: { e2eeKeyId: 'k1' } }
    await objects.upload(`${folder}/content`, Buffer.from('small'), description)
    await objects.upload(`${folder}/assets/a1`, large, description, (loaded) => progress.push(loaded))
    const stored = standIn.objects.stored.get(`${folder}/assets/a1`)!
    expect(stored).toMatchObject(description)
    expect(stored.bytes.equals(large)).toBe(true)
    expect(progress.at(-1)).toBe(large.length)
    expect((await objects.list(folder)).toSorted()).toEqual([`${folder}/assets/a1`, `${folder}/content`])
    const { url, size } = await cloud.call<{ url: string; size: number }>('createDownloadUrl', {
      storagePath: `${folder}/content`,
    })
    expect([size, await (await fetch(url)).text()]).toEqual([5, 'small'])
    await objects.delete(`${folder}/content`)
    await objects.delete(`${folder}/content`)
    expect(await objects.list(folder)).toEqual([`${folder}/assets/a1`])
    await expect(cloud.call('missing')).rejects.toMatchObject({
      code: 'not-found',
      message: 'There is no such function.',
    })
  })
})

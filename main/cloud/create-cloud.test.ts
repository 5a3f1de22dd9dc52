import { readFileSync } from 'node:fs'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { until } from '../../test/until.ts'
import { PASSWORD, startCloud, type StandInCloud } from '../../test/cloud/start-cloud.ts'
import type { Cloud } from './cloud.ts'

let standIn: StandInCloud
let cloud: Cloud
let home: string

beforeAll(async () => {
  standIn = await startCloud()
  cloud = await standIn.client('ada@example.com')
  home = `users/${cloud.identity.user!.uid}`
})
afterAll(() => standIn.close())

it('refuses what belongs to another account', async () => {
  const { documents } = cloud
  const refused = { code: 'permission-denied' }
  await expect(documents.read('users/someone-else')).rejects.toMatchObject(refused)
  await expect(documents.merge('users/someone-else', { a: 1 })).rejects.toMatchObject(refused)
  const failed = vi.fn()
  documents.watchDocument('users/someone-else', () => {}, failed)
  await until(() => expect(failed.mock.lastCall).toMatchObject([refused]))
})

it('says in words for people that there is no connection', async () => {
  const wire = await standIn.openWire()
  const device = await standIn.client('ada@example.com', { wire })
  wire.refuse()
  // The client library notices after its first try.
  await until(() => expect(device.documents.read(home)).rejects.toThrow("You're offline."))
})

it.runIf(process.platform === 'linux')('asks a silent connection for signs of life', async () => {
  const wire = await standIn.openWire()
  const device = await standIn.client('ada@example.com', { wire })
  await device.documents.read(home)
  const port = Number(wire.address.split(':')[1]).toString(16).toUpperCase().padStart(4, '0')
  // Each line names the other end, the state (01 is open) and the timer that runs (02 asks for a sign of life).
  const open = readFileSync('/proc/self/net/tcp', 'utf8').matchAll(/:(\w{4}) 01 \S+ (\w{2}):/g)
  const timers = [...open].filter(([, otherEnd]) => otherEnd === port).map(([, , timer]) => timer)
  expect(timers).toContain('02')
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
    await until(() => expect(seen).toEqual([1]))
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
    await until(() => expect(seen.at(-1)).toBe(3))
    expect(failed).not.toHaveBeenCalled()
  })

  it('is not taken over by a new client while the old one is still there', async () => {
    const wire = await standIn.openWire()
    const [old, next] = [
      await standIn.client('ada@example.com', { wire }),
      await standIn.client('ada@example.com', { wire }),
    ]
    await old.documents.read(home)
    wire.silence()
    await next.documents.read(home)
  })

  it('may be let go of while calls are just starting', async () => {
    const device = await standIn.client('ada@example.com')
    await device.documents.merge(`${home}/before/sleep`, { a: 1 })
    const started = [device.documents.read(home), device.documents.merge(`${home}/before/sleep`, { a: 2 })]
    // With a transport that goes on looking for its closed connection, this process would spin here for ever.
    await device.reconnect()
    await Promise.allSettled(started)
    expect(await device.documents.read(`${home}/before/sleep`)).not.toBeNull()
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
    await until(() => expect(tokens).toHaveLength(1))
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
  it('waits half a minute for an answer on a connection that has died', async () => {
    const wire = await standIn.openWire()
    const { objects } = await standIn.client('ada@example.com', { wire })
    standIn.answerInstead = ({ pathname }) => {
      if (pathname.includes('/v0/b/')) wire.silence()
      return null
    }
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const listed = expect(objects.list(`${home}/clipboard`)).rejects.toMatchObject({ code: 'unavailable' })
    await vi.advanceTimersByTimeAsync(30_000)
    vi.useRealTimers()
    await listed
    standIn.answerInstead = () => null
  })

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

import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { encryptedAccount } from '../../test/encrypted-device.ts'
import { until } from '../../test/until.ts'

const KEYWRAP = 'users/ann/e2e/keywrap'
const LOCK = 'users/ann/e2e/setup'
let account: ReturnType<typeof encryptedAccount>

beforeAll(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
beforeEach(() => {
  account = encryptedAccount()
})
afterEach(() => account.remove())

const lockUntil = (expiresAt: number) =>
  account.cloud.apply([{ kind: 'set', path: LOCK, fields: { token: 'other', expiresAt } }])

it.each([
  ['has stopped', -1],
  ['has a clock that goes ahead', 3_600_000],
])('leaves the account to another device that is at it, and takes over from one that %s', async (_what, left) => {
  lockUntil(Date.now() + 60_000)
  const device = account.add()
  await expect(device.encryption.setupE2ee()).rejects.toThrow('already in progress')
  expect(device.context.held.key).toBeNull()
  lockUntil(Date.now() + left)
  await expect(device.encryption.setupE2ee()).resolves.toMatchObject({ recoveryCode: expect.any(String) as string })
  await expect(device.encryption.setupE2ee()).rejects.toThrow('already set up')
  expect(device.state().e2ee).toBe('unlocked')
})

it('takes everything back when the key document could not be written', async () => {
  const device = account.add()
  account.cloud.refuse = (operation, path) => (operation === 'write' && path === KEYWRAP ? 'permission-denied' : null)
  await expect(device.encryption.setupE2ee()).rejects.toThrow('Refused')
  expect(device.state()).toMatchObject({ e2ee: 'off', e2eeRecoveryCode: null })
  expect(device.context.held.key).toBeNull()
  expect(account.cloud.fields(LOCK)).toBeUndefined()
  account.cloud.refuse = () => null
  await device.enable()
  await device.becomes('unlocked', { enabled: true })
})

it.each([
  ['arrived', true],
  ['never arrived', false],
])('settles at the next start whether a key document %s whose answer was lost', async (_how, arrives) => {
  const device = account.add()
  let isCut = false
  account.cloud.refuse = (operation, path) => {
    if (operation === 'read') return isCut ? 'unavailable' : null
    if (path !== KEYWRAP) return null
    isCut = true
    device.connection.lostAnswers = 1
    return arrives ? null : 'unavailable'
  }
  await expect(device.encryption.setupE2ee()).rejects.toThrow()
  expect(device.state().e2eeRecoveryCode).toBeNull()
  const arrived = account.cloud.fields(KEYWRAP)?.keyId

  account.cloud.refuse = () => null
  device.connection.lostAnswers = 0
  await device.enable()
  await device.becomes('unlocked', { enabled: true, e2eeRecoveryCode: expect.any(String) as string })
  const { keyId } = account.cloud.fields(KEYWRAP)!
  expect(arrived === keyId).toBe(arrives)
  const second = await account.locked()
  expect(await second.encryption.unlockE2ee(device.state().e2eeRecoveryCode!)).toEqual({ ok: true })
})

it.each([
  ['reaches the cloud', null],
  ['is refused', 'permission-denied'],
])('leaves the key of a person alone who signs in before the key document of another one %s', async (_how, refusal) => {
  const device = account.add()
  const { held, session } = device.context
  const key = Buffer.alloc(32, 7)
  const keyFile = join(device.home, 'Vellumate', 'vellumate.sync-key')
  account.cloud.refuse = (operation, path) => {
    if (operation !== 'write' || path !== KEYWRAP) return null
    Object.assign(session, { user: { uid: 'bob', email: 'bob@example.com' } })
    Object.assign(held, { key, keyId: 'b', owner: 'bob' })
    writeFileSync(keyFile, 'of Bob')
    return refusal
  }
  await expect(device.encryption.setupE2ee()).rejects.toThrow()
  expect(held).toEqual({ key, keyId: 'b', owner: 'bob' })
  expect(readFileSync(keyFile, 'utf8')).toBe('of Bob')
})

it('is not set up on a guess while nobody can tell whether it was turned off', async () => {
  const device = account.add()
  account.cloud.refuse = (operation, path) =>
    operation === 'read' && path.endsWith('/disabled') ? 'unavailable' : null
  await device.enable()
  expect(device.state()).toMatchObject({ e2ee: 'off', enabled: false })
  expect(account.cloud.fields(KEYWRAP)).toBeUndefined()
})

it('holds back what is copied while it runs, until it can be sealed', async () => {
  const device = account.add()
  account.cloud.apply([{ kind: 'set', path: 'users/ann/e2e/disabled', fields: { at: 1 } }])
  await device.enable()
  await device.becomes('off', { enabled: true })
  const contents: unknown[] = []
  let copying: Promise<unknown> | undefined
  account.cloud.refuse = (operation, path) => {
    if (operation === 'write' && path === LOCK) copying ??= device.copy('wonder')
    if (operation === 'write' && path === KEYWRAP) contents.push(...account.cloud.in('users/ann/clipboard'))
    return null
  }
  await device.encryption.setupE2ee()
  await copying
  expect(contents).toEqual([])
  await until(() => expect(account.cloud.in('users/ann/clipboard')).toMatchObject([{ fields: { content: '' } }]))
  expect(account.held()).not.toContain('wonder')
})

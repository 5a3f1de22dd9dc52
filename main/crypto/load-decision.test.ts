import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { appFolders } from '../../platform/folders.ts'
import { encryptedAccount } from '../../test/encrypted-device.ts'
import { until } from '../../test/until.ts'
import { CloudError } from '../cloud/cloud.ts'
import { E2eeLockedWriteError } from './blocked-writes.ts'

const KEYWRAP = 'users/ann/e2e/keywrap'
let account: ReturnType<typeof encryptedAccount>

beforeAll(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
beforeEach(() => {
  account = encryptedAccount()
})
afterEach(() => {
  vi.useRealTimers()
  account.remove()
})

it('takes no account for readable while nobody can be asked, and asks again', async () => {
  const device = account.add()
  device.connection.isOffline = true
  await device.enable()
  expect(device.state()).toMatchObject({ e2ee: 'locked', enabled: false, status: 'error' })
  expect(device.state().error).toContain("You're offline")
  expect(device.encryption.isE2eeLoadRetryScheduled()).toBe(true)
  expect(account.cloud.log).toEqual([])
})

it('waits longer before each new start, and five minutes at most', () => {
  vi.useFakeTimers()
  const device = account.add()
  const start = vi.spyOn(device.context.engine, 'enable').mockResolvedValue()
  const waits = [5, 10, 20, 40, 80, 160, 300, 300].map((seconds) => {
    device.encryption.scheduleE2eeLoadRetry('ann')
    device.encryption.scheduleE2eeLoadRetry('ann')
    vi.advanceTimersByTime(seconds * 1000 - 1)
    const early = start.mock.calls.length
    vi.advanceTimersByTime(1)
    return start.mock.calls.length - early
  })
  expect(waits).toEqual(Array(8).fill(1))
  expect(start).toHaveBeenCalledTimes(8)
})

it('reads a key document a second time when the first answer was a refusal', async () => {
  await account.first()
  const device = account.add()
  let refusals = 1
  account.cloud.refuse = (operation, path) =>
    operation === 'read' && path === KEYWRAP && refusals-- > 0 ? 'permission-denied' : null
  await device.enable()
  expect(device.state().error).toContain('Encryption is locked on this computer. Approve it')
})

it('gives a key file that cannot be read yet three more starts before it asks other devices', async () => {
  await account.first()
  const device = account.add()
  const { data } = device.on(appFolders)
  mkdirSync(data, { recursive: true })
  writeFileSync(join(data, 'vellumate.sync-key'), Buffer.from([0, 1, 2, 3]))
  for (let i = 0; i < 3; i++) {
    await device.enable()
    expect(device.state().error).toContain("Couldn't read this computer's saved encryption key")
  }
  expect(account.cloud.in('users/ann/deviceRequests')).toEqual([])
  await device.enable()
  expect(device.state().error).toContain('Encryption is locked on this computer.')
  await until(() => expect(account.cloud.in('users/ann/deviceRequests')).toHaveLength(1))
})

it('holds uploads back for a minute after a refused one, and asks for a fresh sign-in once', async () => {
  const device = account.add()
  const refresh = vi.spyOn(device.context.session, 'refreshRestoredSession')
  device.encryption.recoverFromBlockedWrite('ann', new E2eeLockedWriteError())
  expect(device.state().error).toContain('Encryption is locked on this computer.')
  device.encryption.recoverFromBlockedWrite('ann', new CloudError('permission-denied', 'no'))
  expect(device.state().error).toContain("The cloud didn't accept this computer's upload.")
  expect(refresh).toHaveBeenCalledOnce()
  expect(device.context.blockedWritesUntil - Date.now()).toBeGreaterThan(59_000)
  await until(() => expect(device.encryption.isE2eeLoadRetryScheduled()).toBe(true))
})

it('sends at once after unlocking what was copied while it was locked', async () => {
  const { device, recoveryCode } = await account.first()
  const second = await account.locked()
  second.encryption.recoverFromBlockedWrite('ann', new E2eeLockedWriteError())
  await second.encryption.unlockE2ee(recoveryCode)
  await second.becomes('unlocked', { enabled: true })
  await second.copy('at last')
  await until(() => expect(device.texts()).toContain('at last'))
})

it('completes the key document of an early version, once the key has opened a clip', async () => {
  const { device, recoveryCode } = await account.first()
  const { keyCheck, ...early } = account.cloud.fields(KEYWRAP)!
  device.disable()
  account.cloud.apply([{ kind: 'set', path: KEYWRAP, fields: { ...early, webPasskey: { key: 'x' } } }])
  const second = await account.locked()
  expect(await second.encryption.unlockE2ee(recoveryCode)).toEqual({ ok: true })
  await second.becomes('unlocked', { enabled: true })
  expect(account.cloud.fields(KEYWRAP)).not.toHaveProperty('webPasskey')
  expect(account.cloud.fields(KEYWRAP)).not.toHaveProperty('keyCheck')
  await second.copy('wonder')
  await second.enable()
  await until(() => expect(account.cloud.fields(KEYWRAP)).toMatchObject({ keyCheck }))
  // The device that had pinned the key all along goes on with it.
  await device.enable()
  await device.becomes('unlocked', { enabled: true })
})

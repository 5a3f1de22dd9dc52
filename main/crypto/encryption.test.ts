import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { encryptedDevice } from '../../test/encrypted-device.ts'
import { MemoryCloud } from '../../test/memory-cloud.ts'
import { until } from '../../test/syncing-device.ts'

type Device = ReturnType<typeof encryptedDevice>

let cloud: MemoryCloud
let devices: Device[]

beforeAll(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
beforeEach(() => {
  cloud = new MemoryCloud()
  devices = []
})
afterEach(() => devices.forEach((device) => device.remove()))

function newDevice(): Device {
  const device = encryptedDevice(cloud)
  devices.push(device)
  return device
}

/** Everything that the cloud holds, as one text. */
const held = () => JSON.stringify([...cloud.documents])

/** The account's first device, with its recovery code. */
async function firstDevice(): Promise<{ device: Device; recoveryCode: string }> {
  const device = newDevice()
  device.context.session.sessionPassword = 'correct horse'
  device.context.encryption.isE2eeOptedOut = device.encryption.isE2eeOptedOut
  await device.enable()
  await device.becomes('unlocked')
  return { device, recoveryCode: device.state().e2eeRecoveryCode! }
}

async function lockedDevice(): Promise<Device> {
  const device = newDevice()
  await device.enable()
  await device.becomes('locked')
  return device
}

it('sets encryption up by itself on the first device, and the cloud never reads a clip', async () => {
  cloud.apply([
    { kind: 'set', path: 'users/ann/snippets/s1', fields: { id: 's1', trigger: ';wonder', body: 'wonder' } },
    { kind: 'set', path: 'users/ann/collections/g1', fields: { id: 'g1', name: 'wonders', rules: null } },
    { kind: 'set', path: 'users/ann/clipboard/c1', fields: { hash: 'h', content: 'wonder', createdAt: 5 } },
  ])
  const { device, recoveryCode } = await firstDevice()
  expect(recoveryCode).toMatch(/^(\w{4}-){4}\w{4}$/)
  await device.copy('a wonder of the world')
  await until(() => expect(device.texts()).toContain('wonder'))
  expect(held()).not.toMatch(/wonder/i)
  // The code is kept at hand, and goes nowhere.
  expect(device.texts()).toContain(recoveryCode)
  expect(held()).not.toContain(recoveryCode)
  expect(cloud.fields('users/ann/e2e/setup')).toBeUndefined()
})

it('lets a device in with the recovery code, however it is typed, and brings it every clip', async () => {
  const { device, recoveryCode } = await firstDevice()
  await device.copy('wonder')
  const second = await lockedDevice()
  expect(await second.encryption.unlockE2ee('0000-0000-0000-0000-0000')).toEqual({
    ok: false,
    error: 'Wrong recovery code',
  })
  expect(await second.encryption.unlockE2ee(recoveryCode.toLowerCase().replaceAll('-', ' '))).toEqual({ ok: true })
  await second.becomes('unlocked', { e2eePasswordOnly: false })
  await until(() => expect(second.texts()).toContain('wonder'))
})

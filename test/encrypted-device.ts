import { expect } from 'vitest'
import { createEncryption } from '../main/crypto/create-encryption.ts'
import type { Encryption } from '../main/crypto/encryption.ts'
import { MemoryCloud } from './memory-cloud.ts'
import { syncingDevice } from './syncing-device.ts'
import { until } from './until.ts'

/** One device of an account with real encryption under the sync of its clips. */
export function encryptedDevice(cloud: MemoryCloud, home?: string) {
  const device = syncingDevice(cloud, home)
  const { context, on, state } = device
  const made = on(() => createEncryption(context))
  // What a page asks, and what sync does, belongs to this device's data folder.
  const encryption = Object.fromEntries(
    Object.entries(made).map(([name, member]) => [
      name,
      typeof member === 'function'
        ? (...args: never[]) => on(() => (member as (...a: never[]) => unknown)(...args))
        : member,
    ]),
  ) as unknown as Encryption
  Object.assign(context.encryption, encryption)
  Object.assign(context.held, { key: null, keyId: '', owner: 'ann' })
  Object.assign(context, {
    engine: {
      enable: device.enable,
      disable: device.disable,
      stopListening: device.stopListening,
      flushPendingOps: () => on(context.pending.flushPendingOps),
    },
  })
  return {
    ...device,
    encryption,
    /** Until the device has come to this state; it says so to the user. */
    becomes: (e2ee: 'off' | 'locked' | 'unlocked', more: object = {}) =>
      until(() => expect(state()).toMatchObject({ e2ee, ...more })),
  }
}

export type EncryptedDevice = ReturnType<typeof encryptedDevice>

/** The devices of one account that a test makes; `remove` ends all of them. */
export function encryptedAccount() {
  const cloud = new MemoryCloud()
  const devices: EncryptedDevice[] = []
  /** With the `home` of an earlier device it is that one's next run. */
  function add(home?: string): EncryptedDevice {
    const device = encryptedDevice(cloud, home)
    devices.push(device)
    return device
  }
  return {
    cloud,
    add,
    /** Everything that the cloud holds, as one text. */
    held: () => JSON.stringify([...cloud.documents]),
    /** The account's first device, which sets encryption up by itself. */
    async first() {
      const device = add()
      device.context.session.sessionPassword = 'correct horse'
      await device.enable()
      await device.becomes('unlocked')
      return { device, recoveryCode: device.state().e2eeRecoveryCode! }
    },
    async locked() {
      const device = add()
      await device.enable()
      await device.becomes('locked')
      return device
    },
    remove: () => devices.forEach((device) => device.remove()),
  }
}

/** The request of another device, as the one with the key shows it. */
export async function approvalAt(device: EncryptedDevice, approval: string) {
  await until(() => expect(device.state().pendingDeviceApprovals).toMatchObject([{ approval }]))
  return device.state().pendingDeviceApprovals[0]!
}

/** Up to the question on the asking device whether the codes were the same. */
export async function compareCodes(granting: EncryptedDevice, asking: EncryptedDevice): Promise<void> {
  const { id } = await approvalAt(granting, 'review')
  expect(await granting.encryption.reviewDeviceRequest(id)).toEqual({ ok: true })
  const { code } = await approvalAt(granting, 'ready')
  await until(() => expect(asking.state().handoffCode).toBe(code))
  expect(await granting.encryption.approveDeviceRequest(id, code!)).toEqual({ ok: true })
  await until(() => expect(asking.state().handoffConfirm).toEqual({ code }))
}

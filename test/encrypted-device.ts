import { expect } from 'vitest'
import { clearBackfill } from '../main/core/sync-progress.ts'
import { createEncryption } from '../main/crypto/create-encryption.ts'
import type { Encryption } from '../main/crypto/encryption.ts'
import type { MemoryCloud } from './memory-cloud.ts'
import { syncingDevice, until } from './syncing-device.ts'

/** One device of an account with real encryption under the sync of its clips. */
export function encryptedDevice(cloud: MemoryCloud) {
  const device = syncingDevice(cloud)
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
      clearCloudHistory: () => on(() => context.historyClear.clearCloudHistory()),
      resetBackfill: () => on(clearBackfill),
    },
    files: { forgetAllFiles: async () => {} },
  })
  return {
    ...device,
    encryption,
    /** Until the device has come to this state; it says so to the user. */
    becomes: (e2ee: 'off' | 'locked' | 'unlocked', more: object = {}) =>
      until(() => expect(state()).toMatchObject({ e2ee, ...more })),
  }
}

import { createHash } from 'node:crypto'
import { hostname } from 'node:os'
import { appFolders } from '../../platform/folders.ts'
import { PersistedStore } from './persisted-store.ts'

const store = new PersistedStore<{ sync: { deviceId?: string } }>('sync-device', { sync: {} })

/** This device among the user's own: made once, and kept when the host gets another name. */
export function getDeviceId(): string {
  const known = store.read().sync.deviceId
  if (typeof known === 'string' && known) return known
  const deviceId = createHash('sha256').update(`${hostname()}-${appFolders().data}`).digest('hex').slice(0, 16)
  try {
    store.update({ sync: { deviceId } })
  } catch (error) {
    console.warn('[stores] the device id could not be kept:', error)
  }
  return deviceId
}

/** "studio (linux)" */
export function getDeviceName(): string {
  return `${hostname()} (${process.platform})`
}

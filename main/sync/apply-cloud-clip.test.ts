import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { MemoryCloud } from '../../test/memory-cloud.ts'
import { syncingDevice } from '../../test/syncing-device.ts'
import { until } from '../../test/until.ts'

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
  const clip = await device.copy('wanted')
  const path = `users/ann/clipboard/${clip.id}`
  const emptied = { id: clip.id, hash: clip.hash, deviceId: 'phone', updatedAt: 1, syncedAt: Date.now() }
  for (const fields of [
    { ...emptied, deletedAt: clip.updatedAt - 3_600_000 },
    { ...emptied, deletedAt: null, restoredAt: 1, syncedAt: Date.now() + 1 },
  ]) {
    cloud.apply([{ kind: 'set', path, fields }])
    await until(() => expect(cloud.fields(path)).toMatchObject({ content: 'wanted', deletedAt: null }))
    expect(device.texts()).toEqual(['wanted'])
  }
})

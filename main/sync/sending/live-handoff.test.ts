import { expect, it } from 'vitest'
import { E2EE_RECOVERY_CLIP } from '../../../packages/shared/recovery-clip.ts'
import { MemoryCloud } from '../../../test/memory-cloud.ts'
import { syncingDevices } from '../../../test/syncing-device.ts'
import { until } from '../../../test/until.ts'

let cloud: MemoryCloud
const device = syncingDevices(() => (cloud = new MemoryCloud()))

const event = () => cloud.fields('users/ann/handoff/active')!

it('hands on only what happens while it listens, each copy once', async () => {
  const [a, b] = [device(), device()]
  await a.enable()
  await a.copy('before')
  await until(() => expect(event()).toMatchObject({ seq: 1 }))
  await b.enable()
  await until(() => expect(b.texts()).toEqual(['before']))
  await a.copy('now')
  await until(() => expect(b.heard('remoteCopy')).toMatchObject([{ content: 'now' }]))
  expect(a.heard('remoteCopy')).toEqual([])
  await b.on(b.resync)
  await until(() => expect(b.state().status).toBe('synced'))
  expect(b.heard('remoteCopy')).toHaveLength(1)
})

it('tells nobody of a late copy or the recovery code, nor in the clear where the account is encrypted', async () => {
  const a = device()
  await a.enable()
  const clip = a.library.upsertItem({ content: 'late' })
  const publish = (capturedAt: number) => a.on(() => a.context.handoff.publishHandoff(clip, clip.id, true, capturedAt))
  await publish(Date.now() - 31_000)
  a.context.encryption.accountRequiresEncryption = () => true
  await publish(Date.now())
  expect(event()).toBeUndefined()
  a.context.held.key = Buffer.alloc(32)
  await publish(Date.now())
  expect(event()).toMatchObject({ deviceName: '', e2eeKeyId: 'legacy', seq: 1 })
  const code = a.library.upsertItem({ ...E2EE_RECOVERY_CLIP, content: 'K7QD' })
  await a.on(() => a.context.handoff.publishHandoff(code, code.id, true, Date.now()))
  expect(event()).toMatchObject({ seq: 1 })
})

it('offers an old clip that is copied again from the history, without counting it as a new one', async () => {
  const [a, b] = [device(), device()]
  await Promise.all([a.enable(), b.enable()])
  const clip = await a.copy('again')
  await until(() => expect(b.heard('remoteCopy')).toHaveLength(1))
  await a.on(() => a.context.handoff.publishCopyEvent(clip))
  await until(() => expect(b.heard('remoteCopy')).toHaveLength(2))
  expect(cloud.fields(`users/ann/clipboard/${clip.id}`)!.copyCount).toBe(1)
})

import { expect, it } from 'vitest'
import { MemoryCloud, quiet } from '../../../test/memory-cloud.ts'
import { putClip, putClips, syncingDevices } from '../../../test/syncing-device.ts'
import { until } from '../../../test/until.ts'
import { getWipeSeen, setWipeSeen } from '../../core/sync-progress.ts'

let cloud: MemoryCloud
const device = syncingDevices(() => (cloud = new MemoryCloud()))
const wipeFrom = ({ on, context }: ReturnType<typeof device>) => on(() => context.historyWipe.wipeCloudHistory(null))

it('wipes what is sealed in the account and tells the other devices, but not this one', async () => {
  const sealed = Array.from({ length: 410 }, (_, at) => `sealed ${at}`)
  putClips(cloud, sealed, { enc: { content: '', preview: '', title: '', metadata: '' } })
  putClip(cloud, 'gone', { deletedAt: 2000 })
  putClip(cloud, 'readable')
  const a = device()
  const files = ['live', 'deleted'].map((name) =>
    a.library.upsertItem({ type: 'file', content: `["/${name}"]`, metadata: { files: [{ name }] } }),
  )
  a.library.softDeleteItem(files[1]!.id)
  await wipeFrom(a)
  // A device that was away must not send up again what was deleted.
  expect(cloud.in('users/ann/clipboard')).toMatchObject([
    { id: 'gone', fields: { hash: 'gone', deletedAt: 2000 } },
    { id: 'readable', fields: { hash: 'readable' } },
  ])
  expect(cloud.fields('users/ann/clipboard/gone')).not.toHaveProperty('content')
  const { clearedAt } = cloud.fields('users/ann/config/history')!
  expect(a.on(() => getWipeSeen('ann'))).toBe(clearedAt)
  const ahead = Date.now() + 3_600_000
  a.on(() => setWipeSeen('ann', ahead))
  await wipeFrom(a)
  expect(cloud.fields('users/ann/config/history')!.clearedAt).toBeGreaterThan(ahead)
  await a.on(() => a.context.historyWipe.sendAllAgain('ann'))
  for (const { id } of files) expect(a.library.getItem(id)!.metadata.files).toBeUndefined()
})

it('leaves a clip deleted that a device still has which wipes the history before it hears of that, whatever its clock says', async () => {
  const [a, b] = [device(), device()]
  await a.enable()
  await b.enable()
  const inAnHour = Date.now() + 3_600_000
  const { id, hash } = await a.copy('deleted', { createdAt: inAnHour, updatedAt: inAnHour })
  await a.copy('stays')
  await until(() => expect(b.texts().toSorted()).toEqual(['deleted', 'stays']))
  a.on(a.disable)
  b.library.softDeleteItem(id)
  await b.on(() => b.context.deletion.deleteItem({ id, hash }))
  await a.on(() => a.context.historyWipe.sendAllAgain('ann'))
  await wipeFrom(a)
  await a.enable()
  await until(() => expect(a.texts()).toEqual(['stays']))
  await quiet()
  expect([a, b].map((one) => one.texts())).toEqual([['stays'], ['stays']])
  expect(cloud.fields(`users/ann/clipboard/${id}`)!.deletedAt).toBeGreaterThan(0)
})

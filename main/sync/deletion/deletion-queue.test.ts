import { expect, it, vi } from 'vitest'
import { MemoryCloud, quiet } from '../../../test/memory-cloud.ts'
import { syncingDevices } from '../../../test/syncing-device.ts'
import { until } from '../../../test/until.ts'
import { CloudError } from '../../cloud/cloud.ts'

const device = syncingDevices(() => new MemoryCloud())

type Device = ReturnType<typeof device>

/** As Recently Deleted asks for it. */
const restore = {
  async one({ context: { deletion }, library }: Device, id: string) {
    await expect(deletion.restoreDeletedItem(id)).rejects.toMatchObject({ code: 'clip-unavailable' })
    library.restoreDeletedItemLocal(id)
    void deletion.pushRestored([id])
  },
  async all({ context: { deletion }, library }: Device) {
    await deletion.restoreAllDeleted()
    void deletion.pushRestored(await library.restoreAllTrashedLocal())
  },
}

it.each([
  ['one', 'before it reaches the account'],
  ['one', 'after it has reached the account'],
  ['one', 'before it reaches the account, and then fails'],
  ['one', 'after it has reached the account, and then fails'],
  ['all', 'before it reaches the account'],
  ['all', 'after it has reached the account'],
] as const)('restores %s at once whose deletion hangs %s, on all devices', async (which, moment) => {
  const [laptop, phone] = [device(), device()]
  await Promise.all([laptop.enable(), phone.enable()])
  const clip = await laptop.copy('wanted again')
  await until(() => expect(phone.texts()).toEqual(['wanted again']))

  const { documents } = laptop.connection
  const { transaction } = documents
  let goOn = () => {}
  const silence = new Promise<void>((resolve) => (goOn = resolve))
  const hanging = vi.spyOn(documents, 'transaction').mockImplementationOnce(async (run) => {
    const answer = moment.startsWith('after') && (await transaction(run))
    await silence
    if (moment.endsWith('fails')) throw new CloudError('unavailable', 'The line was cut.')
    return answer || transaction(run)
  })
  laptop.library.softDeleteItem(clip.id)
  const deleting = laptop.on(() => laptop.context.deletion.deleteItems([clip]))
  await until(() => expect(hanging).toHaveBeenCalledOnce())
  await quiet()

  await laptop.on(() => restore[which](laptop, clip.id))
  expect(laptop.texts()).toEqual(['wanted again'])
  goOn()
  await deleting
  await quiet()
  laptop.on(laptop.context.pending.tick)
  await quiet()
  expect([laptop.texts(), phone.texts()]).toEqual([['wanted again'], ['wanted again']])
  const [document] = laptop.connection.cloud.in('users/ann/clipboard')
  expect(document!.fields.deletedAt).toBeNull()
})

it('takes no copy made since, when the clock is wrong and the server does not say by how much', async () => {
  const [laptop, phone] = [device(), device()]
  const { cloud } = laptop.connection
  cloud.clock = () => Date.now() - 86_400_000
  const clip = laptop.library.upsertItem({ content: 'copied again' })
  laptop.library.softDeleteItem(clip.id)
  await laptop.on(() => laptop.context.deletion.deleteItem(clip))
  await phone.enable()
  await phone.copy('copied again')
  cloud.refuse = (operation, path) =>
    operation === 'write' && path.includes('/devices/') ? 'resource-exhausted' : null
  await laptop.enable()
  await quiet()
  cloud.refuse = () => null
  laptop.on(laptop.context.pending.tick)
  await until(() => expect(laptop.texts()).toEqual(['copied again']))
  expect(phone.texts()).toEqual(['copied again'])
})

it('deletes elsewhere what was deleted after the session had ended, once its user has signed in again', async () => {
  const [laptop, phone] = [device(), device()]
  await Promise.all([laptop.enable(), phone.enable()])
  const clip = await laptop.copy('secret')
  await until(() => expect(phone.texts()).toEqual(['secret']))
  const { session, deletion, pending } = laptop.context
  const { user } = session
  Object.assign(session, { user: null })
  laptop.library.softDeleteItem(clip.id)
  await laptop.on(() => deletion.deleteItems([clip]))
  Object.assign(session, { user })
  laptop.on(pending.tick)
  await until(() => expect(phone.texts()).toEqual([]))
})

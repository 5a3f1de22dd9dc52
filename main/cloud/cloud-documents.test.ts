import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { until } from '../../test/until.ts'
import { officialEmulator, startOfficialEmulator } from '../../test/cloud/official-emulator.ts'
import { startCloud, type StandInCloud } from '../../test/cloud/start-cloud.ts'
import {
  cloudTime,
  increment,
  REMOVE_FIELD,
  SERVER_TIME,
  type Cloud,
  type CloudQuery,
  type QuerySnapshot,
} from './cloud.ts'

const services = [
  ['the stand-in', async () => undefined],
  ...(officialEmulator ? [['the official emulator', startOfficialEmulator] as const] : []),
] as const

/** The same of both, where this machine has both: so the stand-in stays true. */
describe.each(services)('documents of %s', (_, start) => {
  let emulator: Awaited<ReturnType<typeof start>>
  let standIn: StandInCloud
  let cloud: Cloud
  let home: string

  beforeAll(async () => {
    emulator = await start()
    standIn = await startCloud({ documentPort: emulator?.port })
    cloud = await standIn.client('ada@example.com')
    home = `users/${cloud.identity.user!.uid}`
  })
  afterAll(async () => {
    await standIn.close()
    emulator?.stop()
  })

  it('are written, merged, updated and deleted as asked', async () => {
    const { documents } = cloud
    const path = `${home}/clipboard/one`
    await documents.merge(path, {
      a: 1,
      map: { x: 1, y: [true, null, 'é'] },
      missing: undefined,
      syncedAt: SERVER_TIME,
    })
    await documents.merge(path, { map: { z: 2.5 }, a: REMOVE_FIELD, 'a.key': 'kept whole' })
    await documents.update(path, { 'map.x': increment(2), count: increment(1) })
    const document = await documents.read(path)
    expect(document).toMatchObject({ id: 'one', path })
    expect(document!.fields).toEqual({
      map: { x: 3, y: [true, null, 'é'], z: 2.5 },
      'a.key': 'kept whole',
      count: 1,
      syncedAt: expect.any(Number) as number,
    })
    expect(Math.abs(Number(document!.fields.syncedAt) - Date.now())).toBeLessThan(60_000)
    await documents.set(path, { only: 'this' })
    expect((await documents.read(path))!.fields).toEqual({ only: 'this' })
    await documents.delete(path)
    expect(await documents.read(path)).toBeNull()
    await expect(documents.update(path, { a: 1 })).rejects.toMatchObject({ code: 'not-found' })
  })

  it('are found by field, in order, and page by page', async () => {
    const { documents } = cloud
    const collection = `${home}/found`
    await documents.writeAll(
      Array.from({ length: 450 }, (_, index) => ({
        kind: 'set',
        path: `${collection}/${String(index).padStart(3, '0')}`,
        fields: { at: Math.floor(index / 2), deletedAt: index % 100 === 0 ? index : null, syncedAt: SERVER_TIME },
      })),
    )
    const ids = async (query: object) => (await documents.query({ collection, ...query })).map(({ id }) => id)
    expect(await ids({})).toHaveLength(450)
    expect(await ids({ where: [['at', '==', 7]] })).toEqual(['014', '015'])
    expect(await ids({ where: [['deletedAt', '>', 0]], orderBy: ['deletedAt', 'desc'] })).toEqual([
      '400',
      '300',
      '200',
      '100',
    ])
    expect(await ids({ orderBy: ['__name__', 'asc'], startAfter: '447' })).toEqual(['448', '449'])
    const notDeleted = { where: [['deletedAt', '==', null]], orderBy: ['__name__', 'asc'], limit: 2 }
    expect(await ids({ ...notDeleted, startAfter: '099' })).toEqual(['101', '102'])
    expect(await ids({ where: [['missing', '==', null]] })).toEqual([])
    const first = await documents.query({ collection, orderBy: ['at', 'desc'], limit: 3 })
    expect(first.map(({ id }) => id)).toEqual(['449', '448', '447'])
    expect(await ids({ orderBy: ['at', 'desc'], limit: 2, startAfter: first.at(-1) })).toEqual(['446', '445'])
    expect(await ids({ where: [['syncedAt', '>', cloudTime(Date.now() + 60_000)]] })).toEqual([])
    expect(await ids({ where: [['syncedAt', '>', cloudTime(Date.now() - 60_000)]] })).toHaveLength(450)
    // Clips of one batch share their time.
    const byTime: CloudQuery = { collection, where: [['syncedAt', '>', cloudTime(0)]], orderBy: ['syncedAt', 'asc'] }
    const page = await documents.query({ ...byTime, limit: 300 })
    expect(await ids({ ...byTime, startAfter: page.at(-1) })).toHaveLength(150)
  })

  it('tell their listeners of the changes of others', async () => {
    const other = await standIn.client('ada@example.com')
    const collection = `${home}/watched`
    const seen: QuerySnapshot[] = []
    const failed = vi.fn()
    const since = cloudTime(Date.now() - 1000)
    const stop = cloud.documents.watchQuery(
      { collection, where: [['syncedAt', '>', since]], orderBy: ['syncedAt', 'asc'] },
      (snapshot) => seen.push(snapshot),
      failed,
    )
    await until(() => expect(seen).toHaveLength(1))
    expect(seen[0]).toEqual({ documents: [], changes: [], fromCache: false, hasPendingWrites: false })
    await other.documents.merge(`${collection}/x`, { title: 'from there', syncedAt: SERVER_TIME })
    await until(() => expect(seen.at(-1)!.changes).toMatchObject([{ kind: 'added', document: { id: 'x' } }]))
    await other.documents.delete(`${collection}/x`)
    await until(() => expect(seen.at(-1)!.changes).toMatchObject([{ kind: 'removed' }]))
    stop()
    expect(failed).not.toHaveBeenCalled()
  })

  it('keep what two devices add in transactions at once', async () => {
    const other = await standIn.client('ada@example.com')
    const path = `${home}/handoff/active`
    const add = ({ documents }: Cloud) =>
      documents.transaction(async (transaction) => {
        const seq = Number((await transaction.read(path))?.fields.seq ?? 0) + 1
        transaction.write({ kind: 'set', path, fields: { seq } })
        return seq
      })
    expect((await Promise.all([add(cloud), add(other)])).toSorted()).toEqual([1, 2])
    expect((await cloud.documents.read(path))!.fields).toEqual({ seq: 2 })
  })

  it('stay as they are when a transaction is given up, and its reason reaches the caller', async () => {
    const reason = Object.assign(new Error('Encryption was turned on meanwhile.'), { code: 'locked' })
    const path = `${home}/clipboard/given-up`
    const given = cloud.documents.transaction(async (transaction) => {
      transaction.write({ kind: 'set', path, fields: { title: 'readable' } })
      throw reason
    })
    await expect(given).rejects.toBe(reason)
    expect(await cloud.documents.read(path)).toBeNull()
  })
})

import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { TransferStore, type TransferJob } from './transfer-store.ts'

const DAY_MS = 24 * 3_600_000
let folder: string
let path: string
let now = 0
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vellumate-transfers-'))
  path = join(folder, 'deep', 'jobs.json')
  now = 1000
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

const open = () => new TransferStore(path, () => now)
const job = (id: string, more: Partial<TransferJob> = {}): TransferJob => ({
  id,
  clipId: 'clip',
  assetId: 'asset',
  direction: 'upload',
  localPath: '/file',
  storagePath: 'users/ann/file',
  totalBytes: 10,
  offset: 0,
  state: 'queued',
  attempts: 0,
  createdAt: 1,
  updatedAt: 0,
  ...more,
})
const onDisk = () => JSON.parse(readFileSync(path, 'utf8')) as { version: number; jobs: Record<string, TransferJob> }

it('keeps transfers for the next run, readable by the owner only', async () => {
  const store = open()
  await Promise.all([
    store.put(job('late', { createdAt: 2, sessionUrl: 'https://upload', error: 'once' })),
    store.put(job('early')),
    store.patch('late', { state: 'retrying', error: undefined }),
  ])
  expect(statSync(path).mode & 0o777).toBe(0o600)
  expect(onDisk().version).toBe(1)
  expect(Object.keys(onDisk().jobs.late!)).not.toContain('error')

  const copy = (await open().list())[0]!
  expect(copy).toMatchObject({ id: 'early', updatedAt: 1000 })
  expect((await open().list(['retrying'])).map(({ id }) => id)).toEqual(['late'])
  copy.state = 'complete'
  expect(await store.get('early')).toMatchObject({ state: 'queued' })
  await expect(store.patch('none', {})).rejects.toThrow('unknown transfer job: none')
})

it('starts over where the table cannot be read, and writes it whole again', async () => {
  await open().put(job('old'))
  for (const damaged of ['{"version":2,"jobs":{}}', '{"version":1,"jobs":{"x":null,"y":{}}}', 'not JSON', 'null', '']) {
    writeFileSync(path, damaged)
    expect(await open().list(), damaged).toEqual([])
  }
  await open().put(job('new'))
  expect(Object.keys(onDisk().jobs)).toEqual(['new'])
})

it('forgets what ended a week ago, and everything of a clip that goes', async () => {
  const store = open()
  await store.put(job('done', { state: 'complete' }))
  await store.put(job('waiting', { state: 'retrying' }))
  await store.put(job('another', { clipId: 'another', state: 'cancelled' }))
  now += 7 * DAY_MS - 1
  expect(await store.pruneCompleted(7 * DAY_MS)).toBe(0)
  now += 1
  expect(await store.pruneCompleted(7 * DAY_MS)).toBe(2)
  await store.removeClip('clip')
  expect(onDisk().jobs).toEqual({})
})

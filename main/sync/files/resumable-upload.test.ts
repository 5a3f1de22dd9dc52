import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { startCloud, type StandInCloud } from '../../../test/cloud/start-cloud.ts'
import type { Wire } from '../../../test/cloud/wire.ts'
import type { Cloud } from '../../cloud/cloud.ts'
import { resumableUploadFile, uploadFileToStorage, type UploadRoad } from './resumable-upload.ts'
import { TransferStore } from './transfer-store.ts'

const PIECE = 8 * 1024 * 1024
const content = randomBytes(2 * PIECE + 1)

let standIn: StandInCloud
let wire: Wire
let cloud: Cloud
let folder: string
let storagePath: string
let requests: string[]
let transfers: TransferStore
const pause = vi.fn(async () => {})

beforeAll(async () => {
  standIn = await startCloud()
  wire = await standIn.openWire()
  cloud = await standIn.client('ada@example.com', { wire })
  storagePath = `users/${cloud.identity.user!.uid}/clipboard/one/assets/a b`
})
afterAll(() => standIn.close())

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vellumate-upload-'))
  writeFileSync(join(folder, 'file'), content)
  transfers = new TransferStore(join(folder, 'jobs.json'))
  pause.mockClear()
  requests = []
  answer = () => null
  standIn.answerInstead = (url, method) => {
    if (!url.pathname.startsWith('/v0')) return null
    requests.push(method)
    return answer(method, requests.length)
  }
})
afterEach(() => {
  rmSync(folder, { recursive: true, force: true })
  standIn.objects.stored.clear()
})

/** Stands in for the cloud's answer to the n-th request. */
let answer: (method: string, count: number) => ReturnType<StandInCloud['answerInstead']>

const job = async () => (await transfers.list())[0]
const identity = { clipId: 'one', assetId: 'a' }
const metadata: Record<string, string> = { assetKind: 'file' }
function send(more: Partial<UploadRoad> = {}, storedSize = content.length, onProgress = vi.fn()) {
  const file = { localPath: join(folder, 'file'), storagePath, storedSize, metadata, identity, onProgress }
  return resumableUploadFile({ cloud, transfers, pause, ...more }, file)
}
const hasArrived = () => standIn.objects.stored.get(storagePath)?.bytes.equals(content) ?? false

it('sends a large file in pieces', async () => {
  const progress = vi.fn<(loaded: number, total: number) => void>()
  await send({}, content.length, progress)
  expect(hasArrived()).toBe(true)
  expect(standIn.objects.stored.get(storagePath)).toMatchObject({ contentType: 'application/octet-stream', metadata })
  expect(requests).toEqual(['POST', 'PUT', 'PUT', 'PUT'])
  const loaded = progress.mock.calls.map(([bytes]) => bytes)
  expect(loaded).toEqual(loaded.toSorted((a, b) => a - b))
  expect(loaded.length).toBeGreaterThan(10)
  expect(await job()).toMatchObject({ id: 'one:a:upload', state: 'complete', offset: content.length })
  expect(await job()).not.toHaveProperty('sessionUrl')
})

it('goes on after a lost connection, in a later run too', async () => {
  // The wire breaks after the first piece, for longer than it is worth waiting.
  const cut = (_method: string, count: number) => {
    if (count === 3) wire.refuse()
    return null
  }
  answer = cut
  await expect(send()).rejects.toMatchObject({
    code: 'unavailable',
    message: `resumable upload network failure at ${PIECE}`,
  })
  expect(pause.mock.calls.flat()).toEqual([1000, 2000, 4000, 8000, 16_000])
  expect(await job()).toMatchObject({ state: 'retrying', offset: PIECE, sessionUrl: expect.any(String) as string })

  wire.restore()
  answer = () => null
  requests = []
  transfers = new TransferStore(join(folder, 'jobs.json'))
  await send()
  expect(hasArrived()).toBe(true)
  // One question, then only what was missing.
  expect(requests).toEqual(['PUT', 'PUT', 'PUT'])
})

it('believes only what the cloud says that it has', async () => {
  // The last piece is taken without a word of it.
  answer = (_method, count) => (count === 4 ? { status: 308, body: {} } : null)
  await send()
  expect(hasArrived()).toBe(true)

  requests = []
  standIn.objects.stored.clear()
  answer = (_method, count) => (count > 1 ? { status: 308, body: {} } : null)
  await expect(send()).rejects.toThrow('resumable upload chunk failed: 308 at 0')
  // The cloud has forgotten the session: the next run starts over.
  requests = []
  answer = (_method, count) => (count === 1 ? { status: 404, body: {} } : null)
  await send()
  expect(requests.slice(0, 2)).toEqual(['PUT', 'POST'])
  expect(hasArrived()).toBe(true)
})

it.each([
  ['another place', () => void (storagePath += '-moved')],
  ['another version of the file', () => void (metadata.sha256 = 'of the edited file')],
])('never goes on with an upload for %s', async (_name, change) => {
  answer = (_method, count) => (count > 2 ? { status: 503, body: {} } : null)
  await expect(send()).rejects.toMatchObject({ code: 'internal-error' })
  answer = () => null
  requests = []
  change()
  await send()
  expect(requests[0]).toBe('POST')
  expect(hasArrived()).toBe(true)
})

it('starts over where only the server of an earlier session is gone', async () => {
  answer = (_method, count) => (count > 2 ? { status: 503, body: {} } : null)
  await expect(send()).rejects.toThrow()
  await transfers.patch('one:a:upload', { sessionUrl: 'http://127.0.0.1:9/gone' })
  answer = () => null
  requests = []
  await send()
  expect(requests[0]).toBe('POST')
  expect(hasArrived()).toBe(true)
})

it('fails where the file is shorter than it was, nobody wants it, or the cloud refuses it', async () => {
  await expect(send({}, content.length + 1)).rejects.toThrow('the file ended before all was sent')
  const check = () => {
    throw new Error('no longer wanted')
  }
  await expect(send({ check })).rejects.toThrow('no longer wanted')
  await transfers.clear()
  answer = () => ({ status: 403, body: { error: 'Denied' } })
  await expect(send()).rejects.toMatchObject({
    code: 'unauthorized',
    message: 'resumable upload init failed: 403: {"error":"Denied"}',
  })
  expect(standIn.objects.stored.size).toBe(0)
  answer = () => 'never'
  await expect(send({ stallMs: 50 })).rejects.toMatchObject({ code: 'unavailable' })
})

it.each([0, 1])('sends a file of %i bytes through the client library', async (size) => {
  const bytes = content.subarray(0, size)
  const localPath = join(folder, 'small')
  writeFileSync(localPath, bytes)
  const progress = vi.fn()
  await uploadFileToStorage(
    { cloud, transfers },
    { localPath, storagePath, storedSize: size, metadata, onProgress: progress },
  )
  expect(standIn.objects.stored.get(storagePath)).toEqual({ bytes, contentType: 'application/octet-stream', metadata })
  expect(progress).toHaveBeenLastCalledWith(size, size)
  expect(await transfers.list()).toEqual([])
})

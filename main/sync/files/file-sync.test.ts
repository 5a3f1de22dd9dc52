import { randomBytes } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import sharp from 'sharp'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { tellLeftBehind } from '../../../packages/shared/files-left-behind.ts'
import type { FileProgress } from '../../../packages/shared/sync-records.ts'
import { startCloud, type StandInCloud } from '../../../test/cloud/start-cloud.ts'
import type { Wire } from '../../../test/cloud/wire.ts'
import { PIXEL } from '../../../test/library-fixture.ts'
import { MemoryCloud } from '../../../test/memory-cloud.ts'
import { syncingDevice } from '../../../test/syncing-device.ts'
import { until } from '../../../test/until.ts'
import { buildFileClipFromPaths } from '../../capture/files/file-clips.ts'
import { dataUrlBytes } from '../../core/pictures.ts'
import { encryptBuffer } from '../../crypto/envelopes.ts'
import { CloudError } from '../../cloud/cloud.ts'
import { hashesOfPicture } from './full-image.ts'

const MIB = 1024 * 1024

let standIn: StandInCloud
let documents: MemoryCloud
let devices: { remove(): void }[]
let folder: string
let links: string[]

beforeAll(async () => {
  standIn = await startCloud()
  standIn.rule = () => null
})
afterAll(() => standIn.close())
beforeEach(() => {
  documents = new MemoryCloud()
  devices = []
  links = []
  folder = mkdtempSync(join(tmpdir(), 'vellumate-sources-'))
  standIn.answerInstead = (url, method) => {
    if (url.pathname.startsWith('/links')) links.push(method)
    return null
  }
  for (const method of ['warn', 'info', 'log'] as const) vi.spyOn(console, method).mockReturnValue()
})
afterEach(() => {
  for (const device of devices) device.remove()
  rmSync(folder, { recursive: true, force: true })
  standIn.objects.stored.clear()
})

/** A device whose files travel through the real client library. */
async function device({ key = null as Buffer | null, wire = undefined as Wire | undefined } = {}) {
  const base = syncingDevice(documents)
  devices.push(base)
  const client = await standIn.client('ann@example.com', { wire })
  const identity = { ...base.connection.identity, idToken: () => client.identity.idToken() }
  Object.assign(base.connection, { objects: client.objects, call: client.call, identity })
  base.context.held.key = key
  if (key) documents.apply([{ kind: 'set', path: 'users/ann/e2e/keywrap', fields: {} }])
  await base.enable()
  return {
    ...base,
    async copyFiles(...paths: string[]) {
      const clip = base.library.upsertItem({ ...(await buildFileClipFromPaths(paths)), metadata: { paths } })
      await base.on(() => base.context.push.pushItem(clip))
      return clip.id
    },
    /** As capture does it: the copy is noted, and its files are kept before it goes up. */
    async copyFilesForReal(...paths: string[]) {
      const clip = base.library.upsertItem({
        ...(await buildFileClipFromPaths(paths)),
        metadata: { paths },
      })
      const { id } = clip
      base.library.setItemContent(id, JSON.stringify(paths))
      await base.on(async () => {
        base.context.push.noteCopy(clip)
        const localAssets = await Promise.all(paths.map((path, at) => base.context.assets.prepareOne(id, path, at)))
        base.library.mergeItemMetadata(id, { localAssets, paths })
        await base.context.push.pushItem(base.library.getItem(id)!, { handoff: true })
      })
      return id
    },
    clip: (id: string) => base.library.getItem(id)!,
    async fetch(id: string) {
      await until(() => expect(base.library.getItem(id)?.metadata.transferPending).toBe(false))
      return base.on(() => base.context.files.materializeFileClip(base.library.getItem(id)!))
    },
    retry: (id: string) => base.on(() => base.context.files.retryFileTransfer(id)),
    states: (id: string) => base.library.getItem(id)!.metadata.fileTransfers?.map(({ state }) => state),
  }
}

function source(name: string, content: string | Buffer = name): string {
  const path = join(folder, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
  return path
}

/** Every file in a folder, or the file itself: its name and what is in it. */
function contents(path: string): [string, string][] {
  try {
    return readdirSync(path).flatMap((name) => contents(join(path, name)))
  } catch {
    return [[basename(path), readFileSync(path).toString('latin1')]]
  }
}

it.each([true, false])('brings files and folders to another device as they were (encrypted: %s)', async (isSealed) => {
  const key = isSealed ? randomBytes(32) : null
  const [a, b] = [await device({ key }), await device({ key })]
  const sources = [
    source('empty.txt', ''),
    source('.one byte ', 'x'),
    source('piece.bin', randomBytes(4 * MIB)),
    source('piece and more.bin', randomBytes(4 * MIB + 1)),
    source('download.partial', 'named like the work file'),
    source('Mein Ordner/déjà vu ✓/ leading.txt', 'readable text in a folder'),
  ]
  source('Mein Ordner/-rf', 'x')
  mkdirSync(join(folder, 'Mein Ordner/empty'))
  sources[5] = join(folder, 'Mein Ordner')
  const rights = [0o644, 0o600, 0o755, 0o644, 0o644, 0o700]
  for (const [at, mode] of rights.entries()) chmodSync(sources[at]!, mode)

  const id = await a.copyFiles(...sources)
  expect(a.states(id)).toEqual(Array(6).fill('available'))
  const paths = await b.fetch(id)
  expect(paths.map((path) => basename(path))).toEqual(sources.map((path) => basename(path)))
  expect(paths.flatMap(contents)).toEqual(sources.flatMap(contents))
  expect(existsSync(join(paths[5]!, 'empty'))).toBe(true)
  expect(paths.map((path) => statSync(path).mode & 0o777)).toEqual(rights)
  expect(paths.every((path) => path.startsWith(join(b.home, 'Vellumate/vellumate-files', id)))).toBe(true)

  const stored = [...standIn.objects.stored].map(([path, { bytes }]) => path + bytes.toString('latin1'))
  const readable = [...stored, JSON.stringify([...documents.documents])].filter((text) =>
    /readable text|named like|Ordner|empty\.txt/.test(text),
  )
  expect(readable.length > 0).toBe(!isSealed)

  for (const [one, phase] of [
    [a, 'upload'],
    [b, 'download'],
  ] as const) {
    const told = (one.heard('fileProgress') as FileProgress[]).filter((progress) => progress.phase === phase)
    const loaded = told.slice(0, -1).map((progress) => progress.loaded)
    expect(loaded).toEqual(loaded.toSorted((x, y) => x - y))
    expect(told.at(-1)).toMatchObject({ loaded: 1, total: 1, done: true })
  }

  // Pasted again, and pinned: nothing travels a second time.
  links = []
  expect(await b.fetch(id)).toEqual(paths)
  const before = standIn.objects.stored.size
  await b.on(() => b.context.push.pushItem(b.library.togglePin(id)!))
  expect([links, standIn.objects.stored.size]).toEqual([[], before])
  // A change from elsewhere leaves the files here.
  await a.on(() => a.context.push.pushItem(a.library.toggleFavorite(id)!, { flags: ['isFavorite'] }))
  await until(() => expect(b.clip(id).isFavorite).toBe(true))
  expect(b.clip(id)).toMatchObject({ content: JSON.stringify(paths), metadata: { paths } })
})

const asset = (id: string) => [...standIn.objects.stored].find(([path]) => path.includes(`/${id}/assets/`))!
const downloads = (home: string, id: string) => join(home, 'Vellumate/vellumate-files', id, basename(asset(id)[0]))

it('leaves an upload waiting when the connection is lost, and goes on with what is missing', async () => {
  const key = randomBytes(32)
  const [a, b] = [await device({ key }), await device({ key })]
  const { upload: send } = a.connection.objects
  const upload = vi.spyOn(a.connection.objects, 'upload')
  upload.mockImplementationOnce(send).mockRejectedValueOnce(new CloudError('unavailable', 'The cloud is away.'))
  const id = await a.copyFiles(source('first'), source('second'))
  expect(a.pendingPushes()).toEqual([id])
  expect(a.clip(id).metadata).toMatchObject({
    transferPending: true,
    fileTransfers: [{ state: 'uploading', error: 'Waiting for a connection' }],
  })
  await until(() => expect(b.clip(id).metadata.transferPending).toBe(true))
  await expect(b.on(() => b.context.files.materializeFileClip(b.clip(id)))).rejects.toThrow(
    'This file is still uploading from your other device.',
  )

  // A sealed copy that another key has left behind is of no use.
  const [left] = readdirSync(join(a.home, 'Vellumate/vellumate-assets', id), { recursive: true }).filter((name) =>
    String(name).endsWith('second.v2.enc'),
  )
  writeFileSync(join(a.home, 'Vellumate/vellumate-assets', id, String(left)), 'of another key')
  upload.mockClear()
  await a.on(() => a.context.pending.flushPendingOps())
  expect(upload).toHaveBeenCalledOnce()
  expect((await b.fetch(id)).flatMap(contents)).toEqual([
    ['first', 'first'],
    ['second', 'second'],
  ])
})

it('brings many files in their order, and does not write their long record again for each', async () => {
  const [a, b] = [await device(), await device()]
  const names = Array.from({ length: 60 }, (_, at) => `${at}.txt`)
  const merge = vi.spyOn(a.library, 'mergeItemMetadata')
  const id = await a.copyFiles(...names.map((name) => source(name)))
  expect(merge.mock.calls.length).toBeLessThan(names.length)
  expect((await b.fetch(id)).map((path) => readFileSync(path, 'utf8'))).toEqual(names)
})

it('says at once that a clip holds more files than its document can list', async () => {
  const [a, b] = [await device(), await device()]
  const id = await a.copyFiles(...Array.from({ length: 2000 }, (_, at) => join(folder, `${at}.txt`)))
  expect(a.heard('skipped')).toEqual([{ id, reason: expect.stringContaining('Too many files') }])
  await expect(b.fetch(id)).rejects.toThrow('Too many files')
  expect(standIn.objects.stored.size).toBe(0)
})

it('keeps files apart whose names become equal here', async () => {
  const [a, b] = [await device(), await device()]
  const names = ['a:b.txt', 'a_b.txt', 'a?b.txt']
  const paths = await b.fetch(await a.copyFiles(...names.map((name) => source(name))))
  expect(paths.flatMap(contents)).toEqual([
    ['a_b (2).txt', 'a:b.txt'],
    ['a_b.txt', 'a_b.txt'],
    ['a_b (3).txt', 'a?b.txt'],
  ])
})

it('sends what was copied last after the upload of another version was cut off', async () => {
  const key = randomBytes(32)
  const [a, b] = [await device({ key }), await device({ key })]
  vi.spyOn(a.connection.objects, 'upload').mockRejectedValueOnce(new CloudError('unavailable', 'The cloud is away.'))
  const notes = source('notes.txt', 'first')
  const id = await a.copyFilesForReal(notes)
  expect(a.pendingPushes()).toEqual([id])
  writeFileSync(notes, 'other')
  await a.copyFilesForReal(notes)
  expect((await b.fetch(id)).flatMap(contents)).toEqual([['notes.txt', 'other']])
})

it('says here and elsewhere which files stay behind, and tries those again when asked', async () => {
  const [a, b] = [await device(), await device()]
  // Names that sound like reasons.
  const missing = join(folder, 'network limits.txt')
  const id = await a.copyFiles(source('good'), missing)
  expect(a.states(id)).toEqual(['available', 'source-missing'])
  expect(a.heard('skipped')).toEqual([{ id, reason: expect.stringContaining('file not synced — network limits.txt') }])
  const prepare = vi.spyOn(a.context.assets, 'prepareOne')
  await a.on(() => a.context.push.pushItem(a.library.togglePin(id)!, { flags: ['isPinned'] }))
  expect(prepare).not.toHaveBeenCalled()
  expect(await a.retry(id)).toEqual({ ok: false, error: expect.stringContaining('can’t find') })
  expect(prepare).toHaveBeenCalledOnce()
  expect((await b.fetch(id)).map((path) => basename(path))).toEqual(['good'])
  expect(tellLeftBehind(b.clip(id).metadata, 1)).toContain('network limits.txt (Vellumate can’t find')
  expect(tellLeftBehind(a.clip(id).metadata, 2)).toBeNull()

  source('network limits.txt')
  const upload = vi.spyOn(a.connection.objects, 'upload')
  expect(await a.retry(id)).toEqual({ ok: true })
  expect(upload).toHaveBeenCalledOnce()
  expect(a.states(id)).toEqual(['available', 'available'])
  await until(async () => expect(await b.fetch(id)).toHaveLength(2))
  expect(tellLeftBehind(b.clip(id).metadata, 2)).toBeNull()

  const none = await a.copyFiles(join(folder, 'offline'))
  expect(a.clip(none).metadata).toMatchObject({ transferPending: false, fileTransfers: [{ state: 'source-missing' }] })
  expect(documents.fields(`users/ann/clipboard/${none}`)).toMatchObject({
    metadata: { transferPending: false, fileTransfers: [{ state: 'failed' }] },
  })
  expect(documents.fields(`users/ann/clipboard/${none}`)).not.toHaveProperty('copyCount')
  prepare.mockClear()
  const notices = a.heard('skipped').length
  const publish = vi.spyOn(a.context.handoff, 'publishHandoff')
  await a.on(() =>
    a.context.push.pushItem(a.library.bumpItem(a.library.togglePin(none)!.id)!, { flags: ['isPinned'], handoff: true }),
  )
  expect(publish).toHaveBeenLastCalledWith(expect.anything(), none, false, expect.anything(), null)
  expect(documents.fields(`users/ann/clipboard/${none}`)).toMatchObject({
    isPinned: true,
    metadata: { transferPending: false, fileTransfers: [{ state: 'failed' }] },
  })
  expect([prepare.mock.calls.length, a.heard('skipped').length]).toEqual([0, notices])
  source('offline')
  expect(await a.retry(none)).toEqual({ ok: true })
  expect((await b.fetch(none)).map((path) => basename(path))).toEqual(['offline'])
  a.on(a.disable)
  expect(await a.retry(id)).toMatchObject({ ok: false, error: expect.stringContaining('enable cloud sync') })
})

it.each([true, false])('gives nobody what the cloud has changed (encrypted: %s)', async (isSealed) => {
  const key = isSealed ? randomBytes(32) : null
  const [a, b] = [await device({ key }), await device({ key })]
  const content = randomBytes(2 * MIB)
  const id = await a.copyFiles(source('film.mp4', content))
  const [path, stored] = asset(id)
  const { bytes } = stored
  const swapped = Buffer.concat([bytes.subarray(0, 26), bytes.subarray(MIB), bytes.subarray(26, MIB)])
  for (const wrong of [swapped, bytes.subarray(0, -1), Buffer.concat([bytes, Buffer.alloc(1)]), Buffer.alloc(0)]) {
    standIn.objects.stored.set(path, { ...stored, bytes: wrong })
    await expect(b.fetch(id)).rejects.toThrow()
    expect(readdirSync(downloads(b.home, id)).filter((name) => name !== 'download.partial')).toEqual([])
    expect(b.clip(id).content).toBe('')
    expect(b.heard('fileProgress').at(-1)).toMatchObject({ clear: true })
  }
  standIn.objects.stored.set(path, stored)

  // A whole download of an earlier run is only opened, half of one is completed, a damaged one fetched again.
  const beginnings: [Buffer, number][] = [
    [bytes, 0],
    [bytes.subarray(0, MIB), 1],
    [swapped, 1],
    [randomBytes(MIB), 2],
  ]
  for (const [beginning, requests] of beginnings) {
    rmSync(join(downloads(b.home, id), 'film.mp4'), { force: true })
    writeFileSync(join(downloads(b.home, id), 'download.partial'), beginning)
    links = []
    const [film] = await b.fetch(id)
    expect(readFileSync(film!).equals(content)).toBe(true)
    expect(links).toHaveLength(requests)
    expect(readdirSync(downloads(b.home, id))).toEqual(['film.mp4'])
  }
})

it('says that the disk is full, and fetches the file once there is space', async () => {
  const [a, b] = [await device(), await device()]
  const id = await a.copyFiles(source('film.mp4'))
  const partial = join(downloads(b.home, id), 'download.partial')
  mkdirSync(dirname(partial), { recursive: true })
  symlinkSync('/dev/full', partial)
  await expect(b.fetch(id)).rejects.toThrow('There is not enough space on this disk.')
  expect(b.clip(id).content).toBe('')

  // One that is too large for the disk is not begun.
  const link = { url: 'http://127.0.0.1:9/never-asked', size: 2 ** 60 }
  vi.spyOn(b.connection, 'call').mockResolvedValueOnce(link)
  await expect(b.fetch(id)).rejects.toThrow('There is not enough space on this disk.')
  expect(readdirSync(dirname(partial))).toEqual([])
  expect((await b.fetch(id)).flatMap(contents)).toEqual([['film.mp4', 'film.mp4']])
})

it('stops fetching a file whose clip is deleted, and goes on from there once it is back', async () => {
  const [a, b] = [await device(), await device()]
  const film = randomBytes(8 * MIB)
  const id = await a.copyFiles(source('film.mp4', film))
  const partial = join(downloads(b.home, id), 'download.partial')
  const { fileProgress } = b.context.callbacks()
  const deleteOnce = vi.fn(fileProgress).mockImplementationOnce(() => void b.library.softDeleteItem(id))
  vi.spyOn(b.context, 'callbacks').mockReturnValue({ ...b.context.callbacks(), fileProgress: deleteOnce })
  await expect(b.fetch(id)).rejects.toThrow('This clip was deleted.')
  expect(readdirSync(dirname(partial))).toEqual(['download.partial'])
  b.library.restoreDeletedItemLocal(id)
  expect(readFileSync((await b.fetch(id))[0]!).equals(film)).toBe(true)
})

it('forgets the transfers of clips that are gone', async () => {
  const [a, b] = [await device(), await device()]
  const id = await a.copyFiles(source('film.mp4', randomBytes(2 * MIB)))
  await b.fetch(id)
  const jobs = () => readFileSync(join(b.home, 'Vellumate/vellumate-transfers/jobs.json'), 'utf8')
  const tidy = () => b.on(() => b.context.files.cleanupManagedAssets())
  await tidy()
  expect(jobs()).toContain(`${id}:`)
  b.library.deleteItem(id)
  await tidy()
  expect(jobs()).toBe('{"version":1,"jobs":{}}')
})

it('shares one download among all who ask, and asks for the key first', async () => {
  const key = randomBytes(32)
  const [a, b] = [await device({ key }), await device({ key })]
  const id = await a.copyFiles(source('shared'))
  await b.fetch(id).then(([path]) => rmSync(path!))
  links = []
  const [one, other] = await Promise.all([b.fetch(id), b.fetch(id)])
  expect([one, links]).toEqual([other, ['GET']])
  rmSync(one![0]!)
  b.context.held.key = null
  await expect(b.fetch(id)).rejects.toThrow('Unlock encrypted sync to open this file.')
})

it('brings the full size of a picture, or the small one', async () => {
  const key = randomBytes(32)
  const b = await device({ key })
  const storagePath = 'users/ann/clipboard/picture/content'
  const png = dataUrlBytes(PIXEL)!
  const storageHashes = await hashesOfPicture('small', png)
  const clip = b.library.upsertItem({
    type: 'image',
    content: PIXEL,
    metadata: { storagePath, storageEncrypted: true, storageHashes },
  })
  const resolve = () => b.on(() => b.context.files.resolveFullResImage({ ...b.clip(clip.id), content: 'small' }))
  const store = (picture: Uint8Array) =>
    standIn.objects.stored.set(storagePath, { bytes: encryptBuffer(key, picture), contentType: '', metadata: {} })
  expect(await resolve()).toBe('small')
  // Another one of the user's, which the service has put there.
  store(await sharp(png).resize(2).png().toBuffer())
  expect(await resolve()).toBe('small')
  store(png)
  b.context.held.key = null
  expect(await resolve()).toBe('small')
  b.context.held.key = key
  expect(await resolve()).toBe(PIXEL)
  expect(b.clip(clip.id).metadata).not.toHaveProperty('storagePath')
})

it('pastes the version that was copied last, also where the other computer has a file of the same path', async () => {
  const [a, b] = [await device(), await device()]
  const notes = join(folder, 'notes.txt')
  writeFileSync(notes, 'first')
  const id = await a.copyFilesForReal(notes)
  await until(() => expect(b.library.getItem(id)?.metadata.transferPending).toBe(false))
  const read = async () => readFileSync((await b.fetch(id))[0]!, 'utf8')
  writeFileSync(notes, 'the other computer has its own')
  expect(await read()).toBe('first')

  writeFileSync(notes, 'edited')
  await a.copyFilesForReal(notes)
  writeFileSync(notes, 'the other computer has its own')
  await until(async () => expect(await read()).toBe('edited'))

  await b.copyFilesForReal(notes)
  expect(await read()).toBe('the other computer has its own')
  writeFileSync(notes, 'edited once more')
  await a.copyFilesForReal(notes)
  writeFileSync(notes, 'the other computer has its own')
  await until(async () => expect(await read()).toBe('edited once more'))

  // The same text, which is a program now.
  chmodSync(notes, 0o755)
  writeFileSync(notes, 'edited once more')
  await a.copyFilesForReal(notes)
  rmSync(notes)
  await until(async () => expect(statSync((await b.fetch(id))[0]!).mode & 0o777).toBe(0o755))
})

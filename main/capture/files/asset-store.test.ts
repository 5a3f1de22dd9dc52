import { createHash } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import type * as fs from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises'
import { afterAll, expect, it, vi } from 'vitest'
import { freeBytes } from '../../core/whole-files.ts'
import { until } from '../../../test/until.ts'
import { zipArchive, type TreeEntry } from './folder-archive.ts'
import { AssetStore } from './asset-store.ts'
import { holdFiles } from './held-files.ts'
import { safeArchiveEntryPath } from './folder-archive.ts'

/** Tests may run as root, who may read everything: what is named so is refused as to any other user. */
const FORBIDDEN = 'forbidden'
vi.mock('node:fs/promises', async (importOriginal) => {
  const real = await importOriginal<typeof fs>()
  const unlessForbidden =
    (work: (path: string, ...others: never[]) => unknown) =>
    async (path: string, ...others: never[]) => {
      if (basename(String(path)).startsWith(FORBIDDEN)) throw Object.assign(new Error('EACCES'), { code: 'EACCES' })
      return work(path, ...others)
    }
  return { ...real, open: unlessForbidden(real.open as never), readdir: unlessForbidden(real.readdir as never) }
})

const folder = mkdtempSync(join(tmpdir(), 'vellumate-assets-'))
afterAll(() => rmSync(folder, { recursive: true }))

let stores = 0
const newStore = (options = {}) => new AssetStore({ rootDir: join(folder, `store${stores++}`), ...options })

function source(name: string, content = name): string {
  const path = join(folder, 'sources', name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
  return path
}

/** File systems tell changes apart that are some milliseconds from each other. */
const CLOCK_STEP_MS = 20

const sha256 = (path: string) => createHash('sha256').update(readFileSync(path)).digest('hex')

/** How a snapshot failed, and whether it left anything. */
async function failure(store: AssetStore, path: string) {
  const error = await store.prepareOne('clip', path, 0).then(
    () => null,
    (reason) => reason,
  )
  return [error?.assetStatus.state, error?.message]
}

it('keeps a copied file, and uses the copy again', async () => {
  const store = newStore({ now: () => 7 })
  const path = source('notes.txt', 'some notes')
  const asset = await store.prepareOne('clip', path, 0)
  expect(asset).toMatchObject({
    kind: 'file',
    originalName: 'notes.txt',
    sourcePath: path,
    logicalSize: 10,
    storedSize: 10,
    status: { state: 'ready', loaded: 10, total: 10, updatedAt: 7 },
  })
  expect(asset.sha256).toBe(sha256(asset.snapshotPath))
  expect(basename(dirname(asset.snapshotPath))).toBe(asset.id)
  rmSync(path)
  expect(await store.prepareOne('clip', path, 0)).toEqual(asset)
})

it('copies an edited source again, executable as before', async () => {
  const store = newStore()
  const path = source('run.sh', 'echo 1')
  chmodSync(path, 0o755)
  await store.prepareOne('clip', path, 0)
  await pause(CLOCK_STEP_MS)
  writeFileSync(path, 'echo 2')
  const { snapshotPath } = await store.prepareOne('clip', path, 0)
  expect(readFileSync(snapshotPath, 'utf8')).toBe('echo 2')
  expect(statSync(snapshotPath).mode & 0o777).toBe(0o755)

  const tools = dirname(source('tools/run.sh', '1'))
  chmodSync(join(tools, 'run.sh'), 0o755)
  const unpack = async () => {
    const asset = await store.prepareOne('clip', tools, 1)
    return join(await store.extractDirectory(asset.snapshotPath, 'clip', asset.id, 'tools'), 'run.sh')
  }
  expect(statSync(await unpack()).mode & 0o100).toBe(0o100)
  await pause(CLOCK_STEP_MS)
  writeFileSync(join(tools, 'run.sh'), '2')
  expect(readFileSync(await unpack(), 'utf8')).toBe('2')
})

it('takes one snapshot when capture and sync ask at once', async () => {
  const rootDir = join(folder, 'shared')
  const path = source('large.bin', 'x'.repeat(3_000_000))
  const assets = await Promise.all([0, 1].map(() => new AssetStore({ rootDir }).prepareOne('clip', path, 0)))
  expect(assets[0]).toBe(assets[1])
})

it('outlives a source that goes at any moment while its copy is taken', async () => {
  const store = newStore()
  for (let at = 0; at < 200; at++) {
    const path = source(`going-${at}.txt`)
    const taken = store.prepareOne(`clip${at}`, path, 0).then(
      ({ status }) => status.state,
      ({ assetStatus }) => assetStatus.state as string,
    )
    for (let turns = at % 50; turns > 0; turns--) await nextTurn()
    rmSync(path)
    expect(['ready', 'source-missing']).toContain(await taken)
  }
})

it('keeps what was copied last, also while the copy before is still being taken', async () => {
  const store = newStore()
  const path = source('edited/large.txt', 'x'.repeat(3_000_000))
  const folders = dirname(path)
  const before = [store.prepareOne('clip', path, 0), store.prepareOne('clip', folders, 1)]
  await until(() => expect(readdirSync(join(folder, `store${stores - 1}/clip`), { recursive: true })).toHaveLength(4))
  writeFileSync(path, 'last')
  const [file, archived] = await Promise.all([store.prepareOne('clip', path, 0), store.prepareOne('clip', folders, 1)])
  await Promise.all(before)
  expect(readFileSync(file.snapshotPath, 'utf8').slice(0, 9)).toBe('last')
  const unpacked = await store.extractDirectory(archived.snapshotPath, 'clip', archived.id, 'edited')
  expect(readFileSync(join(unpacked, 'large.txt'), 'utf8').slice(0, 9)).toBe('last')
  expect([file, archived].map(({ sha256 }) => sha256)).toEqual(
    [file, archived].map((asset) => sha256(asset.snapshotPath)),
  )
})

it('archives a folder and unpacks it elsewhere', async () => {
  const store = newStore()
  source('trip/a/photo ü.txt', 'picture'.repeat(1000))
  source('trip/list')
  mkdirSync(join(folder, 'sources/trip/empty'))
  const asset = await store.prepareOne('clip', `${join(folder, 'sources/trip')}/`, 0)
  expect(asset).toMatchObject({ kind: 'directory', archiveFormat: 'zip', originalName: 'trip', logicalSize: 7009 })
  expect(asset.storedSize).toBe(readFileSync(asset.snapshotPath).length)
  expect(asset.sha256).toBe(sha256(asset.snapshotPath))

  const parts: number[] = []
  const note = (part: number) => void parts.push(part)
  const unpacked = await store.extractDirectory(asset.snapshotPath, 'clip2', asset.id, 'trip', note)
  expect(new Set(parts).size).toBeGreaterThan(2)
  expect([parts, parts.at(-1)! <= 1]).toEqual([parts.toSorted((x, y) => x - y), true])
  expect(unpacked).toBe(join(folder, `store${stores - 1}`, 'materialized/clip2', asset.id, 'trip'))
  expect(readFileSync(join(unpacked, 'a/photo ü.txt'), 'utf8')).toHaveLength(7000)
  expect(readdirSync(unpacked).toSorted()).toEqual(['a', 'empty', 'list'])
  rmSync(asset.snapshotPath)
  expect(await store.extractDirectory(asset.snapshotPath, 'clip2', asset.id, 'trip')).toBe(unpacked)
})

it('keeps what has gone before its turn came, as long as it is held', async () => {
  const store = newStore()
  const paths = [source('cut.txt'), dirname(source('cut/inside.txt'))]
  const link = join(folder, 'sources/link')
  symlinkSync(paths[0]!, link)
  await store.prepareOne('clip', paths[0]!, 0)
  source('cut.txt', 'edited')
  const held = await holdFiles([...paths, link])
  renameSync(paths[0]!, `${paths[0]}-elsewhere`)
  renameSync(paths[1]!, `${paths[1]}-elsewhere`)
  const [file, inside] = await Promise.all(
    paths.map((path, at) => store.prepareOne('clip', path, at, held.pathOf(path))),
  )
  expect(held.pathOf(link)).toBeUndefined()
  held.release()
  expect(readFileSync(file!.snapshotPath, 'utf8')).toBe('edited')
  expect(readdirSync(await store.extractDirectory(inside!.snapshotPath, 'clip', 'a', 'cut'))).toEqual(['inside.txt'])
})

it('keeps the whole of a folder that is cut and pasted meanwhile, and tells what was deleted', async () => {
  const store = newStore()
  const going = async (name: string, go: (path: string) => void) => {
    for (let at = 0; at < 300; at++) source(`${name}/${at}`)
    const path = join(folder, 'sources', name)
    const copy = store.prepareOne(name, path, 0)
    const files = () => readdirSync(join(folder, `store${stores - 1}`, name), { recursive: true })
    await until(() => expect(files()).toContainEqual(expect.stringContaining('transport.zip')))
    go(path)
    return copy
  }
  const moved = await going('moved', (path) => renameSync(path, `${path}-elsewhere`))
  expect(readdirSync(await store.extractDirectory(moved.snapshotPath, 'moved', 'a', 'moved'))).toHaveLength(300)
  expect(moved.leftOut).toBeUndefined()
  const deleted = await going('deleted', (path) => rmSync(path, { recursive: true }))
  expect(deleted.leftOut).toContain('(removed before it was copied)')
})

it('archives what hardly takes room, and names that mean something else in an archive, so that they come back', async () => {
  const store = newStore({ maxExpansionRatio: 5 })
  const names = ['disk.img', 'C: Notes.txt', 'a\\b.txt', 'a:b.txt', 'a_b.txt']
  for (const name of names) source(`odd/${name}`, name === 'disk.img' ? '\0'.repeat(100_000) : name)
  const asset = await store.prepareOne('odd', join(folder, 'sources/odd'), 0)
  const unpacked = await store.extractDirectory(asset.snapshotPath, 'odd', asset.id, 'odd')
  expect(statSync(unpacked).mode).toBe(statSync(join(folder, 'sources/odd')).mode)
  const texts = readdirSync(unpacked).map((name) => readFileSync(join(unpacked, name), 'utf8').slice(0, 20))
  expect(texts.toSorted()).toEqual(['\0'.repeat(20), ...names.slice(1)].toSorted())
  expect(readdirSync(unpacked)).toContain('C_ Notes.txt')
})

it('keeps of a folder what may be read, each with its rights, and says what is missing', async () => {
  const store = newStore()
  const home = join(folder, 'sources/home')
  for (const name of ['id_ed25519', 'run.sh', `${FORBIDDEN}.key`, `${FORBIDDEN}-folder/inside`]) source(`home/${name}`)
  const latin1 = Buffer.concat([Buffer.from(`${home}/caf`), Buffer.from([0xe9])])
  writeFileSync(latin1, 'in another encoding')
  writeFileSync(join(home, 'café'), 'in UTF-8')
  const rights: [string, number][] = [
    ['id_ed25519', 0o600],
    ['run.sh', 0o755],
    ['', 0o700],
  ]
  for (const [name, mode] of rights) chmodSync(join(home, name), mode)

  const asset = await store.prepareOne('clip', home, 0)
  expect(asset.leftOut?.split(', ').toSorted()).toEqual([
    `${FORBIDDEN}-folder (may not be read)`,
    `${FORBIDDEN}.key (may not be read)`,
  ])
  expect(await store.prepareOne('clip', home, 0)).toMatchObject({ leftOut: asset.leftOut, sha256: asset.sha256 })
  rmSync(home, { recursive: true })
  const unpacked = await store.extractDirectory(asset.snapshotPath, 'clip', asset.id, 'home')
  for (const [name, mode] of rights) expect(statSync(join(unpacked, name)).mode & 0o777).toBe(mode)
  const others = readdirSync(unpacked).filter((name) => name.startsWith('caf'))
  expect(others.toSorted()).toEqual(['café', 'café (2)'])
})

it('keeps a file by its text path though its name is no UTF-8', async () => {
  const path = source('alone\uFFFD.txt')
  renameSync(path, Buffer.from(path.replace('\uFFFD', '\xe9'), 'latin1'))
  const { originalName, snapshotPath } = await newStore().prepareOne('clip', path, 0)
  expect([originalName, readFileSync(snapshotPath, 'utf8')]).toEqual(['aloneé.txt', 'alone\uFFFD.txt'])
})

it('says why a source cannot be kept, and leaves nothing of it', async () => {
  const rootDir = join(folder, 'strict')
  const store = new AssetStore({ rootDir, maxLogicalBytes: 20, maxEntries: 2, maxDepth: 1 })
  expect(await failure(store, source('long', 'x'.repeat(21)))).toEqual([
    'over-limit',
    'asset exceeds the configured logical source limit',
  ])
  expect(await failure(store, '')).toMatchObject(['source-missing', expect.stringContaining('ENOENT')])
  source('many/a')
  source('many/b')
  source('many/c')
  expect(await failure(store, join(folder, 'sources/many'))).toEqual(['failed', 'folder exceeds 2 entries'])
  source('deep/1/2/x')
  expect(await failure(store, join(folder, 'sources/deep'))).toEqual(['failed', 'folder exceeds 1 levels'])
  source('linked/x')
  symlinkSync('/etc/hostname', join(folder, 'sources/linked/link'))
  expect((await failure(store, join(folder, 'sources/linked')))[1]).toBe('symbolic links are not supported: link')
  expect((await failure(store, join(folder, 'sources/linked/link')))[1]).toBe('symbolic links are not supported')
  expect(await failure(store, '/dev/null')).toEqual(['failed', 'unsupported special file'])
  expect(readdirSync(join(rootDir, 'clip'))).toEqual([])
  const huge = source('huge/film')
  truncateSync(huge, 2 * freeBytes(folder))
  for (const path of [huge, dirname(huge)])
    expect((await failure(newStore({ maxLogicalBytes: Infinity }), path))[1]).toContain('no room')
  rmSync(huge)
  expect((await failure(newStore({ maxLogicalBytes: 5 * 1024 ** 3 }), source('fine')))[0]).toBeUndefined()
})

it('waits as long as a source sends, and no longer than it may be silent', async () => {
  const store = newStore({ readTimeoutMs: 60 })
  const pause = () => new Promise((resolve) => setTimeout(resolve, 40))
  const slow = store.withReadTimeout('copying file', async (alive) => {
    for (let piece = 0; piece < 4; piece++) {
      await pause()
      alive()
    }
    return 'there'
  })
  expect(await slow).toBe('there')
  await expect(store.withReadTimeout('copying file', () => new Promise(() => {}))).rejects.toThrow(
    'copying file timed out after 60ms',
  )
})

it('keeps files and folders that are named like its own', async () => {
  const store = newStore({ now: () => Date.now() + 10_000 })
  const [partial, zip] = [source('movie.partial'), source('a/transport.zip')]
  source('b/transport.zip/inside')
  const kept = [partial, zip, join(folder, 'sources/b/transport.zip')]
  for (const [index, path] of kept.entries()) {
    const asset = await store.prepareOne('clip', path, index)
    expect(await store.cleanupPartials(5000)).toBe(0)
    const { kind, sha256, logicalSize } = asset
    expect(await store.prepareOne('clip', path, index)).toMatchObject({ kind, sha256, logicalSize })
    expect(kind).toBe(index === 2 ? 'directory' : 'file')
  }
})

async function archive(name: string, ...entries: Partial<TreeEntry>[]): Promise<string> {
  const path = join(folder, name)
  const whole = entries.map((entry) => ({ name: 'x', size: 0, mode: 0o100644, modifiedAt: new Date(), ...entry }))
  const chunks: Buffer[] = []
  for await (const chunk of zipArchive({ entries: whole, missing: [] })) chunks.push(chunk)
  // The writer refuses names that lead out of the archive, so they get their dots afterwards.
  writeFileSync(path, Buffer.concat(chunks).toString('latin1').replaceAll('/00', '/..'), 'latin1')
  return path
}

it('refuses archives that reach out, link or swell, and leaves nothing of them', async () => {
  const store = newStore({ maxEntries: 2 })
  const path = source('x')
  const zeros = source('zeros', '\0'.repeat(2_000_000))
  const cases: [string, string][] = [
    [
      await archive('up.zip', { name: 'ok', path }, { name: 'a/00/00/00/evil', path }),
      'unsafe archive entry: a/../../../evil',
    ],
    [await archive('link.zip', { name: 'link', path, mode: 0o120777 }), 'symbolic links are not supported: link'],
    [await archive('device.zip', { name: 'tty', path, mode: 0o020666 }), 'unsupported archive entry: tty'],
    [await archive('bomb.zip', { path: zeros }), 'archive exceeds decompression safety limits'],
    [await archive('many.zip', { name: 'a/' }, { name: 'b/' }, { name: 'c/' }), 'archive exceeds 2 entries'],
  ]
  for (const [file, message] of cases) {
    await expect(store.extractDirectory(file, 'clip', 'asset', 'out')).rejects.toThrow(message)
  }
  expect(existsSync(join(folder, 'evil'))).toBe(false)
  const root = join(folder, `store${stores - 1}`, 'materialized/clip/asset')
  expect(readdirSync(root)).toEqual([])
})

it.each(['', '/etc/passwd', 'C:\\x', 'c:/x', 'a/./b', '..\\x', 'a\0b'])('refuses the entry path "%s"', (name) => {
  expect(() => safeArchiveEntryPath(name)).toThrow(`unsafe archive entry: ${name}`)
})

it('removes what is half written, orphaned or withdrawn', async () => {
  const rootDir = join(folder, 'swept')
  const store = new AssetStore({ rootDir, materializedRootDir: join(folder, 'swept-files') })
  for (const clip of ['kept', 'gone', 'new', 'withdrawn']) await store.prepareOne(clip, source('x'), 0)
  const old = new Date(Date.now() - 10_000)
  const partial = join(rootDir, 'kept', 'y.partial')
  writeFileSync(partial, '')
  writeFileSync(join(rootDir, 'kept', 'new.partial'), '')
  for (const path of [partial, join(rootDir, 'kept'), join(rootDir, 'gone')]) utimesSync(path, old, old)
  expect(await store.cleanupPartials(5000)).toBe(1)
  // The library may be a new one, until its backup is back.
  expect(await store.cleanupOrphans([], 5000)).toBe(0)
  for (const clip of ['kept', 'gone']) utimesSync(join(rootDir, clip, 'orphaned'), old, old)
  expect(await store.cleanupOrphans(['kept'], 5000)).toBe(1)
  await store.removeClip('withdrawn')
  await store.removeClip(' .. ')
  expect(readdirSync(rootDir).toSorted()).toEqual(['kept', 'new'])
})

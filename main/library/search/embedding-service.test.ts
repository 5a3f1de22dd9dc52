import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { build } from 'esbuild'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { until } from '../../../test/until.ts'
import { builtPath, programFolder } from '../../../platform/folders.ts'
import { TINY_SHAPE, writeSentenceModel } from '../../../test/sentence-model.ts'
import { EmbeddingBackfillPlanner } from './embedding-backfill-planner.ts'
import { EmbeddingService } from './embedding-service.ts'
import { libraryFolder, textClip } from '../../../test/library-fixture.ts'

const words = [
  'cat',
  'kitten',
  'sofa',
  'invoice',
  'payment',
  'bank',
  'on',
  'the',
  '##s',
  ...'abcdefghijklmnopqrstuvwxyz',
]
const place = libraryFolder()
let folder: string
let options: { workerPath: string; modelPath: string }

beforeAll(async () => {
  mkdirSync(builtPath(''), { recursive: true })
  // Inside the program's folder, where the worker finds its packages.
  folder = mkdtempSync(builtPath('embedding-test-'))
  const workerPath = join(folder, 'embedding-worker.js')
  await build({
    entryPoints: [join(programFolder(), 'main/workers/embedding-worker.ts')],
    outfile: workerPath,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
  })
  writeSentenceModel(join(folder, 'model'), { words, ...TINY_SHAPE })
  options = { workerPath, modelPath: join(folder, 'model') }
})
afterAll(() => {
  place.remove()
  rmSync(folder, { recursive: true, force: true })
})

describe('search by meaning', () => {
  const library = place.open()
  let service: EmbeddingService
  beforeEach(async () => {
    library['store'].db.exec('DELETE FROM clipboard_items')
    service = new EmbeddingService(library, options)
  })
  afterEach(() => service.dispose())

  const vectors = () => library['store'].all<{ item_id: string }>('SELECT item_id FROM clipboard_embeddings').length
  const found = async (query: string, filters = {}) =>
    (await service.semanticMatches(query, { query, ...filters })).map(({ title }) => title)

  it('finds the nearest clips, keeps their vectors, and follows changes', async () => {
    const clips = ['cats on the sofa', 'bank payment invoice', 'kitten'].map((text) =>
      library.upsertItem(textClip(text)),
    )
    library.upsertItem(textClip('the cat', { metadata: { sensitive: true } }))
    expect(await found('cat')).toEqual([])
    await service.init()
    expect(service.isReady()).toBe(true)
    await until(() => expect(vectors()).toBe(3))

    const matches = await service.semanticMatches('cats sofa', { query: '' })
    expect(matches[0]).toMatchObject({ id: clips[0]!.id, content: '' })
    expect(matches[0]!.score).toBeGreaterThan(0.24)
    expect(await found('payment', { deviceId: 'phone' })).toEqual([])
    expect(await found(' ')).toEqual([])
    library.softDeleteItem(clips[0]!.id)
    expect(await found('cats sofa')).not.toContain('cats on the sofa')

    library.mergeItemMetadata(clips[2]!.id, { caption: 'invoice' })
    const text = () =>
      library['store'].get<{ source_text: string }>(
        'SELECT source_text FROM clipboard_embeddings WHERE item_id = ?',
        clips[2]!.id,
      )?.source_text
    service.scheduleIndex(0, clips[2]!.id)
    await until(() => expect(text()).toContain('invoice'))

    // After a restart the stored vectors answer at once.
    service.dispose()
    service = new EmbeddingService(library, options)
    await service.init()
    expect(await found('payment invoice')).toContain('bank payment invoice')
    library.mergeItemMetadata(clips[1]!.id, { sensitive: true })
    expect(await found('payment invoice')).not.toContain('bank payment invoice')
  })

  it('goes without when there is no model', async () => {
    service = new EmbeddingService(library, { ...options, modelPath: join(folder, 'none') })
    await expect(service.init()).rejects.toThrow(/no such file/)
    service.scheduleIndex(0, 'x')
    expect(await found('cat')).toEqual([])
    expect(service.isReady()).toBe(false)
  })

  it('stops in the middle of its work without harm', async () => {
    await service.init()
    const answer = service.semanticMatches('the cat on the sofa '.repeat(200), { query: '' })
    answer.catch(() => {})
    await new Promise((resolve) => setTimeout(resolve, 5))
    service.dispose()
    await expect(answer).rejects.toThrow()
    expect(service.isReady()).toBe(false)
  })
})

it('the worker answers what it is asked, and says what is missing', async () => {
  const worker = new Worker(options.workerPath, { workerData: new SharedArrayBuffer(8) })
  const ask = (request: object) =>
    new Promise<Record<string, unknown>>((resolve) => {
      worker.once('message', resolve)
      worker.postMessage(request)
    })
  expect(await ask({ id: 1, type: 'search', text: 'x' })).toEqual({
    id: 1,
    ok: false,
    error: 'Embedding model is not initialized',
  })
  expect(await ask({ id: 2, type: 'init' })).toMatchObject({ ok: false, error: 'Missing local model path' })
  expect(await ask({ id: 3, type: 'init', modelPath: options.modelPath })).toEqual({ id: 3, ok: true })
  const embedded = await ask({ id: 4, type: 'embed', texts: ['cat', 'cat', 'bank'] })
  expect(embedded).toMatchObject({ count: 3, dimension: 384 })
  const values = new Float32Array(embedded.vectors as ArrayBuffer)
  const [a, b, c] = [0, 1, 2].map((at) => values.subarray(at * 384, (at + 1) * 384)) as [
    Float32Array,
    Float32Array,
    Float32Array,
  ]
  expect(a).toEqual(b)
  expect(Math.hypot(...a)).toBeCloseTo(1)

  const stored = Float32Array.of(...c, ...a)
  expect(await ask({ id: 5, type: 'hydrate', ids: ['c', 'a'], vectors: stored.buffer })).toMatchObject({ count: 2 })
  await ask({ id: 6, type: 'index', ids: ['b', 'c'], texts: ['cat', 'sofa'] })
  const { matches } = await ask({ id: 7, type: 'search', text: 'cat', limit: 2 })
  expect(matches).toEqual(['a', 'b'].map((id) => ({ id, score: expect.closeTo(1, 2) })))
  await worker.terminate()
})

it('looks for clips without a vector a part of the library at a time', () => {
  const library = place.open(join(place.folder, 'other.db'))
  library['store'].transaction(() => {
    for (let at = 0; at < 700; at++) library.upsertItem(textClip(`clip ${at}`), Math.floor(at / 3))
  })
  const walk = (limit: number) => {
    const found: string[] = []
    let calls = 0
    for (let after = null as ReturnType<typeof library.getEmbeddingBackfillBatch>['next']; ; calls++) {
      const batch = library.getEmbeddingBackfillBatch(1, limit, undefined, after)
      found.push(...batch.rows.map(({ id }) => id))
      if (!(after = batch.next)) return { found, calls }
    }
  }
  const all = walk(99)
  expect(new Set(all.found).size).toBe(700)
  const rows = library.getEmbeddingBackfillBatch(1, 700, all.found.slice(1)).rows
  library.saveEmbeddings(
    1,
    rows.map(({ id, text }) => ({ id, text, vector: Buffer.alloc(1536) })),
  )
  expect(walk(4).found).toEqual(all.found.slice(0, 1))
  library['store'].run("UPDATE clipboard_embeddings SET vector = x'00' WHERE item_id = ?", all.found[5]!)
  expect(walk(4).found).toEqual([all.found[0], all.found[5]])
  expect(walk(4).calls).toBeLessThan(5)
  expect([...library.getStoredEmbeddings(1)].flat()).toHaveLength(698)
  expect([...library.getStoredEmbeddings(2)]).toEqual([])
})

it('plans reported clips and the walk through the library by turns', () => {
  const planner = new EmbeddingBackfillPlanner(1000)
  const place = { updatedAt: 9, rowid: 1 }
  for (const id of ['a', 'b', 'c', 'd', 'e', '']) planner.note(id)
  const first = planner.next(0)!
  expect(first).toEqual({ after: null })
  planner.done(0, first, ['x', 'x', 'x', 'x'], 4, place)
  const second = planner.next(0)!
  expect(second).toEqual({ ids: ['a', 'b', 'c', 'd', 'e'] })
  planner.done(0, second, ['a', 'b', 'c', 'd'], 4)
  expect(planner.next(0)).toEqual({ after: place })
  expect(planner.msUntilFullPass(0)).toBeNull()
  planner.done(0, { after: place }, [], 4, null)
  expect(planner.next(0)).toEqual({ ids: ['e'] })
  planner.done(0, { ids: ['e'] }, [], 4)
  expect(planner.next(999)).toBeNull()
  expect(planner.msUntilFullPass(400)).toBe(600)
  expect(planner.next(1000)).toEqual({ after: null })
  expect(planner.next(-1)).toEqual({ after: null })
})

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { builtPath } from '../platform/folders.ts'
import { REAL_SHAPE, REAL_VOCABULARY_SIZE, SPECIAL_TOKENS, writeSentenceModel } from '../test/sentence-model.ts'
import type { Figure } from './figure.ts'

const VECTORS = 100_000
const DIMENSION = 384
const PAGE = 1000

const words = Array.from({ length: REAL_VOCABULARY_SIZE - SPECIAL_TOKENS.length }, (_, at) => `word${at}`)
const sentence = (length: number) => Array.from({ length }, (_, at) => words[(at * 7919) % words.length]).join(' ')
const memory = () => process.memoryUsage.rss() / 2 ** 20

/** A model of the real one's size with random weights, in the program's own worker. */
export default async function measureSemanticSearch() {
  const folder = mkdtempSync(join(tmpdir(), 'vellumate-model-'))
  writeSentenceModel(folder, { words, ...REAL_SHAPE })
  const before = memory()
  const worker = new Worker(builtPath('embedding-worker.js'), { workerData: new SharedArrayBuffer(8) })
  const ask = (request: object, handover: ArrayBuffer[] = []) =>
    new Promise<void>((resolve, reject) => {
      worker.once('message', ({ ok, error }) => (ok ? resolve() : reject(new Error(error))))
      worker.postMessage({ id: 1, ...request }, handover)
    })
  const rows: Figure[] = []
  const measure = async (name: string, runs: number, act: () => Promise<void>, aim?: number) => {
    const times: number[] = []
    for (let run = 0; run < runs; run++) {
      const start = performance.now()
      await act()
      times.push(performance.now() - start)
    }
    const median = times.toSorted((a, b) => a - b)[Math.floor(runs / 2)]!
    rows.push({ name, value: median, unit: 'ms', aim })
  }

  try {
    await measure('loading the model', 1, () => ask({ type: 'init', modelPath: folder }))
    const embed = (length: number) => () => ask({ type: 'embed', texts: [sentence(length)] })
    await measure('one sentence of 12 words', 30, embed(12), 20)
    await measure('a clip of 500 words', 5, embed(500))
    const loaded = memory()
    for (let first = 0; first < VECTORS; first += PAGE) {
      const vectors = Float32Array.from({ length: PAGE * DIMENSION }, () => (Math.random() - 0.5) / 5.6)
      const ids = Array.from({ length: PAGE }, (_, at) => `clip ${first + at}`)
      await ask({ type: 'hydrate', ids, vectors: vectors.buffer }, [vectors.buffer])
    }
    const search = () => ask({ type: 'search', text: sentence(3), limit: 200 })
    await measure(`a query over ${VECTORS.toLocaleString('en')} clips`, 15, search, 250)
    rows.push({ name: 'memory of the model', value: loaded - before, unit: 'MB' })
    rows.push({ name: 'memory with all vectors', value: memory() - before, unit: 'MB' })
  } finally {
    await worker.terminate()
    rmSync(folder, { recursive: true, force: true })
  }
  return rows
}

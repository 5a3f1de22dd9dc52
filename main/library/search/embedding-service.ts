import { accessSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import type { SearchFilters } from '../../../packages/shared/search-filters.ts'
import { appFolders, builtPath } from '../../../platform/folders.ts'
import {
  SEARCH_EMBEDDING_DIMENSION,
  type EmbeddingReply,
  type EmbeddingRequest,
  type EmbeddingWorkerReply,
} from '../../workers/embedding-messages.ts'
import { RunGate } from '../../workers/run-gate.ts'
import type { ClipboardDatabase } from '../clipboard-database.ts'
import { EmbeddingBackfillPlanner, type BackfillQuery } from './embedding-backfill-planner.ts'
import type { EmbeddingCandidate, EmbeddingCursor } from './embedding-store.ts'
import type { SemanticMatch } from './rank-fusion.ts'

/** Raised with the model: vectors of another one cannot be compared. */
const SEARCH_EMBEDDING_VERSION = 1
const VECTOR_BYTES = SEARCH_EMBEDDING_DIMENSION * 4
const INDEX_BATCH_SIZE = 4
const FIRST_BATCH_AFTER_MS = 1500
const NEXT_BATCH_AFTER_MS = 750
/** Below this, two texts have little more in common than being text. */
const LEAST_SCORE = 0.24

interface Waiting {
  resolve(reply: EmbeddingReply): void
  reject(error: Error): void
}

interface ServiceOptions {
  /** The worker's script. */
  workerPath?: string
  modelPath?: string
}

/** Keeps a vector of each clip's meaning, and finds the clips that mean what a query says. */
export class EmbeddingService {
  private readonly database: ClipboardDatabase
  private readonly options: ServiceOptions
  private readonly backfill = new EmbeddingBackfillPlanner()
  private gate = new RunGate()
  private readonly pending = new Map<number, Waiting>()
  private worker: Worker | null = null
  private nextRequestId = 1
  private ready = false
  private indexing = false
  private indexTimer: NodeJS.Timeout | undefined
  private fullPassTimer: NodeJS.Timeout | undefined

  constructor(database: ClipboardDatabase, options: ServiceOptions = {}) {
    this.database = database
    this.options = options
  }

  /** Loads the model and the stored vectors. Fails when there is no model: searches then go by words alone. */
  async init(): Promise<void> {
    const { workerPath = builtPath('embedding-worker.js') } = this.options
    const { modelPath } = this
    // Most run without a model: the worker would load its engine only to find that out.
    accessSync(modelPath)
    this.gate = new RunGate()
    const worker = new Worker(workerPath, {
      workerData: this.gate.memory,
      env: { ...process.env, OMP_NUM_THREADS: '1', ORT_NUM_THREADS: '1' },
    })
    worker.unref()
    worker.on('message', (reply: EmbeddingWorkerReply) => this.settle(reply))
    const fail = (error: Error) => this.worker === worker && this.fail(error)
    worker.on('error', fail)
    worker.on('exit', () => fail(new Error('Embedding worker is unavailable')))
    this.worker = worker
    process.once('exit', this.closeGate)

    try {
      await this.request({ type: 'init', modelPath })
      await this.hydrate()
    } catch (error) {
      this.dispose() // Nothing else will ask the worker anything.
      throw error
    }
    if (this.worker !== worker) return
    this.ready = true
    this.scheduleIndex(FIRST_BATCH_AFTER_MS)
  }

  /** Whether the model is loaded, or on its way. */
  isOn(): boolean {
    return this.worker !== null
  }

  isReady(): boolean {
    return this.ready
  }

  /** Whether there is a model to load; what it finds is another matter. */
  hasModel(): boolean {
    return existsSync(join(this.modelPath, 'vocab.txt'))
  }

  private get modelPath(): string {
    return this.options.modelPath ?? join(appFolders().resources, 'models', 'all-MiniLM-L6-v2')
  }

  /** Takes note of a changed clip, and sees to it soon. */
  scheduleIndex(delayMs = 500, changedItemId?: string): void {
    if (changedItemId) this.backfill.note(changedItemId)
    if (!this.ready || this.indexing || this.indexTimer) return
    this.indexTimer = setTimeout(() => {
      this.indexTimer = undefined
      void this.indexNextBatch()
    }, delayMs).unref()
  }

  /** The clips whose meaning is nearest to the query's, best first; their content stays behind. */
  async semanticMatches(query: string, filters: SearchFilters, limit = 200): Promise<SemanticMatch[]> {
    if (!this.ready || !query.trim()) return []
    const { matches = [] } = await this.request({ type: 'search', text: query, limit })
    if (!this.ready) return []
    const scores = new Map(matches.filter(({ score }) => score >= LEAST_SCORE).map(({ id, score }) => [id, score]))
    const { deviceId, devicePlatforms } = filters
    return (
      this.database
        .getListItemsByIds([...scores.keys()], filters)
        // One that became a secret since it was indexed is no longer to be found by its meaning.
        .filter(({ metadata }) => metadata.sensitive !== true)
        .filter(({ metadata }) => !deviceId || metadata.deviceId === deviceId)
        .filter(({ metadata }) => !devicePlatforms?.length || devicePlatforms.includes(metadata.devicePlatform ?? ''))
        .map((item) => ({ ...item, score: scores.get(item.id)! }))
    )
  }

  /** Until the next `init`. */
  dispose(): void {
    clearTimeout(this.indexTimer)
    clearTimeout(this.fullPassTimer)
    this.indexTimer = this.fullPassTimer = undefined
    this.ready = false
    process.off('exit', this.closeGate)
    this.closeGate()
    void this.worker?.terminate()
    this.fail(new Error('The embedding worker was stopped'))
  }

  private readonly closeGate = () => this.gate.close()

  private request(request: EmbeddingRequest, handover: ArrayBuffer[] = []): Promise<EmbeddingReply> {
    const { worker } = this
    if (!worker) return Promise.reject(new Error('Embedding worker is unavailable'))
    const id = this.nextRequestId++
    return new Promise((resolve, reject) => {
      this.pending.set(id, { resolve, reject })
      worker.postMessage({ id, ...request }, handover)
    })
  }

  private settle(reply: EmbeddingWorkerReply): void {
    const waiting = this.pending.get(reply.id)
    this.pending.delete(reply.id)
    if (reply.ok) waiting?.resolve(reply)
    else waiting?.reject(new Error(reply.error || 'Embedding worker failed'))
  }

  private fail(error: Error): void {
    this.ready = false
    this.worker = null
    for (const { reject } of this.pending.values()) reject(error)
    this.pending.clear()
  }

  private async hydrate(): Promise<void> {
    for (const page of this.database.getStoredEmbeddings(SEARCH_EMBEDDING_VERSION)) {
      const vectors = new Uint8Array(page.length * VECTOR_BYTES)
      for (const [at, { vector }] of page.entries()) vectors.set(vector, at * VECTOR_BYTES)
      const ids = page.map(({ id }) => id)
      await this.request({ type: 'hydrate', ids, vectors: vectors.buffer }, [vectors.buffer])
    }
  }

  /** The next clips without a vector, found in steps between which the program goes on. */
  private async findRows(query: BackfillQuery): Promise<{ rows: EmbeddingCandidate[]; last: EmbeddingCursor | null }> {
    const rows: EmbeddingCandidate[] = []
    let last = query.after ?? null
    for (;;) {
      const missing = INDEX_BATCH_SIZE - rows.length
      const batch = this.database.getEmbeddingBackfillBatch(SEARCH_EMBEDDING_VERSION, missing, query.ids, last)
      rows.push(...batch.rows)
      last = batch.next
      if (!last || rows.length === INDEX_BATCH_SIZE) return { rows, last }
      await nextTurn()
      if (!this.ready) return { rows: [], last }
    }
  }

  private async indexNextBatch(): Promise<void> {
    if (!this.ready || this.indexing) return
    const query = this.backfill.next(Date.now())
    if (!query) return this.armFullPass()
    this.indexing = true
    let rows: EmbeddingCandidate[] = []
    let isStored = false
    try {
      const found = await this.findRows(query)
      if (!this.ready) return
      rows = found.rows
      const ids = rows.map(({ id }) => id)
      this.backfill.done(Date.now(), query, ids, INDEX_BATCH_SIZE, found.last)
      if (rows.length > 0) isStored = await this.index(rows)
    } catch (error) {
      if (this.ready) console.warn('[embeddings] index batch failed:', (error as Error).message)
    } finally {
      this.indexing = false
    }
    if (!isStored) for (const { id } of rows) this.backfill.note(id)
    if (this.backfill.next(Date.now())) this.scheduleIndex(NEXT_BATCH_AFTER_MS)
    else this.armFullPass()
  }

  /** Returns whether the vectors were kept. */
  private async index(rows: readonly EmbeddingCandidate[]): Promise<boolean> {
    const ids = rows.map(({ id }) => id)
    const { vectors, dimension } = await this.request({ type: 'index', ids, texts: rows.map(({ text }) => text) })
    if (!this.ready || !vectors || dimension !== SEARCH_EMBEDDING_DIMENSION) return false
    this.database.saveEmbeddings(
      SEARCH_EMBEDDING_VERSION,
      rows.map(({ id, text }, at) => ({ id, text, vector: Buffer.from(vectors, at * VECTOR_BYTES, VECTOR_BYTES) })),
    )
    return true
  }

  private armFullPass(): void {
    const wait = this.backfill.msUntilFullPass(Date.now())
    if (this.fullPassTimer || !this.ready || wait === null) return
    this.fullPassTimer = setTimeout(() => {
      this.fullPassTimer = undefined
      this.scheduleIndex(0)
    }, wait).unref()
  }
}

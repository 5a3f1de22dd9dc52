import { parentPort, workerData } from 'node:worker_threads'
import {
  SEARCH_EMBEDDING_DIMENSION as DIMENSION,
  type EmbeddingReply,
  type EmbeddingRequest,
  type EmbeddingWorkerReply,
  type EmbeddingWorkerRequest,
} from './embedding-messages.ts'
import { RunGate } from './run-gate.ts'
import { loadSentenceModel, type SentenceModel } from './sentence-model.ts'
import { VectorIndex } from './vector-index.ts'

if (!parentPort) throw new Error('Embedding worker requires a parent port')
const port = parentPort

const gate = new RunGate(workerData as SharedArrayBuffer)
const index = new VectorIndex(DIMENSION)
let loaded: SentenceModel | undefined

function model(): SentenceModel {
  if (!loaded) throw new Error('Embedding model is not initialized')
  return loaded
}

async function answer(request: EmbeddingRequest): Promise<EmbeddingReply> {
  switch (request.type) {
    case 'init':
      if (!request.modelPath) throw new Error('Missing local model path')
      loaded = await loadSentenceModel(request.modelPath, gate)
      return {}
    case 'hydrate': {
      const { ids = [], vectors = new ArrayBuffer(0) } = request
      for (const [at, id] of ids.entries()) index.set(id, new Float32Array(vectors, at * DIMENSION * 4, DIMENSION))
      return { count: ids.length }
    }
    case 'search':
      return { matches: index.search(await model().embed(request.text ?? ''), request.limit ?? 200) }
    default: {
      // One text at a time: a search that comes meanwhile waits for one text, not for all.
      const { ids = [], texts = [] } = request
      const vectors = new Float32Array(texts.length * DIMENSION)
      for (const [at, text] of texts.entries()) vectors.set(await model().embed(text), at * DIMENSION)
      if (request.type === 'index')
        for (const [at, id] of ids.entries()) index.set(id, vectors.subarray(at * DIMENSION, (at + 1) * DIMENSION))
      return { count: texts.length, dimension: DIMENSION, vectors: vectors.buffer }
    }
  }
}

port.on('message', async ({ id, ...request }: EmbeddingWorkerRequest) => {
  let reply: EmbeddingWorkerReply
  try {
    reply = { id, ok: true, ...(await answer(request)) }
  } catch (error) {
    reply = { id, ok: false, error: error instanceof Error ? error.message : String(error) }
  }
  port.postMessage(reply, reply.ok && reply.vectors ? [reply.vectors] : [])
})

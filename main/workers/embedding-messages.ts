import type { VectorMatch } from './vector-index.ts'

/** Values of one sentence embedding. */
export const SEARCH_EMBEDDING_DIMENSION = 384

/** What the embedding worker is asked. Lists of vectors travel as one buffer of 32-bit floats, handed over. */
export type EmbeddingRequest =
  | { type: 'init'; modelPath?: string }
  | { type: 'hydrate'; ids?: string[]; vectors?: ArrayBuffer }
  | { type: 'search'; text?: string; limit?: number }
  | { type: 'index' | 'embed'; ids?: string[]; texts?: string[] }

export interface EmbeddingReply {
  count?: number
  dimension?: number
  vectors?: ArrayBuffer
  matches?: VectorMatch[]
}

export type EmbeddingWorkerRequest = EmbeddingRequest & { id: number }
export type EmbeddingWorkerReply = { id: number } & (({ ok: true } & EmbeddingReply) | { ok: false; error: string })

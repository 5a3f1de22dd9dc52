import { MASK } from '../../../packages/shared/sensitive-content.ts'
import type { SqlValue, Store } from '../store/store.ts'

/** Place in a walk through all clips, newest first. */
export interface EmbeddingCursor {
  updatedAt: number
  rowid: number
}

/** A clip whose text has no vector yet, or has changed since. */
export interface EmbeddingCandidate extends EmbeddingCursor {
  id: string
  text: string
}

interface EmbeddingBatch {
  rows: EmbeddingCandidate[]
  /** Where the walk goes on; null at its end. */
  next: EmbeddingCursor | null
}

/** So many clips are looked at in one go: a few milliseconds. */
const SLICE = 250

const TEXT = "trim(title || ' ' || preview || ' ' || search_text, ' ' || char(9, 10, 13))"

/** A picture says nothing until it has a caption, and a secret is not to be found by what it means. */
function candidates(store: Store, modelVersion: number, where: string, value: SqlValue, limit: number) {
  return store.all<EmbeddingCandidate>(
    `SELECT id, text, updatedAt, rowid FROM (
       SELECT id, ${TEXT} AS text, clipboard_items.updated_at AS updatedAt, clipboard_items.rowid AS rowid
       FROM clipboard_items WHERE ${where} AND search_index_version = 1 AND title <> '${MASK}'
         AND NOT (type = 'image' AND trim(search_text) = '')) AS clip
     WHERE text <> '' AND NOT EXISTS (
       SELECT 1 FROM clipboard_embeddings WHERE item_id = clip.id AND model_version = ? AND source_text = clip.text
         AND length(vector) = 1536)
     ORDER BY updatedAt DESC, rowid LIMIT ?`,
    value,
    modelVersion,
    limit,
  )
}

/**
 * Clips that need a vector: among those named, or among the next ones of a walk through the library. The walk looks at
 * some hundred clips a call, and may find none among them.
 */
export function getEmbeddingBackfillBatch(
  store: Store,
  modelVersion: number,
  limit: number,
  ids?: readonly string[],
  after?: EmbeddingCursor | null,
): EmbeddingBatch {
  if (ids) {
    const named = 'id IN (SELECT value FROM json_each(?))'
    return { rows: candidates(store, modelVersion, named, JSON.stringify(ids), limit), next: null }
  }
  const from = after ?? { updatedAt: Number.MAX_SAFE_INTEGER, rowid: 0 }
  const slice = store.all<EmbeddingCursor>(
    `SELECT updated_at AS updatedAt, rowid FROM clipboard_items INDEXED BY idx_items_updated
     WHERE updated_at <= ? AND (updated_at < ? OR rowid > ?) ORDER BY updated_at DESC, rowid LIMIT ${SLICE}`,
    from.updatedAt,
    from.updatedAt,
    from.rowid,
  )
  const looked = JSON.stringify(slice.map(({ rowid }) => rowid))
  const among = 'clipboard_items.rowid IN (SELECT value FROM json_each(?))'
  const rows = slice.length > 0 ? candidates(store, modelVersion, among, looked, limit) : []
  const isEnd = slice.length < SLICE && rows.length < limit
  const last = rows.length === limit ? rows.at(-1)! : slice.at(-1)
  return { rows, next: isEnd || !last ? null : { updatedAt: last.updatedAt, rowid: last.rowid } }
}

interface EmbeddedText {
  id: string
  text: string
  vector: Buffer
}

/** Keeps the vectors of some clips; those of clips that have gone meanwhile are skipped. */
export function saveEmbeddings(store: Store, modelVersion: number, rows: readonly EmbeddedText[], now = Date.now()) {
  store.transaction(() => {
    for (const { id, text, vector } of rows)
      store.run(
        `INSERT OR REPLACE INTO clipboard_embeddings (item_id, model_version, source_text, vector, updated_at)
         SELECT id, ?, ?, ?, ? FROM clipboard_items WHERE id = ? AND title <> '${MASK}'`,
        modelVersion,
        text,
        vector,
        now,
        id,
      )
  })
}

const PAGE = 500

/** All vectors of a version, some hundred at a time: those of a large library would stop the shelf for a while. */
export function* getStoredEmbeddings(store: Store, modelVersion: number): Generator<{ id: string; vector: Buffer }[]> {
  for (let last = 0; ;) {
    const page = store.all<{ rowid: number; id: string; vector: Buffer }>(
      `SELECT rowid, item_id AS id, vector FROM clipboard_embeddings NOT INDEXED
       WHERE rowid > ? AND model_version = ? AND length(vector) = 1536 ORDER BY rowid LIMIT ${PAGE}`,
      last,
      modelVersion,
    )
    if (page.length === 0) return
    last = page.at(-1)!.rowid
    yield page
  }
}

import type {
  ClipFlags,
  ClipboardItem,
  ClipboardLightItem,
  ClipboardListItem,
  ClipType,
  ItemMetadata,
} from '../../../packages/shared/clip.ts'
import { LONG_TEXT } from '../../../packages/shared/list-item.ts'
import { RECOVERY_CLIP_ID } from '../../../packages/shared/recovery-clip.ts'
import { contentOf } from '../store/clip-content.ts'
import { CARD_COLUMNS } from '../store/clip-table.ts'
import { openTexts, type SealedTexts } from '../store/sensitive-texts.ts'
import type { Store } from '../store/store.ts'
import { withPresentFiles } from './moved-files.ts'

/** A row of `clipboard_items` as far as records are built from it. */
export interface ClipRow extends SealedTexts {
  id: string
  type: ClipType
  content: string
  is_favorite: number
  is_pinned: number
  copy_count: number
  source_app: string | null
  created_at: number
  updated_at: number
  hash: string
}

export interface FlagColumns {
  is_pinned: number
  is_favorite: number
}

export const flagsOfRow = ({ is_pinned, is_favorite }: FlagColumns): ClipFlags => ({
  isPinned: is_pinned === 1,
  isFavorite: is_favorite === 1,
})

/** Columns of the full clip. */
export const ITEM_COLUMNS = `content, ${CARD_COLUMNS}`
/** Columns of the list form: pictures and long texts stay behind, cards draw their thumbnail or preview. */
export const LIST_COLUMNS = `CASE WHEN type = 'image' OR octet_length(content) >= ${LONG_TEXT} THEN '' ELSE content END
  AS content, ${CARD_COLUMNS}`
/** Columns of the forms without content. */
export const LIGHT_COLUMNS = `'' AS content, ${CARD_COLUMNS}`

/** Unseals and parses; a record that cannot be read is an empty one, so that it never fails a list. */
export const parseMetadata = (store: Store, stored: string | null | undefined): ItemMetadata =>
  openTexts(store, { title: '', preview: '', metadata: stored ?? '' })?.metadata ?? {}

/** The metadata to change and store again: null when it cannot be read and has to stay as it is. */
export const readableMetadata = (store: Store, stored: string): ItemMetadata | null =>
  openTexts(store, { title: '', preview: '', metadata: stored })?.metadata ?? null

type CardRow = Omit<ClipRow, 'content'>

function toRecord(store: Store, row: CardRow, collectionIds: string[], contentFor: (metadata: ItemMetadata) => string) {
  const { title, preview, metadata } = openTexts(store, row) ?? { title: row.title, preview: row.preview, metadata: {} }
  const content = contentFor(metadata)
  const hasFiles = row.type === 'file' || (row.type === 'html' && Boolean(metadata.localAssets))
  return {
    id: row.id,
    type: row.type,
    preview,
    title,
    ...(hasFiles ? withPresentFiles(store, { content, metadata }) : { content, metadata }),
    ...flagsOfRow(row),
    copyCount: row.copy_count,
    sourceApp: row.source_app || null,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    hash: row.hash,
    collectionIds,
  }
}

export const rowToItem = (store: Store, row: ClipRow, collectionIds: string[] = []): ClipboardItem =>
  toRecord(store, row, collectionIds, () => store.cipher.decrypt(row.content))

export const rowToListItem = (store: Store, row: ClipRow, collectionIds: string[] = []): ClipboardListItem =>
  toRecord(store, row, collectionIds, ({ thumbnail }) =>
    row.type === 'image' && typeof thumbnail === 'string' ? '' : store.cipher.decrypt(row.content),
  )

export const rowToLightItem = (store: Store, row: CardRow): ClipboardLightItem => toRecord(store, row, [], () => '')

/** The full clip of one row, its content from memory where it is known. */
export const itemOfRow = (store: Store, row: CardRow, content = contentOf(store, row.id)): ClipboardItem =>
  toRecord(store, row, collectionIdsForHash(store, row.hash), () => content)

export function collectionIdsForHash(store: Store, hash: string): string[] {
  return store
    .all<{ collection_id: string }>('SELECT collection_id FROM collection_items WHERE item_hash = ?', hash)
    .map((membership) => membership.collection_id)
}

export function getCollectionIds(store: Store, id: string): string[] {
  const hash = getHashForId(store, id)
  return hash ? collectionIdsForHash(store, hash) : []
}

/** The hashes of the clips that keep accounts' recovery codes. */
export const recoveryCodes = (store: Store): Set<string> =>
  new Set(
    store
      .all<{ hash: string }>(`SELECT hash FROM clipboard_items WHERE id GLOB '${RECOVERY_CLIP_ID}*'`)
      .map(({ hash }) => hash),
  )

export const getHashForId = (store: Store, id: string): string | null =>
  store.get<{ hash: string }>('SELECT hash FROM clipboard_items WHERE id = ?', id)?.hash ?? null

/** The collections of many clips in one query. */
export function collectionIdsByHash(store: Store, hashes: readonly string[]): Map<string, string[]> {
  const found = new Map<string, string[]>()
  if (hashes.length === 0) return found
  const memberships = store.all<{ item_hash: string; collection_id: string }>(
    'SELECT item_hash, collection_id FROM collection_items WHERE item_hash IN (SELECT value FROM json_each(?))',
    JSON.stringify([...new Set(hashes)]),
  )
  for (const { item_hash, collection_id } of memberships) {
    const ids = found.get(item_hash)
    if (ids) ids.push(collection_id)
    else found.set(item_hash, [collection_id])
  }
  return found
}

/** Maps many rows, each with the collections of its content. */
export function rowsToRecords<Record>(
  store: Store,
  rows: readonly ClipRow[],
  toRecord: (store: Store, row: ClipRow, collectionIds: string[]) => Record,
): Record[] {
  const collections = collectionIdsByHash(
    store,
    rows.map((row) => row.hash),
  )
  return rows.map((row) => toRecord(store, row, collections.get(row.hash) ?? []))
}

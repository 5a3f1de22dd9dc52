import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import {
  SYSTEM_COLLECTIONS,
  type SearchFilters,
  type SmartCollectionRule,
} from '../../../packages/shared/search-filters.ts'
import { LIGHT_COLUMNS, rowsToRecords, rowToListItem, type ClipRow } from './clip-records.ts'
import { matchesSmartCollectionRule, parseRules } from './smart-collections.ts'
import type { Store } from '../store/store.ts'

/**
 * The cards of some live clips, in the order of their ids, that pass the filters on type, favourites and collection.
 * The other filters are the caller's.
 */
export function getListItemsByIds(store: Store, ids: readonly string[], filters: SearchFilters): ClipboardListItem[] {
  if (ids.length === 0) return []
  const rows = store.all<ClipRow>(
    `SELECT ${LIGHT_COLUMNS} FROM clipboard_items WHERE deleted_at IS NULL AND id IN (SELECT value FROM json_each(?))`,
    JSON.stringify(ids),
  )
  const cards = new Map(rowsToRecords(store, rows, rowToListItem).map((card) => [card.id, card]))
  const isInCollection = collectionTest(store, filters.collectionId)
  return ids
    .flatMap((id) => cards.get(id) ?? [])
    .filter(
      (card) =>
        (!filters.type || card.type === filters.type) &&
        (!filters.favoritesOnly || card.isFavorite) &&
        isInCollection(card),
    )
}

function collectionTest(store: Store, id: string | undefined): (card: ClipboardListItem) => boolean {
  if (!id || id === SYSTEM_COLLECTIONS.ALL) return () => true
  if (id === SYSTEM_COLLECTIONS.FAVORITES) return (card) => card.isFavorite
  if (id === SYSTEM_COLLECTIONS.PINNED) return (card) => card.isPinned
  const rule = smartRule(store, id)
  return rule ? (card) => matchesSmartCollectionRule(card, rule) : (card) => card.collectionIds.includes(id)
}

function smartRule(store: Store, id: string): SmartCollectionRule | null {
  const collection = store.get<{ kind: string; rules: string | null }>(
    'SELECT kind, rules FROM collections WHERE id = ?',
    id,
  )
  return collection?.kind === 'smart' ? parseRules(collection.rules) : null
}

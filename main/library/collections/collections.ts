import { randomUUID } from 'node:crypto'
import type { Collection, CollectionKind, SmartCollectionRule } from '../../../packages/shared/search-filters.ts'
import { addWaitingMemberships } from './memberships.ts'
import { plannedCollection } from './planned-collection.ts'
import { countSmart, parseRules } from '../clips/smart-collections.ts'
import type { Store } from '../store/store.ts'

interface CollectionRow {
  id: string
  name: string
  sort_order: number
  is_system: number
  kind: CollectionKind | null
  rules: string | null
  enabled: number | null
  created_at: number
}

const toCollection = (row: CollectionRow): Collection => ({
  id: row.id,
  name: row.name,
  sortOrder: row.sort_order,
  isSystem: row.is_system === 1,
  kind: row.kind || 'manual',
  rules: parseRules(row.rules),
  enabled: row.enabled !== 0,
  createdAt: row.created_at,
})

/** All collections without their counts, which take a look at the clips. */
export const listCollections = (store: Store): Collection[] =>
  store.all<CollectionRow>('SELECT * FROM collections ORDER BY sort_order').map(toCollection)

/** The collections as users see them. Each counts what it shows: its live clips, and those awaited from other devices. */
export function getCollections(store: Store): Collection[] {
  const members = new Map(
    store
      .all<{ id: string; count: number }>(
        `SELECT collection_id AS id, count(*) AS count FROM collection_items AS member
         WHERE EXISTS (SELECT 1 FROM clipboard_items WHERE hash = member.item_hash AND deleted_at IS NULL)
           OR NOT EXISTS (SELECT 1 FROM clipboard_items WHERE hash = member.item_hash) GROUP BY 1`,
      )
      .map(({ id, count }) => [id, count]),
  )
  const gone = plannedCollection()
  const shown = listCollections(store).filter(({ id }) => id !== gone)
  return shown.map((collection) => {
    if (collection.kind === 'manual') return { ...collection, itemCount: members.get(collection.id) ?? 0 }
    if (collection.kind === 'smart' && collection.rules)
      return { ...collection, itemCount: countSmart(store, collection.rules) }
    return collection
  })
}

function addCollection(store: Store, name: string, kind: 'manual' | 'smart', rules: SmartCollectionRule | null) {
  const last = store.get<{ last: number }>('SELECT coalesce(max(sort_order), 0) AS last FROM collections')!.last
  const collection: Collection = {
    id: randomUUID(),
    name,
    sortOrder: last + 1,
    isSystem: false,
    kind,
    rules,
    enabled: true,
    createdAt: Date.now(),
  }
  insertCollection(store, collection)
  return collection
}

/** Does nothing when the id exists. */
export function insertCollection(store: Store, collection: Collection): void {
  store.run(
    `INSERT OR IGNORE INTO collections (id, name, sort_order, is_system, kind, rules, enabled, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    collection.id,
    collection.name,
    collection.sortOrder,
    collection.isSystem ? 1 : 0,
    collection.kind,
    collection.rules && JSON.stringify(collection.rules),
    collection.enabled ? 1 : 0,
    collection.createdAt,
  )
}

export const createCollection = (store: Store, name: string): Collection => ({
  ...addCollection(store, name, 'manual', null),
  itemCount: 0,
})

export const createSmartCollection = (store: Store, name: string, rules: SmartCollectionRule): Collection => ({
  ...addCollection(store, name, 'smart', rules),
  itemCount: countSmart(store, rules),
})

export function updateSmartCollection(store: Store, id: string, name: string, rules: SmartCollectionRule): void {
  store.run(
    "UPDATE collections SET name = ?, rules = ? WHERE id = ? AND kind = 'smart' AND is_system = 0",
    name,
    JSON.stringify(rules),
    id,
  )
}

export function setCollectionEnabled(store: Store, id: string, enabled: boolean): void {
  store.run('UPDATE collections SET enabled = ? WHERE id = ?', enabled ? 1 : 0, id)
}

export function renameCollection(store: Store, id: string, name: string): void {
  store.run('UPDATE collections SET name = ? WHERE id = ? AND is_system = 0', name, id)
}

/** Its memberships go with it. */
export function deleteCollection(store: Store, id: string): void {
  store.run('DELETE FROM collections WHERE id = ? AND is_system = 0', id)
}

export function reorderCollections(store: Store, orderedIds: readonly string[]): void {
  store.transaction(() => {
    for (const [position, id] of orderedIds.entries())
      store.run('UPDATE collections SET sort_order = ? WHERE id = ?', position, id)
  })
}

const ownCollections = (store: Store, kind: 'manual' | 'smart') =>
  store
    .all<CollectionRow>('SELECT * FROM collections WHERE kind = ? AND is_system = 0 ORDER BY sort_order', kind)
    .map(toCollection)

/** The user's smart collections, for the first upload. */
export const getSyncableCollections = (store: Store) => ownCollections(store, 'smart')
/** The collections that the user fills by hand: they are part of the first upload too. */
export const getManualCollections = (store: Store) => ownCollections(store, 'manual')

type CloudCollection = Pick<Collection, 'id' | 'kind' | 'sortOrder' | 'enabled' | 'isSystem'> &
  Partial<Pick<Collection, 'name' | 'rules'>>

export function upsertCollectionFromCloud(store: Store, input: CloudCollection): void {
  const rules = input.rules ? JSON.stringify(input.rules) : null
  const known = store.run(
    `UPDATE collections SET enabled = ?, sort_order = ?, kind = ?, name = coalesce(?, name), rules = coalesce(?, rules)
     WHERE id = ?`,
    input.enabled ? 1 : 0,
    input.sortOrder,
    input.kind,
    input.name ?? null,
    rules,
    input.id,
  )
  if (known > 0) return
  insertCollection(store, { ...input, name: input.name ?? '', rules: input.rules ?? null, createdAt: Date.now() })
  addWaitingMemberships(store, input.id)
}

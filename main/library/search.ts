import type { ClipboardListItem } from '../../packages/shared/clip.ts'
import {
  SYSTEM_COLLECTIONS,
  type SearchFilters,
  type SmartCollectionRule,
} from '../../packages/shared/search-filters.ts'
import { readPage, type Selection } from './clip-pages.ts'
import { rowsToRecords, rowToListItem } from './clip-records.ts'
import { findPage } from './full-text-search.ts'
import { scheduleThumbnailBackfill } from './lazy-thumbnails.ts'
import { prependPendingMembershipGhosts } from './pending-members.ts'
import { parseSearchQuery, type ParsedSearchQuery, type TimeRange } from './query-language.ts'
import { applyStructuredFilters, matchesMentionedDates, rankClipboardItems } from './ranking.ts'
import { smartConditions } from './smart-collections.ts'
import type { SqlValue, Store } from './store.ts'

/** What a search may ask beyond the filters of the shelf. */
interface Scope extends SearchFilters {
  created?: TimeRange | null
}

/** The members of a collection: views over flags, clips that rules select, or clips chosen one by one. */
function collectionSelection(store: Store, id: string | undefined): Selection {
  const flagged = (condition: string): Selection => ({ join: '', conditions: [condition], values: [] })
  if (!id || id === SYSTEM_COLLECTIONS.ALL) return { join: '', conditions: [], values: [] }
  if (id === SYSTEM_COLLECTIONS.FAVORITES) return flagged('is_favorite = 1')
  if (id === SYSTEM_COLLECTIONS.PINNED) return flagged('is_pinned = 1')
  const collection = store.get<{ kind: string; rules: string | null }>(
    'SELECT kind, rules FROM collections WHERE id = ?',
    id,
  )
  if (collection?.kind === 'smart' && collection.rules)
    return { join: '', ...smartConditions(JSON.parse(collection.rules) as SmartCollectionRule) }
  const join = 'JOIN collection_items AS member ON member.item_hash = clipboard_items.hash AND member.collection_id = ?'
  return { join, conditions: [], values: [id] }
}

function selectionOf(store: Store, scope: Scope): Selection {
  const { join, conditions, values } = collectionSelection(store, scope.collectionId)
  const asked: [condition: string, ...values: SqlValue[]][] = []
  if (scope.type) asked.push(['clipboard_items.type = ?', scope.type])
  if (scope.favoritesOnly) asked.push(['is_favorite = 1'])
  if (scope.deviceId) asked.push(['device_id = ?', scope.deviceId])
  if (scope.devicePlatforms?.length)
    asked.push(['device_platform IN (SELECT value FROM json_each(?))', JSON.stringify(scope.devicePlatforms)])
  if (scope.kind) asked.push(['clip_kind = ?', scope.kind])
  if (scope.created) asked.push(['created_at BETWEEN ? AND ?', scope.created.startMs, scope.created.endMs])
  return {
    join,
    conditions: [...conditions, ...asked.map(([condition]) => condition)],
    values: [...values, ...asked.flatMap(([, ...bound]) => bound)],
  }
}

/** The clips that hold every word of the query, or all of them for a blank one, newest first. */
export function search(store: Store, filters: Scope, limit = 10_000, offset = 0): ClipboardListItem[] {
  const rows = readPage(store, findPage(store, selectionOf(store, filters), filters.query, limit, offset))
  const items = rowsToRecords(store, rows, rowToListItem)
  scheduleThumbnailBackfill(store, items)
  return prependPendingMembershipGhosts(store, items, filters, offset)
}

const MIN_CANDIDATES = 200

/**
 * Reads the query as a person means it: "receipts from mail last week" finds by words, narrows by time, kind,
 * application, device and sender, and puts the best answers first.
 */
export function smartSearch(
  store: Store,
  filters: SearchFilters,
  limit = 10_000,
  offset = 0,
  now = Date.now(),
): ClipboardListItem[] {
  if (!filters.query.trim()) return search(store, filters, limit, offset)
  const parsed = parseSearchQuery(filters.query, now)
  const candidateLimit = Math.max(MIN_CANDIDATES, offset + 3 * limit)
  const find = (query: string) => findCandidates(store, { ...filters, query }, parsed, candidateLimit)
  const narrow = (items: ClipboardListItem[]) =>
    applyStructuredFilters(items, parsed, { explicitKind: filters.kind, explicitType: filters.type })

  let candidates = find(parsed.stripped)
  if (candidates.length === 0 && parsed.stripped !== filters.query) candidates = find(filters.query)
  if (candidates.length === 0 && parsed.hasStructuredHints) candidates = find('')
  if (candidates.length === 0) return []

  let found = narrow(candidates)
  if (found.length === 0 && parsed.hasStructuredHints) {
    const newest = find('')
    found = narrow(newest)
    const { timeRange } = parsed
    if (found.length === 0 && parsed.kindHint && timeRange)
      found = newest.filter(({ createdAt }) => createdAt >= timeRange.startMs && createdAt <= timeRange.endMs)
  }
  if (found.length === 0 && parsed.timeRange) {
    const { timeRange } = parsed
    found = candidates.filter((item) => matchesMentionedDates(item, timeRange))
  }
  const ranked = rankClipboardItems(found, parsed.stripped, undefined, now)
  const answers = ranked.length > 0 ? ranked : found.toSorted((a, b) => b.updatedAt - a.updatedAt)
  return answers.slice(offset, offset + limit)
}

/**
 * The newest clips that match. When there are more than are looked at, those that the query's time, type or kind
 * leaves over may lie further back: they are asked for by name.
 */
function findCandidates(
  store: Store,
  filters: SearchFilters,
  { timeRange, typeHint, kindHint }: ParsedSearchQuery,
  limit: number,
): ClipboardListItem[] {
  const newest = search(store, filters, limit)
  if (newest.length < limit || !(timeRange || typeHint || kindHint)) return newest
  const scope: Scope = {
    ...filters,
    type: filters.type ?? typeHint ?? undefined,
    kind: filters.kind ?? kindHint ?? undefined,
    created: timeRange,
  }
  const known = new Set(newest.map(({ id }) => id))
  return [...newest, ...search(store, scope, limit).filter(({ id }) => !known.has(id))]
}

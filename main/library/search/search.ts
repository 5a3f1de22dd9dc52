import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { SYSTEM_COLLECTIONS, type SearchFilters } from '../../../packages/shared/search-filters.ts'
import type { Selection } from '../clips/clip-pages.ts'
import { findPage, type SearchScope } from './full-text-search.ts'
import { scheduleThumbnailBackfill } from '../clips/lazy-thumbnails.ts'
import { awaitedCards } from '../collections/pending-members.ts'
import { parseSearchQuery, type ParsedSearchQuery, type TimeRange } from './query-language.ts'
import { readCards } from '../clips/read-cards.ts'
import { applyStructuredFilters, hasNamedSource, matchesMentionedDates, rankClipboardItems } from './ranking.ts'
import { parseRules, smartConditions } from '../clips/smart-collections.ts'
import type { SqlValue, Store } from '../store/store.ts'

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
  const rules = collection?.kind === 'smart' ? parseRules(collection.rules) : null
  if (rules) return { join: '', ...smartConditions(rules) }
  const join = 'JOIN collection_items AS member ON member.item_hash = clipboard_items.hash AND member.collection_id = ?'
  return { join, conditions: [], values: [id] }
}

function selectionOf(store: Store, scope: Scope): SearchScope {
  const { join, conditions, values } = collectionSelection(store, scope.collectionId)
  const asked: [condition: string, ...values: SqlValue[]][] = []
  if (scope.type) asked.push(['clipboard_items.type = ?', scope.type])
  if (scope.favoritesOnly) asked.push(['is_favorite = 1'])
  if (scope.deviceId) asked.push(['device_id = ?', scope.deviceId])
  if (scope.devicePlatforms?.length)
    asked.push(['device_platform IN (SELECT value FROM json_each(?))', JSON.stringify(scope.devicePlatforms)])
  if (scope.kind) asked.push(['clip_kind = ?', scope.kind])
  return {
    join,
    conditions: [...conditions, ...asked.map(([condition]) => condition)],
    values: [...values, ...asked.flatMap(([, ...bound]) => bound)],
    created: scope.created,
  }
}

/** The clips that hold every word of the query, or all of them for a blank one, newest first. */
export function search(store: Store, filters: Scope, limit = 10_000, offset = 0): ClipboardListItem[] {
  // The page counts every card that it got: those of awaited clips push the others back.
  const awaited = awaitedCards(store, filters)
  const first = awaited.slice(offset, offset + limit)
  const behind = Math.max(0, offset - awaited.length)
  const rows = findPage(store, selectionOf(store, filters), filters.query, limit - first.length, behind)
  const items = readCards(store, rows)
  scheduleThumbnailBackfill(store, items)
  return [...first, ...items]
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
  const found = findMeant(store, filters, parsed, Math.max(MIN_CANDIDATES, offset + 3 * limit), now)
  const ranked = rankClipboardItems(found, parsed.stripped, undefined, now)
  const answers = ranked.length > 0 ? ranked : found.toSorted((a, b) => b.updatedAt - a.updatedAt)
  return answers.slice(offset, offset + limit)
}

/**
 * The clips that a query means, at most `limit` in each attempt. Where its words and hints together find nothing, the
 * hints alone count, then its time alone, then a day that a text mentions.
 */
function findMeant(
  store: Store,
  filters: SearchFilters,
  parsed: ParsedSearchQuery,
  limit: number,
  now: number,
): ClipboardListItem[] {
  const { stripped, timeRange, kindHint, typeHint } = parsed
  // Asked of the library, not of the newest matches: many newer clips may hold the same words.
  const type = filters.type ?? typeHint ?? undefined
  const hinted = (query: string, hints = parsed) => {
    const kind = filters.kind ?? hints.kindHint ?? undefined
    return applyStructuredFilters(search(store, { ...filters, query, type, kind, created: timeRange }, limit), hints, {
      explicitKind: filters.kind,
      explicitType: filters.type,
    })
  }

  let found = hinted(stripped)
  if (found.length > 0 || !parsed.hasStructuredHints) return found
  found = hinted('')
  // Where a query names nothing but a source that no clip has, its single words count, or it would mean every clip.
  if (!timeRange && !kindHint && !typeHint && !hasNamedSource(found, parsed))
    return rankClipboardItems(found, stripped, undefined, now)
  if (found.length === 0 && kindHint) {
    // "Slack" is a kind of clip and an application, from which pictures and links come as well.
    const ofAnyKind = hinted('', { ...parsed, kindHint: null })
    if (hasNamedSource(ofAnyKind, parsed)) found = ofAnyKind
  }
  const holdsWords = () => search(store, { ...filters, query: stripped }, limit)
  // "Code" and "link" name a kind of clip, but texts say them too: whoever typed a title wants to see it.
  if (!timeRange) return [...new Map([...found, ...holdsWords()].map((item) => [item.id, item])).values()]
  if (found.length > 0) return found
  if (kindHint) found = search(store, { ...filters, query: '', created: timeRange }, limit)
  if (found.length > 0) return found
  const matches = holdsWords()
  const candidates = matches.length > 0 ? matches : search(store, { ...filters, query: '' }, limit)
  return candidates.filter((item) => matchesMentionedDates(item, timeRange))
}

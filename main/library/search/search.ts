import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { memberOfGhost } from '../../../packages/shared/cloud-clips.ts'
import { SYSTEM_COLLECTIONS, type SearchFilters } from '../../../packages/shared/search-filters.ts'
import type { Selection } from '../clips/clip-pages.ts'
import { findPage, type SearchScope } from './full-text-search.ts'
import { scheduleThumbnailBackfill } from '../clips/lazy-thumbnails.ts'
import { awaitedCards } from '../collections/pending-members.ts'
import { parseSearchQuery, withoutFillers, type ParsedSearchQuery, type TimeRange } from './query-language.ts'
import { mergeDesktopSmartSearchRankings, type SemanticMatch } from './rank-fusion.ts'
import { readCards } from '../clips/read-cards.ts'
import { applyStructuredFilters, hasNamedSource, matchesMentionedDates, rankClipboardItems } from './ranking.ts'
import { parseRules, smartConditions } from '../clips/smart-collections.ts'
import { isLive } from '../clips/clip-reads.ts'
import { getListItemsByIds } from '../clips/filtered-cards.ts'
import { memoryOf, type SqlValue, type Store } from '../store/store.ts'

/** What a search may ask beyond the filters of the shelf. */
interface Scope extends SearchFilters {
  time?: TimeRange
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
    time: scope.time,
  }
}

/** The clips that hold every word of the query, or all of them for a blank one, newest first. */
export function search(store: Store, filters: Scope, limit = 10_000, offset = 0): ClipboardListItem[] {
  // `offset` counts all cards of the page, also those of awaited clips, which come first.
  const awaited = filters.time ? [] : awaitedCards(store, filters)
  const first = awaited.slice(offset, offset + limit)
  const behind = Math.max(0, offset - awaited.length)
  const rows = findPage(store, selectionOf(store, filters), filters.query, limit - first.length, behind)
  const items = readCards(store, rows)
  scheduleThumbnailBackfill(store, items)
  return [...first, ...items]
}

const MIN_CANDIDATES = 200

/** The order in which the last smart search was answered. Its further pages go on in it. */
const lastRanking = memoryOf(() => ({ asked: '', ids: [] as string[] }))

/** One ranking of clips found by their words and by their meaning. Further pages of the search follow it. */
export function joinRankings(
  store: Store,
  filters: SearchFilters,
  byWords: ClipboardListItem[],
  byMeaning: readonly SemanticMatch[],
): ClipboardListItem[] {
  const query = filters.query.trim()
  const explicit = { explicitKind: filters.kind, explicitType: filters.type }
  // Those found by words have been through the filters, or are there although they fit none.
  const meant = applyStructuredFilters(byMeaning, parseSearchQuery(query), explicit)
  const ranked = mergeDesktopSmartSearchRankings(byWords, meant, query, Infinity)
  Object.assign(lastRanking(store), { asked: JSON.stringify(filters), ids: ranked.map(({ id }) => id) })
  return ranked
}

/**
 * Reads the query as a person means it: "receipts from mail last week" finds by words, narrows by time, kind,
 * application, device and sender, and puts the best matches first.
 */
export function smartSearch(
  store: Store,
  filters: SearchFilters,
  limit = 10_000,
  offset = 0,
  now = Date.now(),
): ClipboardListItem[] {
  if (!filters.query.trim()) return search(store, filters, limit, offset)
  const ranking = lastRanking(store)
  const isSame = offset > 0 && ranking.asked === JSON.stringify(filters)
  const isThere = (id: string) => memberOfGhost(id) !== null || isLive(store, id)
  const known = isSame ? ranking.ids.filter(isThere) : []
  let found: ClipboardListItem[] = []
  if (known.length < offset + limit) {
    found = rankMeant(store, filters, Math.max(MIN_CANDIDATES, offset + 3 * limit), now)
    // Among more clips the order would be another one, and a page would repeat what stood on the last.
    const isKnown = new Set(known)
    known.push(...found.map(({ id }) => id).filter((id) => !isKnown.has(id)))
  }
  Object.assign(ranking, { asked: JSON.stringify(filters), ids: known })
  const page = known.slice(offset, offset + limit)
  const cards = new Map(found.map((card) => [card.id, card]))
  const missing = page.filter((id) => !cards.has(id))
  for (const card of getListItemsByIds(store, missing, { query: '' })) cards.set(card.id, card)
  return page.flatMap((id) => cards.get(id) ?? [])
}

/**
 * What a query may mean, best first. A time is nothing that a clip has to hold: it says among which clips the rest of
 * the query is looked for, and alone it means all of them.
 */
function rankMeant(store: Store, filters: SearchFilters, limit: number, now: number): ClipboardListItem[] {
  const parsed = parseSearchQuery(filters.query, now)
  const { timeRange, words } = parsed
  if (!timeRange) return rankWords(store, { scope: filters, parsed, limit, now })
  const scope = { ...filters, query: words, time: timeRange }
  const ofThatTime = words ? rankWords(store, { scope, parsed, limit, now }) : search(store, scope, limit)
  if (ofThatTime.length > 0) return ofThatTime
  // A text may speak of the day, or of a "Sunday roast".
  const speakOfIt = search(store, { ...filters, query: words }, limit).filter((clip) =>
    matchesMentionedDates(clip, timeRange),
  )
  return distinct([...speakOfIt, ...rankMatches(search(store, filters, limit), filters.query, now)])
}

interface Asked {
  /** Its query is what was typed, without a time. */
  scope: Scope
  parsed: ParsedSearchQuery
  /** Of each attempt. */
  limit: number
  now: number
}

/** The clips that hold every typed word are there whatever else it may mean. */
function rankWords(store: Store, asked: Asked): ClipboardListItem[] {
  const { scope, parsed, limit, now } = asked
  const literal = parsed.hasStructuredHints ? search(store, scope, limit) : []
  const { clips, areMatches } = findMeant(store, asked)
  // Together, or a clip that happens to say "from" would stand before the better ones.
  if (areMatches) return rankMatches(distinct([...literal, ...clips]), scope.query, now)
  const meant = rankClipboardItems(clips, parsed.words, undefined, now)
  return distinct([...rankMatches(literal, scope.query, now), ...(meant.length > 0 ? meant : newestFirst(clips))])
}

const distinct = (clips: readonly ClipboardListItem[]) => [...new Map(clips.map((clip) => [clip.id, clip])).values()]

const newestFirst = (clips: readonly ClipboardListItem[]) => clips.toSorted((a, b) => b.updatedAt - a.updatedAt)

/** The ranking sees less of a clip than the index does: matches without points come last instead of being left out. */
function rankMatches(matches: readonly ClipboardListItem[], query: string, now: number): ClipboardListItem[] {
  const ranked = rankClipboardItems(matches, query, undefined, now)
  const isRanked = new Set(ranked)
  return [...ranked, ...newestFirst(matches.filter((clip) => !isRanked.has(clip)))]
}

/** The clips that hold the words of a query and fit its hints; without any, those that fit the hints alone. */
function findMeant(store: Store, asked: Asked): { clips: ClipboardListItem[]; areMatches: boolean } {
  const { parsed } = asked
  const clips = findHinted(store, asked, parsed.words)
  if (clips.length === 0 && parsed.hasStructuredHints)
    return { clips: findWithoutWords(store, asked), areMatches: false }
  if (clips.length === 0) {
    // Nobody who describes "the login error" means a text with "the".
    const described = withoutFillers(parsed.words).join(' ')
    return { clips: described ? findHinted(store, asked, described) : [], areMatches: true }
  }
  if (!parsed.isOnlyHints) return { clips, areMatches: true }
  // A clip that happens to hold "from" must not stand for all that come from there.
  const hinted = findHinted(store, asked, '')
  const isThere = !parsed.sourceAppHint || hasNamedSource(hinted, parsed)
  return { clips: isThere ? [...clips, ...hinted] : clips, areMatches: true }
}

/** Asked of the library, not of the newest matches: many newer clips may hold the same words. */
function findHinted(store: Store, { scope, parsed, limit }: Asked, query: string, hints = parsed) {
  const type = scope.type ?? parsed.typeHint ?? undefined
  const kind = scope.kind ?? hints.kindHint ?? undefined
  const clips = search(store, { ...scope, query, type, kind }, limit)
  return applyStructuredFilters(clips, hints, { explicitKind: scope.kind, explicitType: scope.type })
}

function findWithoutWords(store: Store, asked: Asked): ClipboardListItem[] {
  const { words, kindHint, typeHint, isOnlyHints } = asked.parsed
  // Of one time, only what was asked for; but pictures hold no words.
  if (asked.scope.time && !isOnlyHints && typeHint !== 'image') return []
  const found = findHinted(store, asked, '')
  // Where a query names nothing but a source that no clip has, its single words count, or it would mean every clip.
  if (!kindHint && !typeHint && !hasNamedSource(found, asked.parsed))
    return rankClipboardItems(found, words, undefined, asked.now)
  if (found.length > 0 || !kindHint) return found
  // "Slack" is a kind of clip and an application, from which pictures and links come as well.
  const ofAnyKind = findHinted(store, asked, '', { ...asked.parsed, kindHint: null })
  return hasNamedSource(ofAnyKind, asked.parsed) ? ofAnyKind : []
}

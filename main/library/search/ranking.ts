import type { ClipboardListItem, ClipKind, ClipType } from '../../../packages/shared/clip.ts'
import { resolveFileDisplayInfos } from '../../../packages/shared/file-display.ts'
import { recordOf, textOf, textsOf } from '../../../packages/shared/metadata-values.ts'
import type { ParsedSearchQuery, TimeRange } from './query-language.ts'
import { deviceHintMatches, isVisualSearchQuery, sourceAppMatches } from './query-language.ts'
import { otherNames } from '../clips/name-words.ts'
import { searchContextText } from '../clips/search-context.ts'
import { fileSearchText, searchableBodyText } from '../clips/searchable-text.ts'

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS

/** How much of a clip's text is scored: each key press scores hundreds of clips. */
const SCORED_BODY = 4000

const STOPWORDS = new Set(
  'the a an and or of to in on for is it this that with from my i me was were be have has at by as'.split(' '),
)

const SYNONYM_GROUPS = [
  ['recipe', 'cookbook', 'dish', 'meal', 'ingredient', 'cooking'],
  ['address', 'location', 'place', 'street', 'direction'],
  ['error', 'exception', 'bug', 'crash', 'stacktrace', 'traceback', 'fail'],
  ['code', 'snippet', 'function', 'script', 'command'],
  ['password', 'secret', 'credential', 'passphrase', 'login'],
  ['link', 'url', 'website', 'site', 'page'],
  ['email', 'message', 'mail', 'inbox', 'thread'],
  ['phone', 'number', 'call', 'contact'],
  ['image', 'picture', 'photo', 'screenshot', 'pic'],
  ['redhead', 'ginger', 'auburn'],
  ['blonde', 'blond', 'brunette'],
  ['file', 'document', 'doc', 'pdf', 'attachment'],
  ['note', 'memo', 'reminder', 'todo', 'task'],
  ['money', 'price', 'cost', 'invoice', 'receipt', 'payment'],
]

const SUFFIXES = ['ing', 'ies', 'ied', 'ed', 'es', 's', 'ly']
const LONGEST_SUFFIX = 3

/** Takes one ending off a word; what is left need not be a word ("notes" gives "not"). */
export function stem(word: string): string {
  const suffix = SUFFIXES.find((ending) => word.length > ending.length + 2 && word.endsWith(ending))
  return suffix ? word.slice(0, -suffix.length) : word
}

/** The stems that a text is matched by: ASCII letters and digits only. */
export function tokenizeSearchText(text: string): string[] {
  return text
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter((word) => word.length > 1 && !STOPWORDS.has(word))
    .map(stem)
}

/** Each word of a group, with the stems of the others. */
const SYNONYMS = new Map(
  SYNONYM_GROUPS.flatMap((group) =>
    group.map((word) => [word, group.filter((other) => other !== word).map(stem)] as const),
  ),
)

const isWordCharacter = (code: number) => (code >= 97 && code <= 122) || (code >= 48 && code <= 57)

/**
 * Whether the tokens of a lower-case text include one. It looks for the token in the text instead of
 * splitting the text: most clips hold none of the words asked for, and a failed `indexOf` is nearly free.
 */
function holdsToken(text: string, token: string): boolean {
  for (let start = text.indexOf(token); start >= 0; start = text.indexOf(token, start + 1)) {
    if (start > 0 && isWordCharacter(text.charCodeAt(start - 1))) continue
    let end = start + token.length
    while (end - start <= token.length + LONGEST_SUFFIX && isWordCharacter(text.charCodeAt(end))) end++
    const word = text.slice(start, end)
    if (stem(word) === token && !STOPWORDS.has(word)) return true
  }
  return false
}

interface SearchWords {
  phrase: string
  exact: string[]
  synonyms: string[]
  isVisual: boolean
  /** Of a query such as ".pdf". */
  extension: string | null
}

function searchWords(query: string): SearchWords {
  const phrase = query.trim().toLowerCase()
  const exact = [...new Set(tokenizeSearchText(phrase))]
  return {
    phrase,
    exact,
    synonyms: [...new Set(exact.flatMap((token) => SYNONYMS.get(token) ?? []))],
    isVisual: isVisualSearchQuery(phrase),
    extension: /^\.([a-z0-9][a-z0-9._-]*)$/.exec(phrase)?.[1] ?? null,
  }
}

function scoreExtension(item: ClipboardListItem, title: string, extension: string): number {
  let score = item.type === 'file' && title.endsWith(`.${extension}`) ? 8 : 0
  for (const { name, ext } of resolveFileDisplayInfos(item.metadata)) {
    if (ext === extension) score += 14
    if (name.toLowerCase().endsWith(`.${extension}`)) score += 10
  }
  return score
}

/** Newer clips count up to a third more: fully for 6 hours, then less and less until they are 30 days old. */
function recencyFactor(updatedAt: number, now: number): number {
  const age = Math.max(0, now - updatedAt)
  if (age >= 30 * DAY_MS) return 1
  return 1.35 - (0.35 * Math.max(0, age - 6 * HOUR_MS)) / (30 * DAY_MS - 6 * HOUR_MS)
}

function scoreItem(item: ClipboardListItem, words: SearchWords, now: number): number {
  const { type, metadata } = item
  const { phrase, isVisual } = words
  const isImage = type === 'image'
  const title = item.title.toLowerCase()
  const preview = item.preview.toLowerCase()
  const files = fileSearchText(metadata)
  const names = files.names.toLowerCase()
  const tags = textsOf(metadata.captionTags).join(' ')
  const caption = `${textOf(metadata.caption) || textOf(metadata.imageCaption)} ${tags}`.toLowerCase()
  const bodyWeights = isVisual && !isImage ? [0.15, 0.05] : [0.75, 0.25]

  const fields: [text: string, exact: number, synonym: number][] = [
    [names, 6, 2.2],
    [[title, ...otherNames(item.title)].join(' ').toLowerCase(), 4, 1.4],
    [files.extensions.toLowerCase(), 3.5, 1.2],
    [caption, isVisual ? 8 : 3, isVisual ? 2.4 : 1],
    [searchContextText(metadata.searchContext).toLowerCase(), 2.5, 0.9],
    [preview, 2, 0.7],
    [searchableBodyText(item, SCORED_BODY).toLowerCase(), bodyWeights[0]!, bodyWeights[1]!],
  ]
  let score = 0
  for (const [text, exact, synonym] of fields) {
    if (text.length < 2) continue
    for (const token of words.exact) if (holdsToken(text, token)) score += exact
    for (const token of words.synonyms) if (holdsToken(text, token)) score += synonym
  }

  if (names.includes(phrase)) score += 8
  if (title.includes(phrase)) score += isVisual ? 2 : 5
  if (preview.includes(phrase)) score += 2.5
  if (`${textOf(metadata.caption)} ${tags}`.toLowerCase().includes(phrase)) score += isVisual ? 10 : 3
  if (words.extension) score += scoreExtension(item, title, words.extension)
  if (score === 0) return 0

  const recency = recencyFactor(item.updatedAt, now)
  // What a picture shows does not age.
  return score * (isVisual && isImage ? 1 + (recency - 1) * 0.2 : recency)
}

/** How well a clip matches a query; 0 for not at all. */
export function scoreClipboardSearchItem(item: ClipboardListItem, query: string, now = Date.now()): number {
  const words = searchWords(query)
  return words.phrase ? scoreItem(item, words, now) : 0
}

/** The clips that match a query, best first; a blank query keeps the list as it is. */
export function rankClipboardItems<Item extends ClipboardListItem>(
  items: readonly Item[],
  query: string,
  limit = Number.POSITIVE_INFINITY,
  now = Date.now(),
): Item[] {
  const words = searchWords(query)
  if (!words.phrase) return items.slice(0, limit)
  return items
    .map((item) => ({ item, score: scoreItem(item, words, now) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score || b.item.updatedAt - a.item.updatedAt)
    .slice(0, limit)
    .map(({ item }) => item)
}

const within = (time: number, { startMs, endMs }: TimeRange) => time >= startMs && time <= endMs

/** Whether a clip's text names a day of the range. */
export function matchesMentionedDates({ metadata }: ClipboardListItem, timeRange: TimeRange): boolean {
  const dates = recordOf(metadata.provenance).mentionedDates
  return Array.isArray(dates) && dates.some((date) => typeof date === 'number' && within(date, timeRange))
}

function comesFromDevice({ metadata }: ClipboardListItem, hint: NonNullable<ParsedSearchQuery['deviceHint']>) {
  const exif = recordOf(metadata.imageExif)
  return deviceHintMatches(hint, {
    platform: textOf(metadata.devicePlatform),
    name: textOf(metadata.deviceName),
    model: textOf(exif.model) || textOf(exif.make),
  })
}

function comesFromSender({ metadata }: ClipboardListItem, hint: string) {
  const sender = recordOf(recordOf(metadata.provenance).sender)
  const people = recordOf(recordOf(metadata.searchContext).facets).people
  return [textOf(sender.name), textOf(sender.email), ...textsOf(people)].some((person) =>
    person.toLowerCase().includes(hint),
  )
}

/** One test for each application, device or sender that a query names. */
function sourceTests({ sourceAppHint, deviceHint, senderHint }: ParsedSearchQuery) {
  const tests: ((item: ClipboardListItem) => boolean)[] = []
  if (sourceAppHint)
    tests.push(({ sourceApp, metadata }) => sourceAppMatches(sourceApp || textOf(metadata.sourceApp), sourceAppHint))
  if (deviceHint) tests.push((item) => comesFromDevice(item, deviceHint))
  if (senderHint) tests.push((item) => comesFromSender(item, senderHint))
  return tests
}

/** Whether one of the clips comes from where a query says. */
export const hasNamedSource = (items: readonly ClipboardListItem[], parsed: ParsedSearchQuery): boolean =>
  sourceTests(parsed).some((passes) => items.some(passes))

interface ExplicitFilters {
  explicitKind?: ClipKind | null
  explicitType?: ClipType | null
}

/**
 * Narrows clips by a query's hints. Time, type and kind are taken at their word; an application, device or sender
 * that no clip has is more likely a misreading ("from scratch") and is ignored.
 */
export function applyStructuredFilters<Item extends ClipboardListItem>(
  items: readonly Item[],
  parsed: ParsedSearchQuery,
  { explicitKind, explicitType }: ExplicitFilters = {},
): Item[] {
  const { timeRange } = parsed
  const type = explicitType ?? parsed.typeHint
  const kind = explicitKind ?? parsed.kindHint
  let kept = items.filter(
    (item) =>
      (!timeRange || within(item.createdAt, timeRange) || within(item.updatedAt, timeRange)) &&
      (!type || item.type === type) &&
      (!kind || recordOf(item.metadata.provenance).kind === kind),
  )
  for (const passes of sourceTests(parsed)) {
    const passing = kept.filter(passes)
    if (passing.length > 0) kept = passing
  }
  return kept
}

import Database from 'better-sqlite3'
import { narrowed, selectPage, type Selection } from '../clips/clip-pages.ts'
import type { TimeRange } from './query-language.ts'
import { closedNames, otherNames, spelledNames } from '../clips/name-words.ts'
import { findMaskedClips } from '../clips/metadata-facts.ts'
import type { SqlValue, Store } from '../store/store.ts'

/** Words that are common enough fill a page from the newest clips, from so many at most. */
const NEWEST = 5000
/** So few matches are sorted faster than the library is walked. */
const FEW = 1000
/** The index has an entry of its own for the first letters of words, up to this many. */
const INDEXED_PREFIX = 6

/** Each word that may stand inside others is looked for in the whole library: of a pasted text the first ones must do. */
const MOST_INSIDE = 10

const MATCHING = 'SELECT rowid FROM clipboard_items_fts WHERE clipboard_items_fts MATCH ?'
const LISTED = 'rowid IN (SELECT value FROM json_each(?))'

const rowids = (store: Store, sql: string, ...values: SqlValue[]) =>
  store
    .statement(sql)
    .pluck()
    .all(...values) as number[]

/** Control characters end a word as well: the full-text engine stops at a NUL. */
const wordsOf = (query: string): string[] => [
  ...new Set([...query.split(/[\s\p{Cc}]+/u).filter(Boolean), ...spelledNames(query)]),
]

/** These scripts put no space between words: a phrase, up to its next mark, is one entry of the index, or term. */
const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u
/** Terms from here on are few; the others are only read through for phrases such as "Macの設定". */
const FIRST_UNSPACED = '\u0e00'
const TERMS = /[\p{L}\p{N}\p{Co}]+/gu

const quoted = (word: string): string => `"${word.replaceAll('"', '""')}"`

/** Works in a database of its own: to the library each word would be a change, after which all cards are read anew. */
function createStemmer(): (word: string) => string {
  const db = new Database(':memory:')
  db.exec(`
    CREATE VIRTUAL TABLE words USING fts5(word, content='', tokenize='porter unicode61');
    CREATE VIRTUAL TABLE stems USING fts5vocab(words, row)`)
  const add = db.prepare('INSERT INTO words(rowid, word) VALUES (1, ?)')
  const stem = db.prepare('SELECT term FROM stems').pluck()
  const forget = db.prepare("INSERT INTO words(words) VALUES ('delete-all')")
  return (word) => {
    add.run(word)
    const found = stem.get() as string | undefined
    forget.run()
    return found ?? word
  }
}

let stemmer: ReturnType<typeof createStemmer> | undefined

/** English words without their endings, as the engine's own stemmer gives them: "meetings" is "meet", "studies" "studi". */
const stemOf = (word: string): string => (stemmer ??= createStemmer())(word)

/** Beginnings of a word's other forms: "studi" also of "study", "hope" of "hoping". Short stems begin too much. */
function otherForms(stem: string): string[] {
  if (stem.length < 3) return [`${stem}e`, `${stem}ing`]
  if (stem.endsWith('i')) return [stem.length > 3 ? stem : `${stem}e`, `${stem.slice(0, -1)}y`]
  return stem.endsWith('e') ? [stem, `${stem.slice(0, -1)}ing`] : [stem]
}

/** Letters whose accents the engine keeps, while people often leave them out. */
const PLAIN = 'oliеαεηιουω'
const ACCENTED = 'øłıёάέήίόύώ'
/** Most words have one such accent, and not behind so many of these letters. */
const MOST_PLACES = 12

/** A word as typed, without accents, and with one in each place: "soren" also stands for "Søren". */
function accentuations(word: string): string[] {
  const plain = word.replace(new RegExp(`[${ACCENTED}]`, 'g'), (letter) => PLAIN[ACCENTED.indexOf(letter)]!)
  const places = [...plain.matchAll(new RegExp(`[${PLAIN}]`, 'g'))].slice(0, MOST_PLACES)
  const accented = places.map(
    ({ 0: letter, index }) => plain.slice(0, index) + ACCENTED[PLAIN.indexOf(letter)] + plain.slice(index + 1),
  )
  return [...new Set([word, plain, ...accented])]
}

/** What a text may hold for a word that is searched for: the word, or another form in place of its last part. */
const beginningsOf = (typed: string): string[] => [typed, ...closedNames(typed)].flatMap(formsOf)

function formsOf(typed: string): string[] {
  const word = typed.toLowerCase()
  const last = word.match(TERMS)?.at(-1) ?? ''
  if (!/^\p{Script=Latin}{3,}$/u.test(last)) return accentuations(word)
  // The engine takes "ß" for a letter of its own.
  const spellings = [...accentuations(word), word.replaceAll('ss', 'ß'), word.replaceAll('ß', 'ss')]
  const before = word.slice(0, word.lastIndexOf(last))
  const all = new Set([...spellings, ...otherForms(stemOf(last)).map((form) => before + form)])
  // What begins with another one is found with it.
  return [...all].filter((one) => ![...all].some((other) => other !== one && one.startsWith(other)))
}

/** Every word must begin a word of the clip. Quoted, no word is read as an operator. */
const matchExpression = (words: readonly string[]): string =>
  words
    .map((word) => beginningsOf(word).map((form) => `${quoted(form)}*`))
    .map((forms) => `(${forms.join(' OR ')})`)
    .join(' AND ')

/** The clips with a term that holds a text, anywhere. */
function holdersOfTerm(store: Store, text: string): number[] {
  const vocabulary = (kind: string) =>
    `CREATE VIRTUAL TABLE IF NOT EXISTS temp.clip_${kind} USING fts5vocab(main, clipboard_items_fts, ${kind})`
  store.db.exec(`${vocabulary('row')}; ${vocabulary('instance')}`)
  const others = store
    .statement('SELECT term FROM temp.clip_row WHERE term < ? AND instr(term, ?)')
    .pluck()
    .all(FIRST_UNSPACED, text) as string[]
  return [
    ...rowids(
      store,
      'SELECT DISTINCT doc FROM temp.clip_instance WHERE term >= ? AND instr(term, ?)',
      FIRST_UNSPACED,
      text,
    ),
    ...(others.length > 0 ? rowids(store, MATCHING, others.map(quoted).join(' OR ')) : []),
  ]
}

/**
 * The clips that hold a word anywhere, where it may stand inside a phrase without spaces. Marks alone, such as "=>" or
 * an emoji, are no term of the index: all texts are read for them.
 */
function holdersOf(store: Store, word: string): number[] {
  const [first, ...rest] = word.toLowerCase().match(TERMS) ?? []
  const holding = "SELECT rowid FROM clipboard_items WHERE instr(title || ' ' || preview || ' ' || search_text, ?)"
  if (!first) return rowids(store, holding, word)
  const found = holdersOfTerm(store, first)
  return [
    // To the index many Thai vowels are marks, so one word has several terms: they must follow each other.
    ...(rest.length > 0 ? rowids(store, `${holding} AND ${LISTED}`, word, JSON.stringify(found)) : found),
    ...rowids(store, MATCHING, matchExpression([word])),
  ]
}

/** The clips that hold each of these words, anywhere. */
function holdersOfAll(store: Store, [first, ...others]: readonly string[]): number[] {
  let found = first ? holdersOf(store, first) : []
  for (const word of others) {
    if (found.length === 0) break
    const holders = new Set(holdersOf(store, word))
    found = found.filter((rowid) => holders.has(rowid))
  }
  return found
}

/** A text as the full-text engine sees it: its words in lower case without accents, one space before each. */
const plainWords = (text: string): string => {
  const plain = text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase().replaceAll('ß', 'ss')
  return (plain.match(/[\p{L}\p{N}\p{Co}]+/gu) ?? []).map((word) => ` ${word}`).join('')
}

/** The sensitive clips that match; the full-text index knows nothing of them. */
function maskedMatches(store: Store, words: readonly string[]): number[] {
  const wanted = words.filter(plainWords).map((word) => [word, ...closedNames(word)].map(plainWords))
  if (wanted.length === 0) return []
  return findMaskedClips(store, (text) => {
    const plain = plainWords([text, ...otherNames(text)].join(' '))
    return wanted.every((forms) => forms.some((word) => plain.includes(UNSPACED.test(word) ? word.trim() : word)))
  })
}

/** The matches among some clips, from one walk through all matches that were stored since the first of them. */
const walkMatches = (store: Store, expression: string, clips: readonly number[]) =>
  rowids(
    store,
    // The index ignores a limit that is no integer, and numbers are bound as floating-point ones.
    `${MATCHING} AND rowid >= CAST(? AS INTEGER) AND +${LISTED}`,
    expression,
    clips.reduce((first, rowid) => Math.min(first, rowid), Number.MAX_SAFE_INTEGER),
    JSON.stringify(clips),
  )

/**
 * The same for short words, which are quick to look up. Clips of one time were mostly stored at one time too and lie
 * together in the index; the few that were copied again lie far before them and are looked up one by one.
 */
function lookUpMatches(store: Store, expression: string, clips: readonly number[]): number[] {
  const byPlace = clips.toSorted((a, b) => a - b)
  const [tenth = 0, last = 0] = [byPlace[Math.floor(byPlace.length / 10)], byPlace.at(-1)]
  const first = tenth - (last - tenth)
  const scattered = JSON.stringify(byPlace.filter((rowid) => rowid < first))
  return [
    ...rowids(store, `${MATCHING} AND ${LISTED}`, expression, scattered),
    ...walkMatches(
      store,
      expression,
      byPlace.filter((rowid) => rowid >= first),
    ),
  ]
}

/** Fills a page from the newest clips alone; null when too few of them match. */
function fillPage(
  store: Store,
  selection: Selection,
  { masked, limit, offset }: { masked: readonly number[]; limit: number; offset: number },
  count: number,
  matchesAmong: (clips: readonly number[]) => readonly number[],
): number[] | null {
  const newest = selectPage(store, selection, count)
  const found = new Set([...masked, ...matchesAmong(newest)])
  const page = newest.filter((rowid) => found.has(rowid))
  return page.length >= offset + limit || newest.length < count ? page.slice(offset, offset + limit) : null
}

/** The clips of a selection among those named, newest first. */
function pageAmong(
  store: Store,
  selection: Selection,
  named: readonly number[],
  { limit, offset, time }: { limit: number; offset: number; time?: TimeRange },
): number[] {
  // None of them was changed before that time.
  const among = narrowed(
    selection,
    `clipboard_items.${LISTED} AND updated_at >= ?`,
    JSON.stringify(named),
    time?.startMs ?? 0,
  )
  return selectPage(store, among, limit, offset, { few: named.length <= FEW, until: time?.endMs })
}

/** Which clips a search is about, and when they were first or last used. */
export interface SearchScope extends Selection {
  time?: TimeRange
}

/**
 * One page of the clips that hold the words of a query, newest first. The index names its matches in the order in which
 * they were stored, and a short word matches half of a library. So the newest clips are looked at first: mostly they
 * fill the page. Where they do not, the word is rare, and its matches are few.
 */
export function findPage(store: Store, asked: SearchScope, query: string, limit: number, offset: number): number[] {
  const typed = wordsOf(query)
  const masked = maskedMatches(store, typed)
  const hasWords = typed.some(plainWords)
  const isSoughtInside = (word: string) => !hasWords || UNSPACED.test(word)
  const inside = [...new Set(typed.filter(isSoughtInside))].slice(0, MOST_INSIDE)
  const holders = JSON.stringify([...holdersOfAll(store, inside), ...masked])
  const scope = inside.length > 0 ? { ...asked, ...narrowed(asked, `clipboard_items.${LISTED}`, holders) } : asked
  // Beside other words a lone mark counts for nothing.
  const words = typed.filter((word) => !isSoughtInside(word) && plainWords(word))
  const expression = matchExpression(words)
  if (scope.time) {
    const { startMs, endMs } = scope.time
    const used = rowids(
      store,
      'SELECT rowid FROM clipboard_items WHERE created_at BETWEEN ? AND ? OR updated_at BETWEEN ? AND ?',
      startMs,
      endMs,
      startMs,
      endMs,
    )
    const matching = new Set(words.length === 0 ? used : [...walkMatches(store, expression, used), ...masked])
    const named = used.filter((rowid) => matching.has(rowid))
    return pageAmong(store, scope, named, { limit, offset, time: scope.time })
  }
  if (words.length === 0) return selectPage(store, scope, limit, offset)

  const wanted = offset + limit
  const among = (count: number, matchesAmong: typeof walkMatches) =>
    count > NEWEST
      ? null
      : fillPage(store, scope, { masked, limit, offset }, count, (clips) => matchesAmong(store, expression, clips))
  // A long word is gathered from all that begin with it, each time it is asked for: better once, among more clips.
  const isShort = words.every((word) => word.length <= INDEXED_PREFIX)
  const first = isShort ? among(4 * wanted, lookUpMatches) : among(Math.max(1000, 4 * wanted), walkMatches)
  if (first) return first
  const matches = rowids(store, `${MATCHING} LIMIT ${FEW}`, expression)
  if (matches.length < FEW) return pageAmong(store, scope, [...matches, ...masked], { limit, offset })
  const more = isShort && (among(20 * wanted, lookUpMatches) ?? among(100 * wanted, lookUpMatches))
  if (more) return more
  const either = `(clipboard_items.rowid IN (${MATCHING}) OR clipboard_items.${LISTED})`
  return selectPage(store, narrowed(scope, either, expression, JSON.stringify(masked)), limit, offset)
}

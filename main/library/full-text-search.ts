import { narrowed, selectPage, type Selection } from './clip-pages.ts'
import { findMaskedClips } from './sensitive-texts.ts'
import type { Store } from './store.ts'

/** Common words fill a page from these alone. */
const NEWEST = 1000
/** So few matches are sorted faster than the library is walked. */
const FEW = 500

const MATCHING = 'SELECT rowid FROM clipboard_items_fts WHERE clipboard_items_fts MATCH ?'

/** Control characters end a word as well: the full-text engine stops at a NUL. */
const wordsOf = (query: string): string[] => query.split(/[\s\p{Cc}]+/u).filter(Boolean)

/** Every word must begin a word of the clip. Quoted, no word is read as an operator. */
const matchExpression = (words: readonly string[]) => words.map((word) => `"${word.replaceAll('"', '""')}"*`).join(' ')

/** A text as the full-text engine sees it: its words in lower case without accents, one space before each. */
const plainWords = (text: string): string =>
  (
    text
      .normalize('NFD')
      .replace(/\p{M}/gu, '')
      .toLowerCase()
      .match(/[\p{L}\p{N}\p{Co}]+/gu) ?? []
  )
    .map((word) => ` ${word}`)
    .join('')

/** The sensitive clips that match; the full-text index knows nothing of them. */
function maskedMatches(store: Store, words: readonly string[]): number[] {
  const wanted = words.map(plainWords).filter(Boolean)
  if (wanted.length === 0) return []
  const ids = findMaskedClips(store, (text) => {
    const plain = plainWords(text)
    return wanted.every((word) => plain.includes(word))
  })
  return ids.length === 0
    ? []
    : rowids(
        store,
        'SELECT rowid FROM clipboard_items WHERE id IN (SELECT value FROM json_each(?))',
        JSON.stringify(ids),
      )
}

const rowids = (store: Store, sql: string, ...values: (string | number)[]) =>
  store
    .statement(sql)
    .pluck()
    .all(...values) as number[]

/**
 * One page of the clips of a selection that hold the words of a query, newest first.
 *
 * The index names its matches in no useful order, and a short word matches half of a library. So the newest clips
 * are looked at first: mostly a page is full then. Where it is not, the word is rare, and its matches are few.
 */
export function findPage(store: Store, selection: Selection, query: string, limit: number, offset: number): number[] {
  const words = wordsOf(query)
  if (words.length === 0) return selectPage(store, selection, limit, offset)
  const expression = matchExpression(words)
  const masked = maskedMatches(store, words)

  const wanted = offset + limit
  if (wanted <= NEWEST) {
    const newest = selectPage(store, selection, NEWEST)
    const among = rowids(
      store,
      `${MATCHING} AND +rowid IN (SELECT value FROM json_each(?))`,
      expression,
      JSON.stringify(newest),
    )
    const found = new Set([...among, ...masked])
    const page = newest.filter((rowid) => found.has(rowid))
    if (page.length >= wanted || newest.length < NEWEST) return page.slice(offset, wanted)
  }

  const matches = rowids(store, `${MATCHING} LIMIT ${FEW + 1}`, expression)
  if (matches.length <= FEW) {
    const few = narrowed(
      selection,
      'clipboard_items.rowid IN (SELECT value FROM json_each(?))',
      JSON.stringify([...matches, ...masked]),
    )
    return selectPage(store, few, limit, offset, { few: true })
  }
  const many = narrowed(
    selection,
    `(clipboard_items.rowid IN (${MATCHING}) OR clipboard_items.rowid IN (${masked}))`,
    expression,
  )
  return selectPage(store, many, limit, offset)
}

import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { LONG_TEXT } from '../store/clip-content.ts'
import { readPage } from './clip-pages.ts'
import { rowsToRecords, rowToListItem } from './clip-records.ts'
import type { Store } from '../store/store.ts'

/** Some pages, and what a smart search looks through. */
const MOST_REMEMBERED = 400

/** Changes with every write, of this connection and of any other. */
const versionOf = (store: Store) =>
  `${store.statement('SELECT total_changes()').pluck().get()} ${store.db.pragma('data_version', { simple: true })}`

/**
 * The cards of some rows, in their order. Who types a search gets many of the same cards with each key: until something
 * is written they are opened once.
 */
export function readCards(store: Store, rowids: readonly number[]): ClipboardListItem[] {
  const version = versionOf(store)
  if (store.cards.version !== version) store.cards = { version, byRow: new Map() }
  const { byRow } = store.cards
  const rows = readPage(
    store,
    rowids.filter((rowid) => !byRow.has(rowid)),
  )
  const read = rowsToRecords(store, rows, rowToListItem)
  const cards = new Map(read.map((card, at) => [rows[at]!.rowid, card]))
  const found = rowids.flatMap((rowid) => byRow.get(rowid) ?? cards.get(rowid) ?? [])
  if (byRow.size + cards.size > MOST_REMEMBERED) byRow.clear()
  for (const [rowid, card] of [...cards].slice(0, MOST_REMEMBERED))
    if (card.content.length < LONG_TEXT) byRow.set(rowid, card)
  return found
}

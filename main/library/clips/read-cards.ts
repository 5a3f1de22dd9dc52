import { LONG_TEXT } from '../../../packages/shared/list-item.ts'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { readPage } from './clip-pages.ts'
import { rowsToRecords, rowToListItem } from './clip-records.ts'
import { memoryOf, type Store } from '../store/store.ts'

/** Some pages, and what a smart search looks through. */
const MOST_REMEMBERED = 400

/** Changes with every write, of this connection and of any other. */
const versionOf = (store: Store) =>
  `${store.statement('SELECT total_changes()').pluck().get()} ${store.db.pragma('data_version', { simple: true })}`

/** Cards that were read since the last write. */
const openCards = memoryOf(() => ({ version: '', byRow: new Map<number, ClipboardListItem>() }))

/**
 * The cards of some rows, in their order. Who types a search gets many of the same cards with each key: until something
 * is written they are opened once.
 */
export function readCards(store: Store, rowids: readonly number[]): ClipboardListItem[] {
  const version = versionOf(store)
  const open = openCards(store)
  if (open.version !== version) open.byRow.clear()
  open.version = version
  const { byRow } = open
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

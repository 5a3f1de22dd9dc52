import { LIST_COLUMNS, type ClipRow } from './clip-records.ts'
import type { SqlValue, Store } from '../store/store.ts'

/** Which clips a list is about. The values of the join come first, then those of the conditions. */
export interface Selection {
  join: string
  conditions: readonly string[]
  values: readonly SqlValue[]
}

export const narrowed = (
  { join, conditions, values }: Selection,
  condition: string,
  ...added: SqlValue[]
): Selection => ({
  join,
  conditions: [...conditions, condition],
  values: [...values, ...added],
})

/**
 * The rowids of one page of live clips, newest first. They are chosen from the entries of `idx_items_live`, which
 * holds every column that lists filter by; a join starts from the few clips that it names instead, and so does a
 * caller that names `few` itself. Clips that were used again after `until` stand where they were before.
 */
export function selectPage(
  store: Store,
  { join, conditions, values }: Selection,
  limit: number,
  offset = 0,
  { few = false, until }: { few?: boolean; until?: number } = {},
): number[] {
  const index = few ? 'NOT INDEXED' : join ? '' : 'INDEXED BY idx_items_live'
  const where = ['clipboard_items.deleted_at IS NULL', ...conditions].join(' AND ')
  const time = until === undefined ? 'clipboard_items.updated_at' : 'iif(updated_at > ?, created_at, updated_at)'
  return store
    .statement(
      `SELECT clipboard_items.rowid FROM clipboard_items ${index} ${join} WHERE ${where}
       ORDER BY ${time} DESC LIMIT ? OFFSET ?`,
    )
    .pluck()
    .all(...values, ...(until === undefined ? [] : [until]), limit, offset) as number[]
}

type PageRow = ClipRow & { rowid: number }

/** Reads the rows of a page, and no others. */
export function readPage(store: Store, rowids: readonly number[]): PageRow[] {
  if (rowids.length === 0) return []
  const rows = store.all<PageRow>(
    `SELECT rowid, ${LIST_COLUMNS} FROM clipboard_items WHERE rowid IN (SELECT value FROM json_each(?))`,
    JSON.stringify(rowids),
  )
  const byRowid = new Map(rows.map((row) => [row.rowid, row]))
  return rowids.flatMap((rowid) => byRowid.get(rowid) ?? [])
}

import type { ClipRow } from './clip-records.ts'
import { scheduleIndexUpkeep } from './full-text-index.ts'
import type { Store } from './store.ts'

/** The columns of `clipboard_items`. */
export interface ClipColumns extends ClipRow {
  is_image: number
  is_video: number
  search_text: string
  is_captioned: number
  search_index_version: number
  entity_kinds: string
  device_id: string | null
  device_platform: string | null
  clip_kind: string
  deleted_at: number | null
}

export type NewClip = Partial<ClipColumns> & Omit<ClipRow, 'is_favorite' | 'is_pinned'>

/** `ignore` skips a row whose id exists or that misses something it must have, and answers false. */
export function insertClip(store: Store, clip: NewClip, { ignore = false } = {}): boolean {
  const names = Object.keys(clip)
  const sql = `INSERT ${ignore ? 'OR IGNORE ' : ''}INTO clipboard_items (${names}) VALUES (${names.map(() => '?')})`
  const { changes, lastInsertRowid } = store.statement(sql).run(...Object.values(clip))
  scheduleIndexUpkeep(store)
  store.metadataFacts.delete(Number(lastInsertRowid)) // The number may have been an erased clip's.
  return changes > 0
}

/** Sets some columns of one clip; the rest stay. */
export function updateClip(store: Store, id: string, columns: Partial<ClipColumns>): void {
  const names = Object.keys(columns)
  if (names.length === 0) return
  const sql = `UPDATE clipboard_items SET ${names.map((name) => `${name} = ?`).join(', ')} WHERE id = ?`
  store.run(sql, ...Object.values(columns), id)
  if (columns.search_text !== undefined) scheduleIndexUpkeep(store)
  if (columns.metadata === undefined || store.metadataFacts.size === 0) return
  const row = store.get<{ rowid: number }>('SELECT rowid FROM clipboard_items WHERE id = ?', id)
  if (row) store.metadataFacts.delete(row.rowid)
}

export const clipRow = (store: Store, id: string): ClipColumns | undefined =>
  store.get<ClipColumns>('SELECT * FROM clipboard_items WHERE id = ?', id)

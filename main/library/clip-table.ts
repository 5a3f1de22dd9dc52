import type { ClipRow } from './clip-records.ts'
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
  return store.run(sql, ...Object.values(clip)) > 0
}

/** Sets some columns of one clip; the rest stay. */
export function updateClip(store: Store, id: string, columns: Partial<ClipColumns>): void {
  const names = Object.keys(columns)
  if (names.length === 0) return
  const sql = `UPDATE clipboard_items SET ${names.map((name) => `${name} = ?`).join(', ')} WHERE id = ?`
  store.run(sql, ...Object.values(columns), id)
}

export const clipRow = (store: Store, id: string): ClipColumns | undefined =>
  store.get<ClipColumns>('SELECT * FROM clipboard_items WHERE id = ?', id)

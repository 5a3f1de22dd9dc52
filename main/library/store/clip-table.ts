import { LONG_TEXT } from '../../../packages/shared/list-item.ts'
import type { ClipRow } from '../clips/clip-records.ts'
import { padRow } from './padded-row.ts'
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

/** A row as operations read it. Its content can be megabytes: `contentOf` reads that where it is needed. */
export type StoredClip = Omit<ClipColumns, 'content'>

/** What a card shows of a clip. */
export const CARD_COLUMNS = `id, type, preview, title, metadata, is_favorite, is_pinned, copy_count, source_app,
  created_at, updated_at, hash`
export const STORED_COLUMNS = `${CARD_COLUMNS}, is_image, is_video, search_text, is_captioned, search_index_version,
  entity_kinds, device_id, device_platform, clip_kind, deleted_at`

type NewClip = Partial<ClipColumns> & Omit<ClipRow, 'is_favorite' | 'is_pinned'>

/** `ignore` skips a row whose id exists or that misses something it must have, and returns false. */
export function insertClip(store: Store, clip: NewClip, { ignore = false } = {}): boolean {
  if (clip.content.length >= LONG_TEXT) {
    const { content: _, ...row } = { deleted_at: null, ...clip }
    clip = { ...clip, ...padRow(store, row) }
  }
  const names = Object.keys(clip)
  const sql = `INSERT ${ignore ? 'OR IGNORE ' : ''}INTO clipboard_items (${names}) VALUES (${names.map(() => '?')})`
  const { changes, lastInsertRowid } = store.write(sql, ...Object.values(clip))
  if (changes > 0) store.writes.emit('clip', { id: clip.id, rowid: Number(lastInsertRowid), columns: clip })
  return changes > 0
}

const holdsLongText = (store: Store, id: string) =>
  !!store.get(`SELECT 1 FROM clipboard_items WHERE id = ? AND octet_length(content) >= ${LONG_TEXT}`, id)

/** Sets some columns of one clip; the rest stay. */
export function updateClip(store: Store, id: string, changed: Partial<ClipColumns>, before?: StoredClip): void {
  const { content: _, ...beside } = changed
  const columns = holdsLongText(store, id)
    ? { ...changed, ...padRow(store, { ...(before ?? clipRow(store, id)), ...beside }) }
    : changed
  const names = Object.keys(columns)
  if (names.length === 0) return
  const sql = `UPDATE clipboard_items SET ${names.map((name) => `${name} = ?`).join(', ')} WHERE id = ?`
  if (store.run(sql, ...Object.values(columns), id) > 0) store.writes.emit('clip', { id, columns })
}

export const clipRow = (store: Store, id: string): StoredClip | undefined =>
  store.get<StoredClip>(`SELECT ${STORED_COLUMNS} FROM clipboard_items WHERE id = ?`, id)

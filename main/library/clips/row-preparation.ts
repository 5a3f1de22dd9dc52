import { MASK } from '../../../packages/shared/sensitive-content.ts'
import type { ItemMetadata } from '../../../packages/shared/clip.ts'
import { detectColor } from '../../../packages/shared/colors.ts'
import { detectEntities, entityKindList } from '../../../packages/shared/entities.ts'
import { contentOf } from '../store/clip-content.ts'
import { STORED_COLUMNS, updateClip, type StoredClip } from '../store/clip-table.ts'
import { storeMetadata } from './clip-updates.ts'
import { computeEntityKinds, deviceColumns, searchColumns } from './derived-columns.ts'
import { openTexts, sealTexts } from '../store/sensitive-texts.ts'
import { repairOnce } from '../store/repairs.ts'
import { eachClip, startPass } from '../store/slices.ts'
import type { Store } from '../store/store.ts'

/** Rows leave the condition as they are prepared, so the next ones are always the first. */
function* unprepared(store: Store, condition: string): Generator<StoredClip> {
  for (let last = ''; ;) {
    const rows = store.all<{ id: string }>(`SELECT id FROM clipboard_items WHERE ${condition} LIMIT 50`)
    if (rows.length === 0 || rows[0]!.id === last) return
    last = rows[0]!.id
    for (const { id } of rows) {
      const row = store.get<StoredClip>(
        `SELECT ${STORED_COLUMNS} FROM clipboard_items WHERE id = ? AND ${condition}`,
        id,
      )
      if (row) yield row
    }
  }
}

/** Makes rows of older versions, imports and duplicates searchable. The index follows each of them by its triggers. */
export function scheduleSearchIndexBackfill(store: Store): void {
  startPass(store, '[search-index] backfill', prepareSearch(store))
}

function* prepareSearch(store: Store) {
  for (const row of unprepared(store, 'search_index_version < 1')) {
    const clip = openTexts(store, row)
    if (clip) storeMetadata(store, row, clip, clip.metadata)
    else updateClip(store, row.id, searchColumns(row.type, contentOf(store, row.id), {}))
    yield
  }
}

/** Fills the columns that filter by device and by what a text holds. "" marks a row without a device as visited. */
export function scheduleDeviceEntityBackfill(store: Store): void {
  startPass(store, '[device-backfill]', prepareDevices(store))
}

function* prepareDevices(store: Store) {
  for (const row of unprepared(store, 'device_id IS NULL')) {
    const clip = openTexts(store, row)
    const metadata = clip?.metadata ?? {}
    const found = clip && !computeEntityKinds(metadata) ? detectIn(store, row, metadata) : null
    const next = { ...metadata, ...found }
    updateClip(store, row.id, {
      ...deviceColumns(metadata),
      entity_kinds: computeEntityKinds(next),
      ...(clip && found && sealTexts(store, clip, next)),
    })
    yield
  }
}

function detectIn(store: Store, row: StoredClip, metadata: ItemMetadata): ItemMetadata | null {
  if (!['text', 'url', 'code', 'html'].includes(row.type)) return null
  const content = contentOf(store, row.id)
  const text = row.type === 'html' && typeof metadata.plainText === 'string' ? metadata.plainText : content
  const color = row.type === 'text' || row.type === 'code' ? detectColor(text) : null
  const entities = detectEntities(text)
  if (!color && !entities) return null
  return { ...(entities && { entities }), ...(color && { color }), entityKinds: entityKindList(entities, color) }
}

/** Older versions left the titles and previews of sensitive clips in the clear. */
export function scheduleSensitiveTextSealing(store: Store): void {
  startPass(
    store,
    '[sensitive-texts]',
    repairOnce(store, 'sensitive-texts', () => sealSensitiveTexts(store)),
  )
}

function* sealSensitiveTexts(store: Store): Generator<void, void> {
  for (const row of eachClip(store, `title <> '${MASK}'`)) {
    const clip = row && openTexts(store, row)
    if (row && clip?.metadata.sensitive === true) storeMetadata(store, row, clip, clip.metadata)
    yield
  }
}

import type { Store } from './store.ts'

/**
 * How many clips there are of each kind, kept by triggers: the numbers beside collections and facets change with
 * every copy, and counting a large library again takes a tenth of a second.
 */
const KEY = {
  type: (row: string) => `${row}.type`,
  is_image: (row: string) => `${row}.is_image`,
  is_video: (row: string) => `${row}.is_video`,
  source_app: (row: string) => `coalesce(${row}.source_app, '')`,
  entity_kinds: (row: string) => `${row}.entity_kinds`,
  device_id: (row: string) => `coalesce(${row}.device_id, '')`,
  is_live: (row: string) => `${row}.deleted_at IS NULL`,
}

const names = Object.keys(KEY).join(', ')
const keyOf = (row: string) => Object.values(KEY).map((column) => column(row))
const add = `INSERT INTO clip_counts (${names}, count) VALUES (${keyOf('new')}, 1)
  ON CONFLICT (${names}) DO UPDATE SET count = count + 1;`
const remove = `UPDATE clip_counts SET count = count - 1 WHERE (${names}) = (${keyOf('old')});
  DELETE FROM clip_counts WHERE (${names}) = (${keyOf('old')}) AND count = 0;`

const TABLE = `CREATE TABLE clip_counts (${names}, count INTEGER NOT NULL, PRIMARY KEY (${names})) WITHOUT ROWID`
export const COUNT_TRIGGERS = {
  counts_ai: `CREATE TRIGGER counts_ai AFTER INSERT ON clipboard_items BEGIN ${add} END`,
  counts_ad: `CREATE TRIGGER counts_ad AFTER DELETE ON clipboard_items BEGIN ${remove} END`,
  counts_au: `CREATE TRIGGER counts_au AFTER UPDATE ON clipboard_items
    WHEN (${keyOf('old')}) <> (${keyOf('new')}) BEGIN ${remove} ${add} END`,
}

/** Counts again where the triggers were missing for a while. */
export function openClipCounts(store: Store): void {
  const schema = new Set(store.all<{ sql: string }>('SELECT sql FROM sqlite_schema').map(({ sql }) => sql))
  if ([TABLE, ...Object.values(COUNT_TRIGGERS)].every((sql) => schema.has(sql))) return
  for (const name of Object.keys(COUNT_TRIGGERS)) store.db.exec(`DROP TRIGGER IF EXISTS ${name}`)
  store.db.exec('DROP TABLE IF EXISTS clip_counts')
  store.db.exec(TABLE)
  store.db.exec(`INSERT INTO clip_counts SELECT ${keyOf('clip')}, count(*) FROM clipboard_items AS clip
    GROUP BY ${keyOf('clip').map((_, at) => at + 1)}`)
  for (const trigger of Object.values(COUNT_TRIGGERS)) store.db.exec(trigger)
}

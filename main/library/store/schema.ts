import { MASK } from '../../../packages/shared/sensitive-content.ts'
import { openClipCounts } from './clip-counts.ts'
import type { Store } from './store.ts'
import { openFullTextIndex } from './full-text-index.ts'
import { encryptExistingRows, halveInflatedCopyCounts, removeOldPlainCopy } from './one-time-migrations.ts'

const FIRST_TABLES = `
  CREATE TABLE IF NOT EXISTS clipboard_items (
    id TEXT PRIMARY KEY,
    type TEXT NOT NULL,
    content TEXT NOT NULL,
    preview TEXT NOT NULL DEFAULT '',
    title TEXT NOT NULL DEFAULT '',
    metadata TEXT NOT NULL DEFAULT '{}',
    is_favorite INTEGER NOT NULL DEFAULT 0,
    is_pinned INTEGER NOT NULL DEFAULT 0,
    copy_count INTEGER NOT NULL DEFAULT 1,
    source_app TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    hash TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS collections (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    sort_order INTEGER NOT NULL DEFAULT 0,
    is_system INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS collection_items (
    collection_id TEXT NOT NULL REFERENCES collections(id) ON DELETE CASCADE,
    item_hash TEXT NOT NULL,
    sort_order INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (collection_id, item_hash)
  );
  CREATE INDEX IF NOT EXISTS idx_items_created ON clipboard_items(created_at DESC);
  CREATE INDEX IF NOT EXISTS idx_items_hash ON clipboard_items(hash);
  CREATE INDEX IF NOT EXISTS idx_items_pinned_updated ON clipboard_items(is_pinned DESC, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_items_updated ON clipboard_items(updated_at DESC);
  CREATE TABLE IF NOT EXISTS snippets (
    id TEXT PRIMARY KEY,
    trigger TEXT NOT NULL UNIQUE,
    body TEXT NOT NULL,
    name TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_snippets_trigger ON snippets(trigger);
`

/** Columns that came after the first release, in the order in which they came. */
const LATER_COLUMNS = {
  collections: ["kind TEXT NOT NULL DEFAULT 'manual'", 'rules TEXT', 'enabled INTEGER NOT NULL DEFAULT 1'],
  clipboard_items: [
    'is_image INTEGER NOT NULL DEFAULT 0',
    'is_video INTEGER NOT NULL DEFAULT 0',
    "search_text TEXT NOT NULL DEFAULT ''",
    'is_captioned INTEGER NOT NULL DEFAULT 0',
    'search_index_version INTEGER NOT NULL DEFAULT 0',
    "entity_kinds TEXT NOT NULL DEFAULT ''",
    'device_id TEXT',
    'device_platform TEXT',
    "clip_kind TEXT NOT NULL DEFAULT ''",
    'deleted_at INTEGER',
  ],
  collection_items: [
    'title TEXT',
    'preview TEXT',
    'item_type TEXT',
    'device_name TEXT',
    'size_bytes INTEGER',
    'transfer_loaded INTEGER',
    'transfer_total INTEGER',
  ],
}

const OUTDATED_INDEXES = [
  'idx_items_content',
  'idx_items_deleted_at',
  'idx_items_type',
  'idx_items_favorite',
  'idx_items_pinned',
  'idx_items_source_app',
  'idx_items_device',
  'idx_items_device_platform',
  'idx_items_clip_kind',
  'idx_items_is_image',
  'idx_items_is_video',
]

/**
 * Lists, counts and filters over live clips are answered from `idx_items_live` alone: in the table the columns that
 * they test lie behind the large sealed ones. `idx_items_unprepared` finds the rows that the passes at opening still
 * have to visit without reading a library that has none, `idx_items_masked` the few sensitive ones, `idx_items_inline`
 * the pictures that are not in files yet.
 */
const QUERY_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_items_live ON clipboard_items(
    updated_at DESC, type, is_favorite, is_pinned, is_image, is_video, clip_kind,
    device_id, device_platform, source_app, entity_kinds, hash
  ) WHERE deleted_at IS NULL;
  CREATE INDEX IF NOT EXISTS idx_items_trashed ON clipboard_items(deleted_at DESC, updated_at DESC)
    WHERE deleted_at IS NOT NULL;
  CREATE INDEX IF NOT EXISTS idx_items_type_updated ON clipboard_items(type, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_items_device_updated ON clipboard_items(device_id, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_items_source_app_updated ON clipboard_items(source_app, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_items_unprepared ON clipboard_items(type) WHERE search_index_version < 1;
  CREATE INDEX IF NOT EXISTS idx_items_masked ON clipboard_items(title) WHERE title = '${MASK}';
  CREATE INDEX IF NOT EXISTS idx_items_inline ON clipboard_items(id) WHERE type = 'image' AND content <> '';
`

/** Repairs that a library has been through. */
const REPAIRS = `
  CREATE TABLE IF NOT EXISTS library_repairs (name TEXT PRIMARY KEY, done_at INTEGER NOT NULL);
`

/** When the clock was last looked at before old clips were erased, and when it had leapt ahead. */
const CLOCK = `
  CREATE TABLE IF NOT EXISTS clock (place INTEGER PRIMARY KEY, seen_at INTEGER NOT NULL, leapt_at INTEGER);
`

/** Changes of many clips, written down whole before they begin, so that the next start finishes what a quit cut short. */
const UNFINISHED_CHANGES = `
  CREATE TABLE IF NOT EXISTS unfinished_changes (
    place INTEGER PRIMARY KEY, change TEXT NOT NULL, at INTEGER NOT NULL, until INTEGER NOT NULL, ids TEXT NOT NULL
  );
`

/** The last deletion of each content that an account has told of, and the name of the clip's last use before it. */
const KNOWN_DELETIONS = `
  CREATE TABLE IF NOT EXISTS known_deletions (
    name TEXT PRIMARY KEY, at INTEGER NOT NULL, use TEXT NOT NULL
  ) WITHOUT ROWID;
`

/** What accounts have left here that were signed in before. */
const FORMER_ACCOUNTS = `
  CREATE TABLE IF NOT EXISTS former_accounts (
    id TEXT PRIMARY KEY, account TEXT NOT NULL, until INTEGER NOT NULL
  ) WITHOUT ROWID;
`

const EMBEDDINGS = `
  CREATE TABLE IF NOT EXISTS clipboard_embeddings (
    item_id TEXT PRIMARY KEY REFERENCES clipboard_items(id) ON DELETE CASCADE,
    model_version INTEGER NOT NULL,
    source_text TEXT NOT NULL,
    vector BLOB NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_embeddings_version ON clipboard_embeddings(model_version);
`

export function columnsOf(store: Store, table: string): string[] {
  return store.all<{ name: string }>('SELECT name FROM pragma_table_info(?)', table).map(({ name }) => name)
}

function addMissingColumns(store: Store, table: keyof typeof LATER_COLUMNS): void {
  const present = columnsOf(store, table)
  for (const column of LATER_COLUMNS[table])
    if (!present.includes(column.split(' ')[0]!)) store.db.exec(`ALTER TABLE ${table} ADD COLUMN ${column}`)
}

/**
 * Brings a library of any older shape up to date; every step changes nothing the second time. `markMedia` marks pictures
 * and videos among rows that older versions wrote.
 */
export function migrate(store: Store, markMedia: (store: Store) => void): void {
  store.transaction(() => {
    store.db.exec(FIRST_TABLES)
    addMissingColumns(store, 'collections')
    addMissingColumns(store, 'clipboard_items')
    migrateQueryIndexes(store)
    markMedia(store)
    store.db.exec(EMBEDDINGS)
    store.db.exec(REPAIRS)
    store.db.exec(CLOCK)
    store.db.exec(UNFINISHED_CHANGES)
    store.db.exec(KNOWN_DELETIONS)
    store.db.exec(FORMER_ACCOUNTS)
    keyMembershipsByHash(store)
    store.db.exec('CREATE INDEX IF NOT EXISTS idx_collection_items_hash ON collection_items(item_hash)')
    addMissingColumns(store, 'collection_items')
    openFullTextIndex(store)
    openClipCounts(store)
  })
  encryptExistingRows(store)
  halveInflatedCopyCounts(store)
  removeOldPlainCopy(store)
}

export function migrateQueryIndexes(store: Store): void {
  for (const name of OUTDATED_INDEXES) store.db.exec(`DROP INDEX IF EXISTS ${name}`)
  // It once ordered clips by the time of their deletion alone, which those of a cleared history share.
  const bin = "SELECT 1 FROM sqlite_schema WHERE name = 'idx_items_trashed' AND sql NOT LIKE '%updated_at%'"
  if (store.get(bin)) store.db.exec('DROP INDEX idx_items_trashed')
  store.db.exec(QUERY_INDEXES)
}

/**
 * Memberships once named a clip's row. Two rows of equal content in one collection become one membership,
 * at the better of their two places.
 */
function keyMembershipsByHash(store: Store): void {
  const columns = columnsOf(store, 'collection_items')
  if (!columns.includes('item_id') || columns.includes('item_hash')) return
  store.db.exec(`
    CREATE TABLE collection_items_by_hash (
      collection_id TEXT NOT NULL REFERENCES collections(id) ON DELETE CASCADE,
      item_hash TEXT NOT NULL,
      sort_order INTEGER NOT NULL DEFAULT 0,
      title TEXT, preview TEXT, item_type TEXT, device_name TEXT,
      PRIMARY KEY (collection_id, item_hash)
    );
    INSERT OR IGNORE INTO collection_items_by_hash (collection_id, item_hash, sort_order)
      SELECT old.collection_id, clip.hash, old.sort_order
      FROM collection_items AS old JOIN clipboard_items AS clip ON clip.id = old.item_id
      ORDER BY old.sort_order;
    DROP TABLE collection_items;
    ALTER TABLE collection_items_by_hash RENAME TO collection_items;
  `)
}

import type { Store } from './store.ts'

const INDEXED = ['title', 'preview', 'search_text']

const columns = (row: string) => INDEXED.map((column) => `${row}.${column}`).join(', ')
const remove = (row: string) =>
  `INSERT INTO clipboard_items_fts(clipboard_items_fts, rowid, ${INDEXED.join(', ')})
    VALUES ('delete', ${row}.rowid, ${columns(row)});`
const add = (row: string) =>
  `INSERT INTO clipboard_items_fts(rowid, ${INDEXED.join(', ')}) VALUES (${row}.rowid, ${columns(row)});`

const TRIGGERS = {
  items_ai: `CREATE TRIGGER items_ai AFTER INSERT ON clipboard_items BEGIN ${add('new')} END`,
  items_ad: `CREATE TRIGGER items_ad AFTER DELETE ON clipboard_items BEGIN ${remove('old')} END`,
  // Only where a text changed: pins, copies and most metadata leave the index alone.
  items_au: `CREATE TRIGGER items_au AFTER UPDATE ON clipboard_items
    WHEN ${INDEXED.map((column) => `old.${column} <> new.${column}`).join(' OR ')}
    BEGIN ${remove('old')} ${add('new')} END`,
}

const CREATE_INDEX = `
  CREATE VIRTUAL TABLE IF NOT EXISTS clipboard_items_fts USING fts5(
    ${INDEXED.join(', ')}, content='clipboard_items', content_rowid='rowid', tokenize='porter unicode61'
  )`

export function dropFullTextTriggers(store: Store): void {
  for (const name of Object.keys(TRIGGERS)) store.db.exec(`DROP TRIGGER IF EXISTS ${name}`)
}

/** Reads the whole table: some seconds for a hundred thousand clips, so it runs only where the index may be wrong. */
export function rebuildFullTextIndex(store: Store): void {
  dropFullTextTriggers(store)
  store.db.exec('DROP TABLE IF EXISTS clipboard_items_fts')
  store.db.exec(CREATE_INDEX)
  store.db.exec("INSERT INTO clipboard_items_fts(clipboard_items_fts) VALUES ('rebuild')")
  for (const trigger of Object.values(TRIGGERS)) store.db.exec(trigger)
}

/**
 * Makes sure that the index says what the table says. While the triggers are there, every write keeps the two in
 * line; where one is missing or different, or a row has no entry, the index is built anew.
 */
export function openFullTextIndex(store: Store): void {
  if (!indexIsCurrent(store)) rebuildFullTextIndex(store)
}

function indexIsCurrent(store: Store): boolean {
  const indexed = store.all<{ name: string }>("SELECT name FROM pragma_table_info('clipboard_items_fts')")
  if (indexed.map(({ name }) => name).join() !== INDEXED.join()) return false
  const triggers = store.all<{ name: string; sql: string }>(
    "SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' AND tbl_name = 'clipboard_items'",
  )
  if (
    !Object.entries(TRIGGERS).every(([name, sql]) => triggers.some((found) => found.name === name && found.sql === sql))
  )
    return false
  // The index's own list of rows: asked for its rows, the index would read the table.
  const counts = store.get<{ rows: number; entries: number }>(`
    SELECT (SELECT count(*) FROM clipboard_items) AS rows, (SELECT count(*) FROM clipboard_items_fts_docsize) AS entries`)
  return counts!.rows === counts!.entries
}

const MERGE_PAGES = 40

/**
 * A text that left the table leaves the index only when the parts that held it are merged. Run after a text became
 * a secret; the engine's own `optimize` would do the same in one go of seconds.
 */
export function* mergeAwayOldTexts(store: Store): Generator<void, void> {
  const changes = () => store.get<{ changes: number }>('SELECT total_changes() AS changes')!.changes
  const merge = (pages: number) =>
    store.db.exec(`INSERT INTO clipboard_items_fts(clipboard_items_fts, rank) VALUES ('merge', ${pages})`)
  // A negative number takes every part into one merge, which the next calls carry on until nothing is left to do.
  for (let pages = -MERGE_PAGES, before = changes(); ; pages = MERGE_PAGES, before = changes()) {
    merge(pages)
    if (changes() - before < 2) return
    yield
  }
}

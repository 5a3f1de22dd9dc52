import { startPass } from './slices.ts'
import { memoryOf, type Store } from './store.ts'
import { emptyLog } from './write-log.ts'

const INDEXED = ['title', 'preview', 'search_text']

const columns = (row: string) => INDEXED.map((column) => `${row}.${column}`).join(', ')
/** While an index is filled, it does not hold every row yet; taking out what it does not hold would damage it. */
const remove = (row: string) =>
  `INSERT INTO clipboard_items_fts(clipboard_items_fts, rowid, ${INDEXED.join(', ')})
    SELECT 'delete', ${row}.rowid, ${columns(row)} WHERE ${row}.rowid IN (SELECT id FROM clipboard_items_fts_docsize);`
const add = (row: string) =>
  `INSERT INTO clipboard_items_fts(rowid, ${INDEXED.join(', ')}) VALUES (${row}.rowid, ${columns(row)});`

export const INDEX_TRIGGERS = {
  items_ai: `CREATE TRIGGER items_ai AFTER INSERT ON clipboard_items BEGIN ${add('new')} END`,
  items_ad: `CREATE TRIGGER items_ad AFTER DELETE ON clipboard_items BEGIN ${remove('old')} END`,
  // Only where a text changed: pins, copies and most metadata leave the index alone.
  items_au: `CREATE TRIGGER items_au AFTER UPDATE ON clipboard_items
    WHEN ${INDEXED.map((column) => `old.${column} <> new.${column}`).join(' OR ')}
    BEGIN ${remove('old')} ${add('new')} END`,
}

/**
 * The first letters of a word begin thousands of others: with `prefix` they are one entry, where all of those would have
 * to be gathered with each key that is typed. From the fourth letter on there are few enough. Words stand here as they
 * are written: in an index of stems, "configurat" would not begin "configuration", nor "pay" "payment". Letters lose
 * all accents: by itself, the engine keeps those of letters with two, as in "Nguyễn".
 */
const INDEX = `CREATE VIRTUAL TABLE clipboard_items_fts USING fts5(
    ${INDEXED.join(', ')}, content='clipboard_items', content_rowid='rowid', tokenize='unicode61 remove_diacritics 2', prefix='1 2 3'
  )`

export function dropFullTextTriggers(store: Store): void {
  for (const name of Object.keys(INDEX_TRIGGERS)) store.db.exec(`DROP TRIGGER IF EXISTS ${name}`)
}

const MANY_PARTS = 8

/** Reads the whole table: some seconds for a hundred thousand clips, so it runs only where the index may be wrong. */
export function rebuildFullTextIndex(store: Store): void {
  dropFullTextTriggers(store)
  store.db.exec('DROP TABLE IF EXISTS clipboard_items_fts')
  createFullTextIndex(store)
  store.db.exec("INSERT INTO clipboard_items_fts(clipboard_items_fts) VALUES ('rebuild')")
}

/** An empty index, which follows every write from now on. */
function createFullTextIndex(store: Store): void {
  store.db.exec(INDEX)
  store.db.exec("INSERT INTO clipboard_items_fts(clipboard_items_fts, rank) VALUES ('automerge', 0)")
  // What is written in one go becomes a part for each so many bytes of it.
  store.db.exec("INSERT INTO clipboard_items_fts(clipboard_items_fts, rank) VALUES ('hashsize', 8000000)")
  store.db.exec("INSERT INTO clipboard_items_fts(clipboard_items_fts, rank) VALUES ('crisismerge', 64)")
  for (const trigger of Object.values(INDEX_TRIGGERS)) store.db.exec(trigger)
}

/** There while a new index takes the place of the present one. */
const OLD_INDEX = 'clipboard_items_fts_old'
const isBeingReplaced = (store: Store) => !!store.get('SELECT 1 FROM sqlite_schema WHERE name = ?', OLD_INDEX)

/** The engine guards the pages of an index against everybody else. */
function writeIndexPages(store: Store, sql: string): number {
  store.db.unsafeMode(true)
  try {
    return store.run(sql)
  } finally {
    store.db.unsafeMode(false)
  }
}

/**
 * Begins a new index, which holds no more than the newest `count` clips at first. Before most clips are erased, that
 * takes a fraction of the time that taking out each of them would.
 */
export function* replaceFullTextIndex(store: Store, count: number): Generator<void, void> {
  if (!isBeingReplaced(store)) {
    dropFullTextTriggers(store)
    store.db.exec(`ALTER TABLE clipboard_items_fts RENAME TO ${OLD_INDEX}`)
    createFullTextIndex(store)
    // What describes an empty index makes the old one that: it stays whole while its pages are removed.
    writeIndexPages(store, `INSERT OR REPLACE INTO ${OLD_INDEX}_data SELECT * FROM clipboard_items_fts_data`)
  }
  yield* fillFullTextIndex(store, `WHERE deleted_at IS NULL ORDER BY updated_at DESC LIMIT ${count}`)
}

/** Adds the clips that the new index lacks, and removes the old one. */
export function* completeFullTextIndex(store: Store): Generator<void, void> {
  if (!isBeingReplaced(store)) return
  yield* fillFullTextIndex(store, 'WHERE rowid NOT IN (SELECT id FROM clipboard_items_fts_docsize)')
  // In one go, this would hold up the program for a second.
  for (const pages of [`${OLD_INDEX}_data`, `${OLD_INDEX}_docsize`])
    while (writeIndexPages(store, `DELETE FROM ${pages} WHERE id IN (SELECT id FROM ${pages} WHERE id > 10 LIMIT 50)`))
      yield
  store.db.exec(`DROP TABLE ${OLD_INDEX}`)
}

const ROWS_A_STEP = 40

function* fillFullTextIndex(store: Store, which: string): Generator<void, void> {
  const { list } = store.get<{ list: string }>(
    `SELECT json_group_array(rowid) AS list FROM (SELECT rowid FROM clipboard_items ${which})`,
  )!
  const rows = JSON.parse(list) as number[]
  for (let step = 1, from = 0; from < rows.length; step++, from += ROWS_A_STEP) {
    store.run(
      `INSERT INTO clipboard_items_fts(rowid, ${INDEXED.join(', ')})
       SELECT rowid, ${INDEXED.join(', ')} FROM clipboard_items
       WHERE rowid IN (SELECT value FROM json_each(?)) AND rowid NOT IN (SELECT id FROM clipboard_items_fts_docsize)`,
      JSON.stringify(rows.slice(from, from + ROWS_A_STEP)),
    )
    yield
    if (step % PARTS_AT_ONCE === 0) yield* mergeParts(store)
  }
}

/**
 * Makes sure that the index says what the table says. While the triggers are there, every write keeps the two in
 * line; where one is missing, of another version, or a row has no entry, the index is rebuilt.
 */
export function openFullTextIndex(store: Store): void {
  store.writes.on('clip', ({ rowid, columns }) => {
    if (columns.search_text !== undefined || rowid !== undefined) scheduleIndexUpkeep(store)
  })
  if (!indexIsCurrent(store)) rebuildFullTextIndex(store)
  // Built in one go, or cut short while it was tidied, it has many parts: each makes every search slower.
  if (hasManyParts(store)) scheduleIndexUpkeep(store)
}

const hasManyParts = (store: Store): boolean =>
  store.get<{ parts: number }>('SELECT count(DISTINCT segid) AS parts FROM clipboard_items_fts_idx')!.parts > MANY_PARTS

function indexIsCurrent(store: Store): boolean {
  const schema = new Set(store.all<{ sql: string }>('SELECT sql FROM sqlite_schema').map(({ sql }) => sql))
  if (![INDEX, ...Object.values(INDEX_TRIGGERS)].every((sql) => schema.has(sql))) return false
  // The index's own list of rows: asked for its rows, the index would read the table.
  const counts = store.get<{ rows: number; entries: number }>(`
    SELECT (SELECT count(*) FROM clipboard_items) AS rows, (SELECT count(*) FROM clipboard_items_fts_docsize) AS entries`)
  return counts!.rows === counts!.entries || isBeingReplaced(store)
}

const MERGE_PAGES = 8
const UPKEEP_AFTER_MS = 500

/**
 * Every write adds a part to the index, and parts have to be merged. The engine would do so in the middle of storing
 * a copy; it is told not to, and they are merged here, when the writing pauses.
 * A text that became secret or was erased (`forgetsText`) leaves the index only when every part is merged.
 */
export function scheduleIndexUpkeep(store: Store, forgetsText = false): void {
  const upkeep = plannedUpkeep(store)
  upkeep.forgetsText ||= forgetsText
  upkeep.timer ??= setTimeout(() => {
    startPass(store, '[search-index] upkeep', mergeParts(store, upkeep.forgetsText))
    upkeep.timer = null
    upkeep.forgetsText = false
  }, UPKEEP_AFTER_MS).unref()
}

const plannedUpkeep = memoryOf(() => ({ timer: null as NodeJS.Timeout | null, forgetsText: false }))

/** A pass that writes much merges its own parts after so many: merging many more at once takes far longer. */
export const PARTS_AT_ONCE = 32

export function* mergeParts(store: Store, everyPart = false): Generator<void, void> {
  const changes = () => store.get<{ changes: number }>('SELECT total_changes() AS changes')!.changes
  // A negative number begins a merge of all parts; the next calls carry it on until nothing is left to do.
  for (let pages = everyPart ? -MERGE_PAGES : MERGE_PAGES; ; pages = MERGE_PAGES) {
    const before = changes()
    store.db.exec(`INSERT INTO clipboard_items_fts(clipboard_items_fts, rank) VALUES ('merge', ${pages})`)
    if (changes() - before < 2) break
    yield
  }
  if (everyPart) store.onceStored(() => void emptyLog(store))
}

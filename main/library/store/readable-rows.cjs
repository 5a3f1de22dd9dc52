/** What the user has made; all else in a library can be made again. Collections come before what is in them. */
const TABLES = ['clipboard_items', 'collections', 'collection_items', 'snippets']

/** So many rows in a row that can't be read are the end of a table: one damaged page spoils fewer. */
const MOST_LOST = 50_000

/** Reads a table of which some pages are damaged, leaving out the rows that lie there. */
function* readableRows(db, table, columns) {
  const next = db.prepare(`SELECT rowid AS place, ${columns} FROM ${table} WHERE rowid > ? ORDER BY rowid LIMIT 1`)
  let last = 0
  for (let lost = 0; lost < MOST_LOST;) {
    try {
      const row = next.get(last)
      if (!row) return
      last = row.place
      lost = 0
      yield row
    } catch {
      // The next row lies on a damaged page: it is passed over number by number.
      last++
      lost++
    }
  }
}

const columnsOf = (db, table) => db.pragma(`table_info(${table})`).map(({ name }) => name)

/** Without a backup the copy is an empty file, which gets the tables as the library has them. */
function makeTables(db, copy) {
  const definition = db.prepare("SELECT sql FROM sqlite_schema WHERE type = 'table' AND name = ?").pluck()
  for (const table of TABLES) copy.exec(definition.get(table) ?? '')
  copy.pragma(`user_version = ${db.pragma('user_version', { simple: true })}`)
}

/** Adds to the copy of a backup what is readable of a damaged library and not in the backup. Returns how many clips. */
function addReadableRows(db, copy) {
  let clips = 0
  if (columnsOf(copy, TABLES[0]).length === 0) makeTables(db, copy)
  for (const table of TABLES) {
    const known = columnsOf(copy, table)
    const columns = columnsOf(db, table).filter((name) => known.includes(name))
    if (columns.length === 0) continue
    const values = columns.map((name) => `@${name}`)
    const add = copy.prepare(`INSERT OR IGNORE INTO ${table} (${columns}) VALUES (${values})`)
    for (const row of readableRows(db, table, columns)) {
      try {
        const { changes } = add.run(row)
        if (table === 'clipboard_items') clips += changes
      } catch (error) {
        if (!error.code?.startsWith('SQLITE_CONSTRAINT')) throw error // Its collection was on a damaged page.
      }
    }
  }
  return clips
}

module.exports = { addReadableRows }

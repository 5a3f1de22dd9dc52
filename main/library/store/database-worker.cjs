/**
 * Works on a database file in a thread with a connection of its own: while it reads, the library stays open and
 * writable. `database-thread.ts` types its tasks. The sources run it as it stands, so it is plain JavaScript, and a
 * CommonJS module, since a thread of these starts in two thirds of the time.
 */
const { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } = require('node:fs')
const { parentPort, workerData } = require('node:worker_threads')
const Database = require('better-sqlite3')
const { packFiles, unpackFiles } = require('./packed-files.cjs')
const { addReadableRows } = require('./readable-rows.cjs')

const { task, path, target, files } = workerData

/** In KB. What a thread's connection takes for its pages stays with the program: the usual 16 MB once for each file. */
const SMALL_CACHE = 'cache_size = -1000'

/** Tasks that only read open the file so that they cannot write. */
const READING = {
  readSchema: (db) => db.prepare('SELECT count(*) FROM sqlite_schema').pluck().get(),

  quickCheck: (db) => db.pragma('quick_check').map((row) => row.quick_check),

  copy: (db) =>
    copyTo(db, (copy) => {
      forgetIndexes(copy)
      if (files) packFiles(copy, files)
    }),

  copyWithoutIndex: (db) =>
    copyTo(db, (copy) => {
      forgetIndexes(copy)
      if (copy.pragma('quick_check', { simple: true }) !== 'ok') throw new Error('More than the index is damaged')
    }),

  addReadable(db) {
    const copy = new Database(target)
    copy.pragma(SMALL_CACHE)
    try {
      return copy.transaction(() => addReadableRows(db, copy))()
    } finally {
      copy.close()
    }
  },
}

/**
 * Leaves out what every start makes anew where it is missing, a third of a library. Dropping or emptying an index with a
 * damaged page fails. Forgotten, its pages go as the file is written anew.
 */
function forgetIndexes(copy) {
  copy.unsafeMode(true)
  // What is left of a copy that fails is thrown away: a journal would only take as much room again.
  copy.pragma('journal_mode = OFF')
  copy.pragma('synchronous = OFF')
  copy.pragma('writable_schema = ON')
  copy.exec(`DELETE FROM sqlite_schema WHERE tbl_name LIKE 'clipboard_items_fts%' OR name IN ('items_ai', 'items_ad', 'items_au')
    OR type = 'index' AND name LIKE 'idx_%'`)
  copy.pragma('writable_schema = RESET')
  copy.exec('VACUUM')
}

async function copyTo(db, change) {
  const unfinished = `${target}.part`
  rmSync(unfinished, { force: true })
  writeFileSync(unfinished, '', { mode: 0o600 }) // The engine would let others read along.
  try {
    // All in one go: it copies one moment of the library, however much is written meanwhile.
    await db.backup(unfinished, { progress: () => 0x7fffffff })
    const copy = new Database(unfinished)
    copy.pragma(SMALL_CACHE)
    try {
      copy.pragma('journal_mode = DELETE') // One file, without side files that could be left behind.
      change(copy)
    } finally {
      copy.close()
    }
    const file = openSync(unfinished, 'r+')
    fsyncSync(file)
    closeSync(file)
    renameSync(unfinished, target)
  } finally {
    rmSync(unfinished, { force: true })
  }
}

const WRITING = {
  moveLog: (db) => void db.pragma('wal_checkpoint(PASSIVE)'),

  emptyLog(db) {
    db.pragma('wal_checkpoint(PASSIVE)') // Most of the work is done before the library has to wait.
    db.pragma('busy_timeout = 0')
    db.pragma('wal_checkpoint(TRUNCATE)')
  },

  unpackFiles: (db) => unpackFiles(db, files),

  forgetIndex: (db) =>
    void db.exec('DROP TRIGGER IF EXISTS items_ai; DROP TRIGGER IF EXISTS items_ad; DROP TRIGGER IF EXISTS items_au'),
}

async function work() {
  const db = new Database(path, { readonly: task in READING, fileMustExist: true })
  db.pragma(SMALL_CACHE)
  try {
    return await (READING[task] ?? WRITING[task])(db)
  } finally {
    db.close()
  }
}

work().then(
  (result) => parentPort.postMessage({ result }),
  ({ message, code }) => parentPort.postMessage({ error: { message, code } }),
)

/**
 * Works on a database file in a thread with a connection of its own: while it reads, the library stays open and
 * writable. Plain JavaScript, since the sources run it as it stands; `database-thread.ts` types its tasks.
 */
import { renameSync, rmSync, writeFileSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import Database from 'better-sqlite3'

const { task, path, target } = workerData

/** Tasks that only read open the file so that they cannot write. */
const READING = {
  readSchema: (db) => db.prepare('SELECT count(*) FROM sqlite_schema').pluck().get(),

  quickCheck: (db) => db.pragma('quick_check').map((row) => row.quick_check),

  async copy(db) {
    const unfinished = `${target}.part`
    rmSync(unfinished, { force: true })
    writeFileSync(unfinished, '', { mode: 0o600 }) // The engine would let others read along.
    // All in one go: it copies one moment of the library, however much is written meanwhile.
    await db.backup(unfinished, { progress: () => 0x7fffffff })
    const copy = new Database(unfinished)
    copy.pragma('journal_mode = DELETE') // One file, without side files that could be left behind.
    copy.close()
    renameSync(unfinished, target)
  },
}

const WRITING = {
  moveLog: (db) => void db.pragma('wal_checkpoint(PASSIVE)'),

  emptyLog(db) {
    db.pragma('wal_checkpoint(PASSIVE)') // Most of the work is done before the library has to wait.
    db.pragma('busy_timeout = 0')
    db.pragma('wal_checkpoint(TRUNCATE)')
  },

  forgetIndex: (db) =>
    void db.exec('DROP TRIGGER IF EXISTS items_ai; DROP TRIGGER IF EXISTS items_ad; DROP TRIGGER IF EXISTS items_au'),
}

async function work() {
  const db = new Database(path, { readonly: task in READING, fileMustExist: true })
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

import { createRequire } from 'node:module'
import { Worker } from 'node:worker_threads'

/**
 * Plain JavaScript, since it runs as it stands. The thread has a connection of its own: while it reads, the library
 * stays open and writable.
 */
const SCRIPT = `
  const { parentPort, workerData } = require('node:worker_threads')
  const { renameSync, rmSync, writeFileSync } = require('node:fs')
  const { engine, task, path, target } = workerData
  const WRITING = ['moveLog', 'emptyLog', 'forgetIndex']
  const answer = async () => {
    const db = new (require(engine))(path, { readonly: !WRITING.includes(task), fileMustExist: true })
    try {
      if (task === 'readSchema') return db.prepare('SELECT count(*) FROM sqlite_schema').pluck().get()
      if (task === 'quickCheck') return db.pragma('quick_check').map((row) => row.quick_check)
      if (task === 'moveLog') return db.pragma('wal_checkpoint(PASSIVE)') && undefined
      if (task === 'emptyLog') {
        db.pragma('wal_checkpoint(PASSIVE)') // Most of the work is done before the library has to wait.
        db.pragma('busy_timeout = 0')
        return db.pragma('wal_checkpoint(TRUNCATE)') && undefined
      }
      if (task === 'forgetIndex')
        return db.exec('DROP TRIGGER IF EXISTS items_ai; DROP TRIGGER IF EXISTS items_ad; DROP TRIGGER IF EXISTS items_au') && 0
      const unfinished = target + '.part'
      rmSync(unfinished, { force: true })
      writeFileSync(unfinished, '', { mode: 0o600 }) // The engine would let others read along.
      // All in one go: it copies one moment of the library, however much is written meanwhile.
      await db.backup(unfinished, { progress: () => 0x7fffffff })
      const copy = new (require(engine))(unfinished)
      copy.pragma('journal_mode = DELETE') // One file, without side files that could be left behind.
      copy.close()
      renameSync(unfinished, target)
    } finally {
      db.close()
    }
  }
  answer().then(
    (result) => parentPort.postMessage({ result }),
    (error) => parentPort.postMessage({ error: { message: error.message, code: error.code } }),
  )
`

interface Tasks {
  /** How many tables and indexes the file has. */
  readSchema: number
  /** What is wrong with the file, or "ok" alone. */
  quickCheck: string[]
  /** Moves what was written from the log into the file, and waits for the disk. */
  moveLog: void
  /** Removes the log's old contents too, unless somebody reads them at this moment. */
  emptyLog: void
  /** Stops the upkeep of the full-text index; the next start builds it anew. */
  forgetIndex: void
  /** Copies the whole library into the file `target`, which is then there whole or not at all. */
  copy: void
}

interface Reply {
  result: never
  error?: { message: string; code?: string }
}

/** Does something that takes seconds with a large database file. Fails with the engine's error and its code. */
export function workOnDatabase<Task extends keyof Tasks>(
  task: Task,
  path: string,
  target?: string,
): Promise<Tasks[Task]> {
  return new Promise((resolve, reject) => {
    const engine = createRequire(import.meta.url).resolve('better-sqlite3')
    const worker = new Worker(SCRIPT, { eval: true, workerData: { engine, task, path, target } })
    worker.once('message', ({ result, error }: Reply) => {
      if (error) reject(Object.assign(new Error(error.message), { code: error.code }))
      else resolve(result)
    })
    worker.once('error', reject)
    worker.once('exit', () => reject(new Error('The database thread ended early')))
  })
}

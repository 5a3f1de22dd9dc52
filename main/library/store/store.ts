import { EventEmitter } from 'node:events'
import { chmodSync } from 'node:fs'
import Database from 'better-sqlite3'
import type { AtRestCipher } from './at-rest-cipher.ts'
import type { ClipColumns } from './clip-table.ts'

export type SqlValue = string | number | bigint | Buffer | null

/** A thread moves written pages into the file long before the engine would do it itself, while everything waits. */
const CHECKPOINT_PAGES = 16_000
/** The system keeps the file's pages in memory too: reading them from there is as quick as from a larger cache here. */
const CACHE_KIB = 2000
/** Filters and rules combine into many statements; beyond this the compiled ones are forgotten. */
const MAX_STATEMENTS = 500

/** A clip's row that was added, or of which some columns were written. */
interface ClipWrite {
  id: string
  /** Only of a new row. */
  rowid?: number
  columns: Partial<ClipColumns>
}

/** What the store tells of its writes, at once and within their transaction. */
interface Writes {
  statement: []
  clip: [ClipWrite]
}

/** What every operation of the library works on: the open database and the key. */
export class Store {
  readonly db: Database.Database
  /** The data folder. Key, pictures and backups lie in it, wherever the database is. */
  readonly folder: string
  readonly cipher: AtRestCipher
  readonly writes = new EventEmitter<Writes>()

  private readonly statements = new Map<string, Database.Statement>()
  private readonly afterCommit: (() => void)[] = []

  constructor(path: string, folder: string, cipher: AtRestCipher) {
    this.db = new Database(path)
    try {
      chmodSync(path, 0o600) // Titles lie in it in the clear; the engine gives its side files the same rights.
    } catch (error) {
      console.warn(`[library] others may be able to read the file: ${(error as Error).message}`)
    }
    this.folder = folder
    this.cipher = cipher
    this.db.pragma('journal_mode = WAL')
    this.db.pragma('foreign_keys = ON')
    this.db.pragma(`cache_size = -${CACHE_KIB}`)
    this.db.pragma(`wal_autocheckpoint = ${CHECKPOINT_PAGES}`)
    this.db.pragma('temp_store = MEMORY') // What a statement may have to take back would go through a file.
    this.db.pragma('secure_delete = ON') // Else deleted texts stay readable in the file, and in every backup of it.
  }

  /** Compiles a statement once: write its text with `?` for everything that varies, lists as one JSON array. */
  statement(sql: string): Database.Statement {
    let statement = this.statements.get(sql)
    if (!statement) {
      if (this.statements.size >= MAX_STATEMENTS) this.statements.clear()
      statement = this.db.prepare(sql)
      this.statements.set(sql, statement)
    }
    return statement
  }

  all<Row>(sql: string, ...values: SqlValue[]): Row[] {
    return this.statement(sql).all(...values) as Row[]
  }

  get<Row>(sql: string, ...values: SqlValue[]): Row | undefined {
    return this.statement(sql).get(...values) as Row | undefined
  }

  write(sql: string, ...values: SqlValue[]): Database.RunResult {
    this.writes.emit('statement')
    return this.statement(sql).run(...values)
  }

  /** Returns how many rows changed. */
  run(sql: string, ...values: SqlValue[]): number {
    return this.write(sql, ...values).changes
  }

  /** All of the work or nothing of it; inside another transaction it becomes a part of that one. */
  transaction<Result>(work: () => Result): Result {
    const isOutermost = !this.db.inTransaction
    const waiting = this.afterCommit.length
    try {
      // Immediate: one that reads first could not wait for the thread that tends the log, and would fail.
      const result = this.db.transaction(work).immediate()
      if (isOutermost) for (const act of this.afterCommit.splice(0)) act()
      return result
    } catch (error) {
      this.afterCommit.length = Math.min(this.afterCommit.length, waiting)
      throw error
    }
  }

  /** For what cannot be taken back, such as removing a file: it waits until the rows are safely gone. */
  onceStored(act: () => void): void {
    if (this.db.inTransaction) this.afterCommit.push(act)
    else act()
  }
}

/** What one part of the library remembers of an open store, made when it is first asked for. */
export function memoryOf<Memory>(make: (store: Store) => Memory): (store: Store) => Memory {
  const memories = new WeakMap<Store, Memory>()
  return (store) => {
    let memory = memories.get(store)
    if (!memory) memories.set(store, (memory = make(store)))
    return memory
  }
}

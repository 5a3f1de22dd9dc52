import { chmodSync } from 'node:fs'
import Database from 'better-sqlite3'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import type { CollectionMembership } from '../../../packages/shared/search-filters.ts'
import type { AtRestCipher } from './at-rest-cipher.ts'
import type { MetadataFacts } from '../clips/metadata-facts.ts'
import { tendLog } from './write-log.ts'

export type SqlValue = string | number | bigint | Buffer | null

/** A thread moves written pages into the file long before the engine would do it itself, while everything waits. */
const CHECKPOINT_PAGES = 16_000
/** Filters and rules combine into many statements; beyond this the compiled ones are forgotten. */
const MAX_STATEMENTS = 500

/** What every operation of the library works on: the open database, the key, and what the open library remembers. */
export class Store {
  readonly db: Database.Database
  /** The data folder. Key, pictures and backups lie in it, wherever the database is. */
  readonly folder: string
  readonly cipher: AtRestCipher
  /** Told of a card that changed without a capture. */
  onListItemUpdated: ((item: ClipboardListItem) => void) | null = null
  /** Told of file clips that are gone for good: the copies of their files lie elsewhere. */
  onFilesErased: ((ids: string[]) => void) | null = null
  /** Image clips whose missing thumbnail is about to be made. */
  readonly queuedThumbnails = new Set<string>()
  /** Memberships from the cloud whose collection has not arrived yet; the next start receives them again. */
  readonly waitingMemberships = new Map<string, CollectionMembership>()
  /** By row; whoever writes a row's metadata forgets its facts. */
  readonly metadataFacts = new Map<number, MetadataFacts>()
  /** The last long text that was stored or read. */
  longText: { id: string; content: string; timer: NodeJS.Timeout } | null = null
  /** Something was written that is not safely on the disk yet. */
  logTimer: NodeJS.Timeout | null = null
  /** A thread is moving what was written into the file. */
  movingLog: Promise<void> | null = null
  /** Cards that were read since the last write. */
  cards = { version: '', byRow: new Map<number, ClipboardListItem>() }
  /** Comes when background work may hold the event loop again. */
  nextSlice: Promise<void> = Promise.resolve()
  /** Changes of many clips, such as clearing the history, happen one after another. */
  lastBulkChange: Promise<unknown> = Promise.resolve()
  /** Waits for the writing to pause. */
  indexUpkeep: NodeJS.Timeout | null = null
  /** Words that became secret, or were erased, are still in the full-text index. */
  hasTextsToForget = false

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

  /** Answers how many rows changed. */
  run(sql: string, ...values: SqlValue[]): number {
    tendLog(this)
    return this.statement(sql).run(...values).changes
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

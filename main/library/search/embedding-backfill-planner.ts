import type { EmbeddingCursor } from './embedding-store.ts'

/** A walk through the library has no `ids`; it goes on after a place, or begins. */
export interface BackfillQuery {
  ids?: string[]
  after?: EmbeddingCursor | null
}

/**
 * Decides which clips are looked at next. Clips reported as changed come first, but never hold up the walk through the
 * whole library, which is repeated now and then for changes that nobody reported.
 */
export class EmbeddingBackfillPlanner {
  private readonly fullPassIntervalMs: number
  private readonly pending = new Set<string>()
  private drained = false
  private lastFullPassAt = Number.NEGATIVE_INFINITY
  private cursor: EmbeddingCursor | null = null
  private targetedTurn = false

  constructor(fullPassIntervalMs = 300_000) {
    this.fullPassIntervalMs = fullPassIntervalMs
  }

  note(id: string): void {
    if (id) this.pending.add(id)
  }

  /** Null when there is nothing to do for now. */
  next(now: number): BackfillQuery | null {
    // A clock that was put back must not put off the walk.
    const isWalkDue = !this.drained || now - this.lastFullPassAt >= this.fullPassIntervalMs || now < this.lastFullPassAt
    const targeted = this.pending.size > 0 ? { ids: [...this.pending] } : null
    if (!isWalkDue) return targeted
    return (this.targetedTurn && targeted) || { after: this.cursor }
  }

  /** Null while a walk is under way. */
  msUntilFullPass(now: number): number | null {
    return this.drained ? Math.max(0, this.lastFullPassAt + this.fullPassIntervalMs - now) : null
  }

  /** Takes note of what a query found; `last` is the place that the walk has come to. */
  done(
    now: number,
    query: BackfillQuery,
    found: readonly string[],
    limit: number,
    last?: EmbeddingCursor | null,
  ): void {
    for (const id of found) this.pending.delete(id)
    this.targetedTurn = !query.ids
    if (query.ids) {
      if (found.length < limit) for (const id of query.ids) this.pending.delete(id)
      return
    }
    this.drained = found.length < limit
    if (this.drained) this.lastFullPassAt = now
    this.cursor = this.drained ? null : (last ?? this.cursor)
  }
}

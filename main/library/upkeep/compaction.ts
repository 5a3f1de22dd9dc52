import { forgetFacts } from '../clips/metadata-facts.ts'
import { rebuildFullTextIndex } from '../store/full-text-index.ts'
import type { Store } from '../store/store.ts'
import { emptyLog } from '../store/write-log.ts'

/** Everything waits while the file is rewritten: for less than this share of it that is not worth it. */
const WORTH_IT = 0.1

/** So much free space is worth a moment, and so much beside it is rewritten within one. */
const MUCH_BYTES = 50_000_000
const LITTLE_BYTES = 50_000_000

const pages = (store: Store, name: string) => store.db.pragma(name, { simple: true }) as number

/** Gives back what most of a library has left behind that was deleted; the engine alone would only use it again. */
export async function shrinkIfMostlyFree(store: Store): Promise<void> {
  const pageBytes = pages(store, 'page_size')
  const free = pages(store, 'freelist_count') * pageBytes
  if (free < MUCH_BYTES || pages(store, 'page_count') * pageBytes - free > LITTLE_BYTES) return
  if (vacuum(store)) await emptyLog(store)
}

/**
 * Gives freed space back to the file system; returns whether that worked. Rows may be renumbered by it, so the index
 * is rebuilt as well.
 */
export function vacuum(store: Store): boolean {
  try {
    if (pages(store, 'freelist_count') < WORTH_IT * pages(store, 'page_count')) return true
    store.db.pragma('wal_checkpoint(TRUNCATE)')
    store.db.exec('VACUUM')
    forgetFacts(store)
    store.transaction(() => rebuildFullTextIndex(store))
    return true
  } catch (error) {
    console.warn(`[db-durability] VACUUM failed: ${(error as Error).message}`)
    return false
  }
}

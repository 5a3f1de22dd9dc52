import { forgetFacts } from '../clips/metadata-facts.ts'
import { rebuildFullTextIndex } from '../store/full-text-index.ts'
import type { Store } from '../store/store.ts'

/** Everything waits while the file is rewritten: for less than this share of it that is not worth it. */
const WORTH_IT = 0.1

/**
 * Gives freed space back to the file system; returns whether that worked. Rows may be renumbered by it, so the index
 * is rebuilt as well.
 */
export function vacuum(store: Store): boolean {
  try {
    const pages = (name: string) => store.db.pragma(name, { simple: true }) as number
    if (pages('freelist_count') < WORTH_IT * pages('page_count')) return true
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

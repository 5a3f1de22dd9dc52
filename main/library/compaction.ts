import { rebuildFullTextIndex } from './full-text-index.ts'
import type { Store } from './store.ts'

/**
 * Gives freed space back to the file system; answers whether that worked. Rows may be numbered anew by it, so the index
 * is built anew as well.
 */
export function vacuum(store: Store): boolean {
  try {
    store.db.pragma('wal_checkpoint(TRUNCATE)')
    store.db.exec('VACUUM')
    store.metadataFacts.clear()
    store.transaction(() => rebuildFullTextIndex(store))
    return true
  } catch (error) {
    console.warn(`[db-durability] VACUUM failed: ${(error as Error).message}`)
    return false
  }
}

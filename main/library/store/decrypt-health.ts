import Database from 'better-sqlite3'
import { LONG_TEXT } from '../../../packages/shared/list-item.ts'
import { isEncrypted } from './at-rest-cipher.ts'
import type { Store } from './store.ts'

/** Whether the newest clips still open with this device's key. */
export function probeDecryptHealth(store: Store, sample = 25): { sampled: number; failed: number } {
  const rows = store.all<{ content: string }>(
    `SELECT content FROM clipboard_items WHERE octet_length(content) < ${LONG_TEXT} AND substr(content, 1, 7) = 'enc:v1:'
     ORDER BY updated_at DESC LIMIT ?`,
    sample,
  )
  return {
    sampled: rows.length,
    failed: rows.filter(({ content }) => isEncrypted(store.cipher.decrypt(content))).length,
  }
}

const SAMPLED = 25

/** Some of what a library holds sealed, from its oldest clips to its newest. */
export function sealedSample(db: Database.Database): string[] {
  const texts = db.prepare(`
    WITH RECURSIVE place(at) AS (SELECT 1 UNION ALL SELECT at + 1 FROM place WHERE at < ${SAMPLED})
    SELECT (SELECT metadata FROM clipboard_items WHERE rowid <= at * last / ${SAMPLED} ORDER BY rowid DESC LIMIT 1)
    FROM place, (SELECT max(rowid) AS last FROM clipboard_items)
    UNION SELECT * FROM (SELECT body FROM snippets LIMIT ${SAMPLED})`)
  return (texts.pluck().all() as (string | null)[]).filter((text) => text !== null && isEncrypted(text)) as string[]
}

/** The same of one that is not open yet; nothing of a file that can't be read. */
export function sealedSampleOf(path: string): string[] {
  let db: Database.Database | undefined
  try {
    db = new Database(path, { readonly: true, fileMustExist: true })
    return sealedSample(db)
  } catch {
    return [] // Opening the library says why.
  } finally {
    db?.close()
  }
}

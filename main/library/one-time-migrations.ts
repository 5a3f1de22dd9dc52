import { chmodSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { isEncrypted } from './at-rest-cipher.ts'
import { dropFullTextTriggers, rebuildFullTextIndex } from './full-text-index.ts'
import type { Store } from './store.ts'

const ENCRYPTED = 2
const COPY_COUNTS_REPAIRED = 3
const BATCH = 200

const schemaVersion = (store: Store) => store.db.pragma('user_version', { simple: true }) as number

/** Seals a library of before encryption. */
export function encryptExistingRows(store: Store): void {
  if (schemaVersion(store) >= ENCRYPTED) return
  copyBeforeEncryption(store)
  dropFullTextTriggers(store)
  try {
    const sealed = sealPlainRows(store)
    store.db.pragma(`user_version = ${ENCRYPTED}`)
    if (sealed > 0) console.log(`[encryption] encrypted ${sealed} existing rows at rest`)
  } finally {
    store.transaction(() => rebuildFullTextIndex(store))
  }
}

function sealPlainRows(store: Store): number {
  let sealed = 0
  for (let after = Number.MIN_SAFE_INTEGER; ;) {
    const rows = store.all<{ rowid: number; content: string; metadata: string }>(
      `SELECT rowid, content, metadata FROM clipboard_items
       WHERE rowid > ? AND substr(content, 1, 7) <> 'enc:v1:' ORDER BY rowid LIMIT ${BATCH}`,
      after,
    )
    store.transaction(() => {
      for (const row of rows)
        store.run(
          'UPDATE clipboard_items SET content = ?, metadata = ? WHERE rowid = ?',
          store.cipher.encrypt(row.content),
          isEncrypted(row.metadata) ? row.metadata : store.cipher.encrypt(row.metadata),
          row.rowid,
        )
    })
    sealed += rows.length
    if (rows.length < BATCH) return sealed
    after = rows.at(-1)!.rowid
  }
}

/** A copy to fall back on. It holds the clips in the clear, so nobody but the user may read it. */
function copyBeforeEncryption(store: Store): void {
  const path = join(store.folder, 'vellumate.db.pre-encrypt')
  if (existsSync(path)) return
  store.db
    .backup(path)
    .then(() => chmodSync(path, 0o600))
    .catch((error: Error) => console.warn(`[encryption] no copy of the library before encryption: ${error.message}`))
}

/** Copies were once counted twice. */
export function halveInflatedCopyCounts(store: Store): void {
  if (schemaVersion(store) >= COPY_COUNTS_REPAIRED) return
  try {
    const halved = store.run(
      'UPDATE clipboard_items SET copy_count = max(1, (copy_count + 1) / 2) WHERE copy_count > 1',
    )
    if (halved > 0) console.log(`[migration] halved ${halved} inflated copy_count rows`)
  } catch (error) {
    console.warn(`[migration] copy counts stay as they are: ${(error as Error).message}`)
  }
  store.db.pragma(`user_version = ${COPY_COUNTS_REPAIRED}`)
}

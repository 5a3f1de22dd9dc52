import { chmodSync, existsSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { isEncrypted } from './at-rest-cipher.ts'
import { probeDecryptHealth } from './decrypt-health.ts'
import { dropFullTextTriggers, rebuildFullTextIndex } from './full-text-index.ts'
import { startPass } from './slices.ts'
import type { Store } from './store.ts'

const ENCRYPTED = 2
const COPY_COUNTS_REPAIRED = 3
const BATCH = 200

const schemaVersion = (store: Store) => store.db.pragma('user_version', { simple: true }) as number

/** Seals a library from before encryption. */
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

/**
 * A copy to fall back on should sealing go wrong. It holds the clips in the clear, so only the user may read it. The
 * database engine makes it: on Linux and macOS, a process that opens and closes the file itself loses the engine's
 * locks on it, and the next program to look into the library takes the newest clips away.
 */
function copyBeforeEncryption(store: Store): void {
  const path = plainCopy(store)
  if (existsSync(path)) return
  try {
    rmSync(`${path}.part`, { force: true })
    store.run('VACUUM INTO ?', `${path}.part`)
    chmodSync(`${path}.part`, 0o600)
    renameSync(`${path}.part`, path)
  } catch (error) {
    console.warn(`[encryption] no copy of the library before encryption: ${(error as Error).message}`)
  }
}

const plainCopy = (store: Store) => join(store.folder, 'vellumate.db.pre-encrypt')
const PLAIN_COPY_MS = 7 * 24 * 60 * 60 * 1000

/** After a week in which the sealed clips opened, the copy in the clear is only a risk. */
export function removeOldPlainCopy(store: Store): void {
  function* remove() {
    yield // Opening the library does not wait for it.
    const copy = statSync(plainCopy(store), { throwIfNoEntry: false })
    if (!copy || Date.now() - copy.mtimeMs <= PLAIN_COPY_MS) return
    if (probeDecryptHealth(store).failed === 0) rmSync(plainCopy(store))
  }
  startPass(store, '[encryption] clean-up', remove())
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

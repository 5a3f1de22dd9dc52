import { shownText } from '../../core/shown-text.ts'
import { backfillMediaFlags } from '../clips/media-flags.ts'
import { getRecentLightItems } from '../clips/clip-reads.ts'
import { isEncrypted } from '../store/at-rest-cipher.ts'
import { COUNT_TRIGGERS } from '../store/clip-counts.ts'
import { workOnDatabase } from '../store/database-thread.ts'
import { INDEX_TRIGGERS } from '../store/full-text-index.ts'
import { migrate } from '../store/schema.ts'
import { filesOf } from './library-files.ts'
import { discardSuccessor, successorOf, waitingFiles } from './replace-library.ts'
import { Store } from '../store/store.ts'

/** A backup may come from anywhere: triggers and views that are not our own could change what is copied from now on. */
function removeCode({ db }: Store): void {
  const own = Object.values({ ...INDEX_TRIGGERS, ...COUNT_TRIGGERS })
  const code = db.prepare("SELECT type, name, sql FROM sqlite_schema WHERE type IN ('trigger', 'view')")
  for (const { type, name, sql } of code.all() as { type: string; name: string; sql: string }[])
    if (!own.includes(sql)) db.exec(`DROP ${type} IF EXISTS "${name.replaceAll('"', '""')}"`)
  // The user wants the clips of the backup: a clear that was under way must not go on and delete them.
  db.exec('DROP TABLE IF EXISTS unfinished_changes')
}

const REFUSALS: Record<string, string> = {
  SQLITE_NOTADB: 'This file is not a Vellumate library.',
  SQLITE_ERROR: 'This file is not a Vellumate library.',
  SQLITE_CORRUPT: 'This backup is damaged.',
  OTHER_KEY:
    'This backup was made on another computer and can only be opened there. To take its clips along, choose “Export” on that computer, and import the file here.',
}
const fault = (code: string) => Object.assign(new Error(code), { code })

/** Opens the copy as the next start will, and reads some of it. */
function tryOut({ folder, cipher }: Store, path: string): void {
  const copy = new Store(path, folder, cipher)
  try {
    if (!copy.get("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = 'clipboard_items'"))
      throw fault('SQLITE_NOTADB')
    removeCode(copy)
    migrate(copy, backfillMediaFlags)
    const sample = copy.all<{ metadata: string }>(
      `SELECT metadata FROM clipboard_items ORDER BY updated_at DESC LIMIT ${SAMPLE}`,
    )
    const unreadable = sample.filter(({ metadata }) => isEncrypted(cipher.decrypt(metadata)))
    if (unreadable.length > sample.length / 2) throw fault('OTHER_KEY')
    getRecentLightItems(copy)
  } finally {
    copy.db.close()
  }
}

/** So many of the newest clips tell whether a backup opens with this computer's key. */
const SAMPLE = 25

/**
 * Copies a backup beside the library, as its successor, and makes sure that it is a whole library that opens here. The
 * backup is only read, the library not touched.
 */
export async function prepareRestore(store: Store, backup: string): Promise<void> {
  const copy = successorOf(store.db.name)
  try {
    discardSuccessor(store.db.name)
    await workOnDatabase('copy', backup, copy)
    const findings = await workOnDatabase('quickCheck', copy)
    // The index is made from the clips, and the next start rebuilds a damaged one.
    if (findings.some((finding) => finding !== 'ok' && !/fts5/i.test(finding))) throw fault('SQLITE_CORRUPT')
    tryOut(store, copy)
    await workOnDatabase('unpackFiles', copy, undefined, filesOf(store, waitingFiles()))
  } catch (error) {
    discardSuccessor(store.db.name)
    const reason = REFUSALS[(error as { code?: string }).code ?? ''] ?? shownText(error, '')
    throw new Error(`${reason} Your library is as it was.`, { cause: error })
  }
}

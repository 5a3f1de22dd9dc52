import { RECOVERY_CLIP_ID } from '../../../packages/shared/recovery-clip.ts'
import { inSlices } from '../store/slices.ts'
import type { Store } from '../store/store.ts'

/** Rows that change hands between two pauses. */
const PAGE = 200

/** What belongs to an account that was signed in here before: clips, collections and snippets, by their ids. */
const isLeft = (table: string) =>
  `EXISTS (SELECT 1 FROM former_accounts AS left WHERE left.id = ${table}.id AND left.until >= ${table}.updated_at)`

function* leave(store: Store, account: string, until: number): Generator<void, void> {
  store.run(
    `INSERT OR REPLACE INTO former_accounts SELECT id, ?, ? FROM snippets WHERE updated_at <= ? AND NOT ${isLeft('snippets')}`,
    account,
    until,
    until,
  )
  store.run(
    'INSERT OR IGNORE INTO former_accounts SELECT id, ?, ? FROM collections WHERE is_system = 0 AND created_at <= ?',
    account,
    until,
    until,
  )
  for (let after = ''; ;) {
    yield
    const last = store.get<{ id: string | null }>(
      `SELECT max(id) AS id FROM (SELECT id FROM clipboard_items WHERE id > ? ORDER BY id LIMIT ${PAGE})`,
      after,
    )!.id
    if (last === null) return
    store.run(
      `INSERT OR REPLACE INTO former_accounts SELECT id, ?, ? FROM clipboard_items AS clip
       WHERE id > ? AND id <= ? AND updated_at <= ? AND NOT ${isLeft('clip')}`,
      account,
      until,
      after,
      last,
      until,
    )
    after = last
  }
}

/**
 * An account leaves, and some of its things are dated later than this moment, by a clock that goes ahead: told apart by
 * their times, they would count as the next account's.
 */
export function leaveWhatIsAhead(store: Store, account: string, now: number): void {
  for (const [table, time] of [
    ['snippets', 'updated_at'],
    ['(SELECT * FROM collections WHERE is_system = 0)', 'created_at'],
    ['clipboard_items', 'updated_at'],
  ])
    store.run(
      `INSERT OR REPLACE INTO former_accounts SELECT id, ?, ${time} FROM ${table} AS thing WHERE ${time} > ?
       AND NOT EXISTS (SELECT 1 FROM former_accounts AS left WHERE left.id = thing.id AND left.until >= thing.${time})`,
      account,
      now,
    )
}

/** Another account signs in here: what is in the library belongs to the one before, unless it is used again. */
export async function leaveToAccount(store: Store, account: string, until: number): Promise<void> {
  await inSlices(store, leave(store, account, until))
}

/** Its owner has another account now. */
export const renameFormerAccount = (store: Store, account: string, now: string): void =>
  void store.run('UPDATE former_accounts SET account = ? WHERE account = ?', now, account)

/** Whether a clip, snippet or collection must not reach this account: it is another one's, or a recovery code. */
export const staysHere = (store: Store, id: string, account: string): boolean =>
  id.startsWith(RECOVERY_CLIP_ID) ||
  store.get(
    `SELECT 1 FROM former_accounts WHERE id = ? AND account <> ? AND until >= coalesce(
       (SELECT updated_at FROM clipboard_items WHERE id = former_accounts.id),
       (SELECT updated_at FROM snippets WHERE id = former_accounts.id), 0)`,
    id,
    account,
  ) !== undefined

import type { CloudUser } from '../../cloud/cloud.ts'
import { PersistedStore } from '../../core/persisted-store.ts'
import type { ClipboardDatabase } from '../../library/clipboard-database.ts'

const store = new PersistedStore<{
  /** The account that this library was synced with last. */
  userId: string
  leftAt: number
  /** The accounts that were signed in here, by their addresses. */
  ids: Record<string, string>
}>('sync-account', { userId: '', leftAt: 0, ids: {} })

/** What is copied from now on belongs to the account that signs in next. */
export const noteSignOut = (userId: string) => store.update({ userId, leftAt: Date.now() })

/**
 * Nothing that another person's account has left in the library goes up to this one. To be awaited before sync begins.
 * Whoever has the address of an earlier account is the same person, who has deleted that account and made a new one:
 * returns true then, since this one has nothing of the library yet.
 */
export async function takeOverLibrary(
  library: ClipboardDatabase,
  { uid, email }: Pick<CloudUser, 'uid' | 'email'>,
): Promise<boolean> {
  const { userId, leftAt, ids } = store.read()
  const address = email.toLowerCase()
  const former = ids[address] ?? uid
  if (userId === uid && leftAt === 0 && former === ids[address]) return false
  if (former !== uid) library.renameFormerAccount(former, uid)
  if (userId && userId !== uid && userId !== former) await library.leaveToAccount(userId, leftAt || Date.now())
  store.update({ userId: uid, leftAt: 0, ids: address ? { ...ids, [address]: uid } : ids })
  return former !== uid
}

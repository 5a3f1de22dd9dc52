import type { CloudUser } from '../../cloud/cloud.ts'
import { PersistedStore } from '../../core/persisted-store.ts'
import type { ClipboardDatabase } from '../../library/clipboard-database.ts'

interface Leaving {
  userId: string
  at: number
}

const store = new PersistedStore<{
  /** The account that has the library now; empty after it has signed out. */
  userId: string
  /** When it did, where an older version has noted that. */
  leftAt: number
  /** Who has had the library before, in their order, so long as what is theirs has not been told apart. */
  left: Leaving[]
  /** When another person's account last left this computer. */
  othersUntil: number
  /** The accounts that were signed in here, by their addresses. */
  ids: Record<string, string>
}>('sync-account', { userId: '', leftAt: 0, left: [], othersUntil: 0, ids: {} })

/**
 * What the user chose until then for the whole account, such as how long the history is kept, was another person's choice:
 * it stays on this computer, and reaches no account that has signed in since. 0 when nobody else was here.
 */
export const othersChoseUntil = (): number => store.read().othersUntil

/** The account that has the library, also when its session has ended; null after it has signed out. */
export function libraryAccount(): string | null {
  const { userId, leftAt } = store.read()
  return leftAt ? null : userId || null
}

/** Also who never signed out, as when a session has ended, and finds another account here. */
function leavings(next: string, now: number): Leaving[] {
  const { userId, leftAt, left } = store.read()
  return userId && (leftAt || userId !== next) ? [...left, { userId, at: leftAt || now }] : left
}

/** What is copied from now on belongs to the account that signs in next. */
export function noteSignOut(library: ClipboardDatabase, userId: string, now = Date.now()): void {
  const before = leavings(userId, now)
  if (before.at(-1)?.userId === userId) before.pop()
  library.leaveWhatIsAhead(userId, now)
  store.update({ userId: '', leftAt: 0, left: [...before, { userId, at: now }] })
}

/**
 * Nothing that another person's account has left in the library goes up to this one. To be awaited before sync begins.
 * Whoever has the address of an earlier account is the same person, who has deleted that account and made a new one:
 * returns true then, since this one has nothing of the library yet.
 */
export async function takeOverLibrary(
  library: ClipboardDatabase,
  { uid, email }: Pick<CloudUser, 'uid' | 'email'>,
): Promise<boolean> {
  const { userId: owner, ids } = store.read()
  const address = email.toLowerCase()
  const former = ids[address] ?? uid
  const left = leavings(uid, Date.now())
  if (owner === uid && left.length === 0 && former === ids[address]) return false
  if (former !== uid) library.renameFormerAccount(former, uid)
  // A sign-out meanwhile is noted behind these.
  const isOwn = ({ userId }: Leaving) => userId === uid || userId === former
  const others = left.filter((one) => !isOwn(one)).map(({ at }) => at)
  store.update({ userId: uid, leftAt: 0, left, othersUntil: Math.max(othersChoseUntil(), ...others) })
  if (others.length > 0) for (const one of left) await library.leaveToAccount(isOwn(one) ? uid : one.userId, one.at)
  const isDone = (one: Leaving) => left.some(({ userId, at }) => userId === one.userId && at === one.at)
  store.update({
    left: store.read().left.filter((one) => !isDone(one)),
    ids: address ? { ...store.read().ids, [address]: uid } : ids,
  })
  return former !== uid
}

import { PersistedStore } from '../../core/persisted-store.ts'
import type { ClipboardDatabase } from '../../library/clipboard-database.ts'

/** The account that this library was synced with last. */
const store = new PersistedStore<{ userId: string; leftAt: number }>('sync-account', { userId: '', leftAt: 0 })

/** What is copied from now on belongs to the account that signs in next. */
export const noteSignOut = (userId: string) => store.update({ userId, leftAt: Date.now() })

/** Nothing that another account has left in the library goes up to this one. To be awaited before sync begins. */
export async function takeOverLibrary(library: ClipboardDatabase, userId: string): Promise<void> {
  const last = store.read()
  if (last.userId === userId && last.leftAt === 0) return
  if (last.userId && last.userId !== userId) await library.leaveToAccount(last.userId, last.leftAt || Date.now())
  store.update({ userId, leftAt: 0 })
}

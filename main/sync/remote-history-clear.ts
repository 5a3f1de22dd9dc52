import type { DocumentSnapshot, Unsubscribe } from './cloud/cloud.ts'
import { getPendingPushes } from '../core/pending-operations.ts'
import { catchUpSince, getClearSeen, getPullCursor, setClearSeen } from '../core/sync-progress.ts'
import type { ClipboardDatabase } from '../library/clipboard-database.ts'
import type { PlaceInHistory } from '../library/clips/clip-reads.ts'
import type { Listening, SyncContext } from './sync-context.ts'

const PAGE = 40

/** Clips that may never have reached the account: they were no part of what was wiped, and exist only here. */
function unsentClips(library: ClipboardDatabase, userId: string): Set<string> {
  const ids = new Set(getPendingPushes(userId))
  const since = catchUpSince(userId)
  for (let place: PlaceInHistory = { at: Number.MAX_SAFE_INTEGER }; ;) {
    const page = library.getItemsCreatedSince(since, place, PAGE)
    for (const { id } of page) ids.add(id)
    const last = page.at(-1)
    if (!last) return ids
    place = { at: last.createdAt, id: last.id }
  }
}

export interface HistoryClearWatch {
  end: Unsubscribe
  /**
   * Resolves when no wipe is being followed, and the server has said whether there is one. What another device has sent
   * up since would be wiped with the rest otherwise.
   */
  settled(): Promise<void>
}

/**
 * Follows another device that wiped the account's history. What was used after that stays, and a device that joins the
 * account only notes an earlier wipe: its own history was never a part of what was wiped.
 */
export function watchHistoryClear(
  { library, callbacks }: Pick<SyncContext, 'library' | 'callbacks'>,
  listening: Listening,
): HistoryClearWatch {
  const { userId, cloud } = listening
  let isJoining = getPullCursor(userId) === null && getClearSeen(userId) === 0
  let answer = () => {}
  const answered = new Promise<void>((resolve) => (answer = resolve))
  let following: Promise<void> = answered

  async function follow({ document }: DocumentSnapshot): Promise<void> {
    const clearedAt = document?.fields.clearedAt
    const isOld = isJoining
    isJoining = false
    if (typeof clearedAt !== 'number' || clearedAt <= getClearSeen(userId)) return
    setClearSeen(userId, clearedAt)
    if (isOld) return
    try {
      await library.clearHistoryKeepingPinned(clearedAt, unsentClips(library, userId))
      callbacks().remoteRefresh()
      console.log(`[sync] applied remote history clear (${new Date(clearedAt).toISOString()})`)
    } catch (error) {
      console.warn('[sync] applying remote history clear failed:', (error as Error).message)
    }
  }
  const stop = cloud.documents.watchDocument(
    `users/${userId}/config/history`,
    (snapshot) => {
      if (!listening.isCurrent() || snapshot.fromCache) return
      following = follow(snapshot)
      answer()
    },
    (error) => {
      console.warn('[sync] cleared histories are not followed:', error.message)
      answer()
    },
    // An answer from memory says nothing: the server's own one may differ from it in nothing but its source.
    { includeMetadataChanges: true },
  )
  return {
    end() {
      stop()
      answer()
    },
    settled: () => answered.then(() => following),
  }
}

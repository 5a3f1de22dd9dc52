import type { DocumentSnapshot, Unsubscribe } from '../../cloud/cloud.ts'
import { getPullCursor, getWipeSeen, setWipeSeen } from '../../core/sync-progress.ts'
import type { Listening, SyncContext } from '../sync-context.ts'

export interface HistoryWipeWatch {
  end: Unsubscribe
  /**
   * Resolves when no wipe is being followed, and the server has said whether there is one. What another device has sent
   * up since tells where its files are, and following the wipe forgets where they were.
   */
  settled(): Promise<void>
}

/**
 * Follows another device that wiped the account's history in the cloud, because the account's encryption was turned off.
 * The clips here stay, and go up again: that device may not have had all of them, or only a small version. A device that
 * joins the account only notes an earlier wipe: it sends its history up anyway.
 */
export function watchHistoryWipe(
  { historyWipe }: Pick<SyncContext, 'historyWipe'>,
  listening: Listening,
): HistoryWipeWatch {
  const { userId, cloud } = listening
  let isJoining = getPullCursor(userId) === null && getWipeSeen(userId) === 0
  let answer = () => {}
  const answered = new Promise<void>((resolve) => (answer = resolve))
  let following: Promise<void> = answered

  async function follow({ document }: DocumentSnapshot): Promise<void> {
    const clearedAt = document?.fields.clearedAt
    const isOld = isJoining
    isJoining = false
    if (typeof clearedAt !== 'number' || clearedAt <= getWipeSeen(userId)) return
    setWipeSeen(userId, clearedAt)
    if (isOld) return
    console.log(`[sync] the account's history was wiped ${new Date(clearedAt).toISOString()}: sending it again`)
    await historyWipe.sendAllAgain(userId)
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

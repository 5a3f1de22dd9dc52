import {
  cloudRetentionPolicy,
  RETENTION_DEFAULT_COUNT,
  RETENTION_DEFAULT_DAYS,
  shouldOverwriteCloudRetention,
} from '../../../packages/shared/retention.ts'
import type { RetentionPolicy } from '../../../packages/shared/search-filters.ts'
import { shownText } from '../../core/shown-text.ts'
import { SERVER_TIME } from '../../cloud/cloud.ts'
import { certainClockBehind } from '../../cloud/server-clock.ts'
import { othersChoseUntil } from '../account/last-account.ts'
import { runningSync, type RetentionSync, type SyncContext } from '../sync-context.ts'
import { errorCode, isConnectionLoss } from '../../cloud/sync-errors.ts'

const RETRY_MS = 60_000
const DEFERRED = ['unavailable', 'failed-precondition', 'deadline-exceeded']

const wholeOr = (value: unknown, usual: number) =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? Math.trunc(value) : usual

/** How long the account keeps its history: the latest choice that the user made on any device. */
export function createRetentionSync(context: SyncContext): RetentionSync {
  let retryTimer: NodeJS.Timeout | undefined

  const pathOf = (userId: string) => `users/${userId}/config/retention`

  async function pushRetentionConfig(choice: RetentionPolicy & { setAt: number }): Promise<void> {
    clearTimeout(retryTimer)
    const running = runningSync(context)
    if (!running || !(choice.setAt > othersChoseUntil())) return
    const { userId, cloud } = running
    const path = pathOf(userId)
    try {
      const behind = await certainClockBehind({ documents: cloud.documents, userId })
      // Dated ahead, also by a clock that has been set right since, a choice would stand against all later ones. Those from
      // before choices had a date have the time 1.
      const setAt = Math.max(1, Math.min(choice.setAt, Date.now()) + behind)
      await cloud.documents.transaction(async (transaction) => {
        const stored = (await transaction.read(path))?.fields
        if (!shouldOverwriteCloudRetention(setAt, stored?.setAt)) return
        const fields = { ...cloudRetentionPolicy(choice), setAt, updatedAt: SERVER_TIME }
        transaction.write({ kind: 'merge', path, fields })
      })
    } catch (error) {
      if (!DEFERRED.includes(errorCode(error)) && !isConnectionLoss(error))
        return context.published.emitState({ status: 'error', error: shownText(error, 'Retention config sync failed') })
      console.warn('[sync] retention mirror deferred:', errorCode(error))
      retryTimer = setTimeout(() => void pushRetentionConfig(choice), RETRY_MS).unref()
    }
  }

  return {
    pushRetentionConfig,

    async getAccountRetention() {
      if (!context.session.user) return null
      const running = runningSync(context)
      if (!running) return 'unknown'
      try {
        const stored = (await running.cloud.documents.read(pathOf(running.userId)))?.fields
        return {
          maxDays: wholeOr(stored?.maxDays, RETENTION_DEFAULT_DAYS),
          maxCount: wholeOr(stored?.maxCount, RETENTION_DEFAULT_COUNT),
        }
      } catch {
        return 'unknown' // Offline: a later choice made here may still reach the account.
      }
    },
  }
}

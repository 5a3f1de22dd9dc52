import type { AccountDeletionStatus } from '../../../packages/shared/vellumate-api.ts'
import type { Cloud } from '../../cloud/cloud.ts'
import { withinLimit } from '../../core/time-limit.ts'
import type { SyncContext } from '../sync-context.ts'

/** The cloud may begin a little before the time that it named. */
const EARLY_MS = 3_600_000
/** Changes of other devices wait for the answer. */
const ANSWER_LIMIT_MS = 10_000

/**
 * Whether the user has deleted the account and its time has come. What vanishes from it then is erased in the cloud only:
 * nobody has removed it from this computer.
 */
export async function isAccountBeingErased({ clockBehind }: SyncContext, cloud: Cloud): Promise<boolean> {
  try {
    const asked = cloud.call<Partial<AccountDeletionStatus> | null>('getAccountDeletionStatus')
    const deletion = await withinLimit(asked, ANSWER_LIMIT_MS)
    const isWanted = !['none', 'canceled'].includes(deletion?.state ?? 'none')
    return isWanted && (deletion?.scheduledFor ?? Infinity) <= Date.now() + clockBehind + EARLY_MS
  } catch (error) {
    console.warn('[sync] whether the account is being deleted is not known:', (error as Error).message)
    return false
  }
}

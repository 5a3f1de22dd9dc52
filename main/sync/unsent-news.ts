import type { ClipboardItem } from '../../packages/shared/clip.ts'
import { getDeviceId } from '../core/device-identity.ts'
import { getPendingFlags, getUnsentCopy, isPendingRestore } from '../core/pending-operations.ts'
import { nameOfUse, type News } from './which-change-wins.ts'

/** What the account has yet to hear of a clip, with the time of its last copy by this device's clock. */
export function newsOf(userId: string, { id, hash }: Pick<ClipboardItem, 'id' | 'hash'>): News & { copiedAt: number } {
  const copiedAt = getUnsentCopy(userId, hash)
  return {
    copy: copiedAt === null ? null : nameOfUse(getDeviceId(), copiedAt),
    copiedAt: copiedAt ?? 0,
    isFlagged: getPendingFlags(userId, hash) !== null,
    isRestored: isPendingRestore(userId, id),
  }
}

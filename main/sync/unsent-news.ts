import type { ClipboardItem } from '../../packages/shared/clip.ts'
import { getDeviceId } from '../core/device-identity.ts'
import {
  getPendingFlags,
  getUnsentCopy,
  isPendingRestore,
  removePendingFlags,
  removePendingRestores,
  removeUnsentCopy,
} from '../core/pending-operations.ts'
import { nameOfUse, type News, NO_NEWS } from './which-change-wins.ts'

type UnsentNews = News & {
  /** The time of the last copy by this device's clock; 0 when the account has had it. */
  copiedAt: number
}

/** What the account has yet to hear of a clip. */
export function newsOf(userId: string | undefined, { id, hash }: Pick<ClipboardItem, 'id' | 'hash'>): UnsentNews {
  if (!userId) return { ...NO_NEWS, copiedAt: 0 }
  const copiedAt = getUnsentCopy(userId, hash)
  return {
    copy: copiedAt === null ? null : nameOfUse(getDeviceId(), copiedAt),
    copiedAt: copiedAt ?? 0,
    flags: getPendingFlags(userId, hash),
    isRestored: isPendingRestore(userId, id),
  }
}

/** Whether the account has yet to hear of a copy, a pin or a favourite. */
export function hasNews(userId: string | undefined, clip: Pick<ClipboardItem, 'id' | 'hash'>): boolean {
  const { copy, flags } = newsOf(userId, clip)
  return copy !== null || Object.keys(flags).length > 0
}

/** The account has had it now. What the user has done meanwhile stays news. */
export function forgetNews(
  userId: string,
  { id, hash }: Pick<ClipboardItem, 'id' | 'hash'>,
  { copiedAt, flags, isRestored }: UnsentNews,
): void {
  if (isRestored) removePendingRestores(userId, [id])
  removeUnsentCopy(userId, hash, copiedAt)
  removePendingFlags(userId, hash, flags)
}

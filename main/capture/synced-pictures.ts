import { isNearDuplicateImageHash } from '../../packages/shared/image-identity.ts'

const SYNCED_DUPKEYS_MAX = 128
const SYNCED_DUPKEY_TTL_MS = 120_000

/** Keys of pictures that came from the user's other devices, and when they were copied there. */
let recentSyncedDupKeys: { key: string; at: number }[] = []

const prune = (now: number) => {
  recentSyncedDupKeys = recentSyncedDupKeys.filter(({ at }) => now - at <= SYNCED_DUPKEY_TTL_MS)
}

/** Notes a picture from another device: put on this clipboard, it is not a new copy. */
export function markSyncedDupKey(
  key: unknown,
  { fromOwnDevice = false, now = Date.now(), at }: { fromOwnDevice?: boolean; now?: number; at?: number } = {},
): void {
  if (typeof key !== 'string' || !key || fromOwnDevice) return
  const copiedAt = Number.isFinite(at) ? Math.min(at!, now) : now
  if (now - copiedAt > SYNCED_DUPKEY_TTL_MS) return
  prune(now)
  const known = recentSyncedDupKeys.find((entry) => entry.key === key)
  if (known) known.at = Math.max(known.at, copiedAt)
  else recentSyncedDupKeys = [...recentSyncedDupKeys, { key, at: copiedAt }].slice(-SYNCED_DUPKEYS_MAX)
}

export function isRecentlySyncedDupKey(key: unknown, now = Date.now()): boolean {
  if (typeof key !== 'string' || !key) return false
  prune(now)
  return recentSyncedDupKeys.some((entry) => isNearDuplicateImageHash(entry.key, key))
}

import type { RetentionPolicy } from './search-filters.ts'

export const RETENTION_MAX_DAYS = 36_500
export const RETENTION_MAX_COUNT = 500_000
/** A hundred years stand for keeping every clip: in the account's policy and in the settings screens. */
export const RETENTION_FOREVER_DAYS = 36_500
export const RETENTION_DEFAULT_DAYS = 90
export const RETENTION_DEFAULT_COUNT = 5000
/** The stamp of a choice that was made before choices were stamped. */
const CHOSEN_BEFORE_STAMPS = 1

/** The part of the settings that says how long the history is kept. */
interface RetentionSettings {
  historyRetentionDays?: number
  historyRetentionCount?: number
  /** When the user last chose, epoch ms. */
  historyRetentionSetAt?: number | null
}

/** A whole number from 0 to `max`, or undefined for what is no usable number: that must never shorten a history. */
function sanitizeRetentionValue(value: unknown, max: number): number | undefined {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value
  if (typeof number !== 'number' || !Number.isFinite(number) || number < 0) return undefined
  return Math.min(Math.floor(number), max)
}

export const normalizeRetentionPolicy = (opts: { maxDays?: unknown; maxCount?: unknown }): RetentionPolicy => ({
  maxDays: sanitizeRetentionValue(opts.maxDays, RETENTION_MAX_DAYS) ?? 0,
  maxCount: sanitizeRetentionValue(opts.maxCount, RETENTION_MAX_COUNT) ?? RETENTION_DEFAULT_COUNT,
})

/** The policy as the account stores it, where 0 days would mean none at all. */
export function cloudRetentionPolicy(opts: { maxDays?: unknown; maxCount?: unknown }): RetentionPolicy {
  const policy = normalizeRetentionPolicy(opts)
  return { ...policy, maxDays: policy.maxDays || RETENTION_FOREVER_DAYS }
}

export function isForeverRetentionDays(days: number): boolean {
  return days <= 0 || days >= RETENTION_FOREVER_DAYS
}

/** Two settings with the same text keep the same clips. */
export function effectiveRetentionKey(days: unknown, count: unknown): string {
  const { maxDays, maxCount } = normalizeRetentionPolicy({ maxDays: days, maxCount: count })
  return isForeverRetentionDays(maxDays) ? 'forever' : `${maxDays}:${maxCount}`
}

export function retentionPatchChanges(current: RetentionSettings, patch: RetentionSettings): boolean {
  const { historyRetentionDays: days, historyRetentionCount: count } = current
  return (
    effectiveRetentionKey(days, count) !==
    effectiveRetentionKey(patch.historyRetentionDays ?? days, patch.historyRetentionCount ?? count)
  )
}

/** A settings patch without unusable retention values; its other keys pass as they are. */
export function sanitizeRetentionPatch<Patch extends RetentionSettings>(partial: Patch): Patch {
  const patch = { ...partial }
  const limits = { historyRetentionDays: RETENTION_MAX_DAYS, historyRetentionCount: RETENTION_MAX_COUNT }
  for (const key of ['historyRetentionDays', 'historyRetentionCount'] as const) {
    if (!(key in patch)) continue
    const value = sanitizeRetentionValue(patch[key], limits[key])
    if (value === undefined) delete patch[key]
    else patch[key] = value
  }
  return patch
}

/** Only a later choice of the user replaces the account's: signing in again must not undo one made elsewhere. */
export function shouldOverwriteCloudRetention(localSetAt: unknown, cloudSetAt: unknown): boolean {
  if (typeof localSetAt !== 'number' || !(localSetAt > 0)) return false
  return localSetAt > (typeof cloudSetAt === 'number' && Number.isFinite(cloudSetAt) ? cloudSetAt : 0)
}

/** The stamp for settings that differ from the default although none was set: somebody chose them. */
export function legacyRetentionSetAt(settings: RetentionSettings): number | undefined {
  if (typeof settings.historyRetentionSetAt === 'number') return undefined
  const { maxDays, maxCount } = normalizeRetentionPolicy({
    maxDays: settings.historyRetentionDays,
    maxCount: settings.historyRetentionCount,
  })
  const isDefault = maxDays === RETENTION_DEFAULT_DAYS && maxCount === RETENTION_DEFAULT_COUNT
  return isDefault ? undefined : CHOSEN_BEFORE_STAMPS
}

/** What a reset of all settings leaves as it was: the history must not shrink by it. */
export function retentionResetPatch(before: RetentionSettings): RetentionSettings {
  const { historyRetentionDays, historyRetentionCount, historyRetentionSetAt } = before
  return {
    historyRetentionDays,
    historyRetentionCount,
    ...(typeof historyRetentionSetAt === 'number' && { historyRetentionSetAt }),
  }
}

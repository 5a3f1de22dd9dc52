import { isForeverRetentionDays } from '../../packages/shared/retention.ts'
import type { RetentionPolicy } from '../../packages/shared/search-filters.ts'

/** What a changed policy would do, as the words to ask with: a count, one of the texts, and sentences after it. */
export interface RetentionConfirmPlan {
  /** Clips that go from this computer at once; null when they could not be counted. */
  count: number | null
  variant?: 'countUnknown' | 'nothingLocal'
  extras: ('cloudTightens' | 'cloudMaybe' | 'kept')[]
  /** The same in one text, for a plain confirm box. */
  message: string
}

export interface RetentionLookups {
  preview: (next: RetentionPolicy) => Promise<number>
  /** The account's own policy, null without an account. */
  account?: () => Promise<RetentionPolicy | 'unknown' | null>
}

const CLOUD_NOTES = {
  cloudTightens: 'Older clips in your synced (cloud) history will be permanently deleted at the next nightly cleanup.',
  cloudMaybe: 'This may also apply to your synced (cloud) history at the next nightly cleanup.',
}

const effectiveDays = ({ maxDays }: RetentionPolicy) => (isForeverRetentionDays(maxDays) ? Infinity : maxDays)

const retentionChanged = (previous: RetentionPolicy, next: RetentionPolicy) =>
  previous.maxDays !== next.maxDays || previous.maxCount !== next.maxCount

function retentionStricterThan(next: RetentionPolicy, account: RetentionPolicy): boolean {
  const days = effectiveDays(next)
  return days < effectiveDays(account) || (days < Infinity && next.maxCount < account.maxCount)
}

const clipsText = (count: number) => (count === 1 ? '1 clip' : `${count.toLocaleString()} clips`)

/** What to ask before the history is kept for another time; null when nothing can be lost by it. */
export async function planRetentionConfirm(
  previous: RetentionPolicy,
  next: RetentionPolicy,
  { preview, account }: RetentionLookups,
): Promise<RetentionConfirmPlan | null> {
  if (!retentionChanged(previous, next)) return null
  const [count, policy] = await Promise.all([
    preview(next).catch(() => null),
    account?.().catch(() => 'unknown' as const) ?? null,
  ])

  let cloud: keyof typeof CLOUD_NOTES | null = null
  if (policy === 'unknown') cloud = 'cloudMaybe'
  else if (policy && retentionStricterThan(next, policy)) cloud = 'cloudTightens'
  const note = cloud ? ` ${CLOUD_NOTES[cloud]}` : ''
  const extras = cloud ? [cloud] : []

  if (count === null) {
    const question = 'Change how long Vellumate keeps history? Older clips on this computer may be permanently deleted.'
    return { count, variant: 'countUnknown', extras, message: question + note }
  }
  if (count <= 0 && !cloud) return null
  const local =
    count > 0
      ? `This permanently deletes ${clipsText(count)} from this computer.`
      : 'Nothing on this computer will be deleted right now.'
  return {
    count,
    ...(count <= 0 && { variant: 'nothingLocal' }),
    extras: [...extras, 'kept'],
    message: `${local}${note} Pinned and favorite clips are kept.\n\nKeep the new setting?`,
  }
}

/** Whether the changed policy may be stored: asks only when clips would or could be lost. */
export async function confirmRetentionChange(
  previous: RetentionPolicy,
  next: RetentionPolicy,
  services: RetentionLookups & { confirm: (message: string, plan: RetentionConfirmPlan) => Promise<boolean> | boolean },
): Promise<boolean> {
  const plan = await planRetentionConfirm(previous, next, services)
  return !plan || services.confirm(plan.message, plan)
}

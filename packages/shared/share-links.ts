/** How long a share link lives: the user chooses. */
export const SHARE_LINK_DAYS = [1, 7, 30]

const HOUR_MS = 3_600_000

/** "expires in 5 hours", "expires in 7 days". */
export function formatShareLinkExpiry(expiresAt: number, now: number): string {
  const hours = Math.round(Math.max(0, expiresAt - now) / HOUR_MS)
  const [count, unit] = hours < 24 ? [Math.max(1, hours), 'hour'] : [Math.round(hours / 24), 'day']
  return `expires in ${count} ${unit}${count === 1 ? '' : 's'}`
}

const MINUTE_MS = 60_000

/** Made once: it takes longer than all else on a card. */
const shortDate = new Intl.DateTimeFormat()

/** How long ago, in few letters; after a week the date. */
export function formatRelativeTime(time: number, now = Date.now()): string {
  const minutes = Math.floor((now - time) / MINUTE_MS)
  if (minutes < 1) return 'Just now'
  if (minutes < 60) return `${minutes}m ago`
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return `${hours}h ago`
  const days = Math.floor(hours / 24)
  return days < 7 ? `${days}d ago` : shortDate.format(time)
}

/** A length of time as players show it: "1:05", "1:00:00". */
export function formatDuration(seconds: number): string {
  if (!Number.isFinite(seconds) || seconds < 0) return ''
  const whole = Math.round(seconds)
  const fields = [Math.floor(whole / 60) % 60, whole % 60]
  if (whole >= 3600) fields.unshift(Math.floor(whole / 3600))
  return fields.map((field, place) => (place === 0 ? String(field) : String(field).padStart(2, '0'))).join(':')
}

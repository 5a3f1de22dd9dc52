import './clip-load-ring.css'

const RADIUS = 13
const LENGTH = 2 * Math.PI * RADIUS

/** Filled as far as the clip has come; without a percent it turns. */
export function ClipLoadRing({ percent, label }: { percent: number | null; label: string }) {
  return (
    <div className="load-ring" role="progressbar" aria-label={label} aria-valuenow={percent ?? undefined}>
      <svg width={32} height={32} viewBox="0 0 32 32" className={percent === null ? 'load-ring-turning' : undefined}>
        <circle cx={16} cy={16} r={RADIUS} />
        <circle cx={16} cy={16} r={RADIUS} strokeDasharray={`${((percent ?? 28) / 100) * LENGTH} ${LENGTH}`} />
      </svg>
      <span>{percent ? `${percent}%` : label}</span>
    </div>
  )
}

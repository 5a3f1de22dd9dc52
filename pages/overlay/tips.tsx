import type { ReactNode } from 'react'

/** One tip that the user can use now, or `fallback` while none is due. */
export function ProgressiveTip({ fallback }: { onOpenSettings: () => void; fallback: ReactNode }) {
  return fallback
}

import type { FileProgressEntry } from '../../store/progress-stores.ts'

/** How long a finished transfer is still told of. */
export const FINISHED_MS = 1200

type TransferSummary =
  { phase: FileProgressEntry['phase']; files: number; percent: number } | { phase: 'done'; files: number }

/** All transfers in one line: those under way, else those that have just finished; null when there is nothing to tell. */
export function summariseTransfers(entries: readonly FileProgressEntry[], now: number): TransferSummary | null {
  const active = entries.filter(({ doneAt }) => doneAt === undefined)
  const [first] = active
  if (first) {
    const sum = (part: 'loaded' | 'total') => active.reduce((bytes, entry) => bytes + entry[part], 0)
    const total = sum('total')
    const percent = total === 0 ? 100 : Math.min(100, Math.round((sum('loaded') / total) * 100))
    return { phase: first.phase, files: active.length, percent }
  }
  const finished = entries.filter(({ doneAt }) => doneAt !== undefined && now - doneAt < FINISHED_MS)
  return finished.length > 0 ? { phase: 'done', files: finished.length } : null
}

import { create } from 'zustand'
import type { FileProgress } from '../../packages/shared/sync-records.ts'
import type { ClipDownloadProgress } from '../../packages/shared/vellumate-api.ts'

/** How far a clip's files have come on their way to or from other devices. */
export interface FileProgressEntry {
  phase: 'upload' | 'download'
  loaded: number
  total: number
  /** When it was seen finished, epoch ms. */
  doneAt?: number
}

/** How far a clip's own picture has come on its way here. */
export interface ClipProgressEntry {
  loaded: number
  total: number
  /** Whole percent; null while the size is not known. */
  percent: number | null
  doneAt?: number
}

interface ProgressStore<Report, Entry> {
  byId: Readonly<Record<string, Entry>>
  apply: (report: Report) => void
}

/** A store of one entry a clip; a report with `clear` takes the clip's entry away. */
function createProgressStore<Report extends { id: string; clear?: boolean }, Entry>(
  toEntry: (report: Report) => Entry,
) {
  return create<ProgressStore<Report, Entry>>()((set) => ({
    byId: {},
    apply: (report) =>
      set((state) => {
        if (!report.clear) return { byId: { ...state.byId, [report.id]: toEntry(report) } }
        if (!(report.id in state.byId)) return state
        const { [report.id]: _gone, ...byId } = state.byId
        return { byId }
      }),
  }))
}

export const useFileProgressStore = createProgressStore(
  ({ phase, loaded, total, done }: FileProgress): FileProgressEntry => {
    const finished = done || (total > 0 && loaded >= total)
    return { phase, loaded, total, ...(finished && { doneAt: Date.now() }) }
  },
)

export const useClipProgressStore = createProgressStore(
  ({ loaded, total, done }: ClipDownloadProgress): ClipProgressEntry => {
    const percent = total > 0 && loaded >= 0 ? Math.min(100, Math.round((loaded / total) * 100)) : null
    return { loaded, total, percent, ...((done || percent === 100) && { doneAt: Date.now() }) }
  },
)

import { Limiter } from '../../core/limiter.ts'
import { PersistedStore } from '../../core/persisted-store.ts'
import { overlayLog } from '../../core/overlay-log.ts'
import type { PasteQueueState } from '../../../packages/shared/vellumate-api.ts'
import type { ForegroundPaste } from './foreground-paste.ts'

interface StoredQueue {
  /** Still to paste, the next one first. */
  ids: string[]
  /** Clips added since the queue was last empty. */
  batchTotal: number
  pastedCount: number
  /** What one undo puts back. */
  lastPastedId: string | null
}

const EMPTY: StoredQueue = { ids: [], batchTotal: 0, pastedCount: 0, lastPastedId: null }

const named = (ids: readonly unknown[]): string[] =>
  ids.filter((id): id is string => typeof id === 'string' && id !== '')

export type PasteQueue = ReturnType<typeof createPasteQueue>

/** Clips that are pasted one after another, in order; it outlives the program. */
export function createPasteQueue({
  pasteItemById,
  isDeleted = () => false,
  isThere = () => true,
}: Pick<ForegroundPaste, 'pasteItemById'> & Partial<Pick<ForegroundPaste, 'isDeleted' | 'isThere'>>) {
  const store = new PersistedStore<StoredQueue>('paste-queue', EMPTY)
  const read = () => store.read()
  /** Each paste counts up what the one before it left. */
  const turns = new Limiter(1)

  function setPasteQueue(ids: readonly string[]): void {
    const kept = named(ids)
    store.update(kept.length > 0 ? { ids: kept } : EMPTY)
  }

  function removeFromPasteQueue(id: string): void {
    const { ids, batchTotal } = read()
    if (!ids.includes(id)) return
    const rest = ids.filter((one) => one !== id)
    store.update(rest.length > 0 ? { ids: rest, batchTotal: Math.max(0, batchTotal - 1) } : EMPTY)
  }

  const removeWhere = (isGone: (id: string) => boolean) => read().ids.filter(isGone).forEach(removeFromPasteQueue)

  function getPasteQueueState(): PasteQueueState {
    removeWhere(isDeleted)
    const { ids, batchTotal, pastedCount, lastPastedId } = read()
    return {
      ids,
      position: ids.length > 0 ? pastedCount + 1 : 0,
      total: batchTotal || ids.length,
      canUndo: Boolean(lastPastedId),
    }
  }

  async function pasteNext(askedAt: number) {
    // A clip that is gone can never be pasted, and would hold up those behind it. What others shared may have yet to come.
    let hasNext = false
    removeWhere((id) => isDeleted(id) || !(hasNext ||= isThere(id)))
    const before = read()
    const [next, ...rest] = before.ids
    if (!next) {
      overlayLog('paste-queue: empty')
      return getPasteQueueState()
    }
    setPasteQueue(rest)
    const place = `${before.pastedCount + 1} of ${before.batchTotal || before.ids.length}`
    overlayLog(`paste-queue: pasting next id=${next} (${place})`)
    if (await pasteItemById(next, { askedAt })) {
      store.update({ pastedCount: read().pastedCount + 1, lastPastedId: next })
      return getPasteQueueState()
    }
    overlayLog(`paste-queue: paste failed for id=${next}, restoring queue head`)
    // In front of the queue as it is now: clips may have been added meanwhile.
    const now = read()
    store.update({ ids: [next, ...now.ids], batchTotal: Math.max(now.batchTotal, before.batchTotal) })
    return getPasteQueueState()
  }

  return {
    getPasteQueueState,
    setPasteQueue,
    clearPasteQueue: () => store.update(EMPTY),
    addToPasteQueue(ids: readonly string[]) {
      const { ids: queue, batchTotal } = read()
      const added = [...new Set(named(ids))].filter((id) => !queue.includes(id))
      if (added.length === 0) return
      const grown = { ids: [...queue, ...added], batchTotal: batchTotal + added.length }
      // Counting starts afresh for a queue that had come to its end.
      store.update(queue.length > 0 ? grown : { ...EMPTY, ...grown })
    },
    removeFromPasteQueue,
    performPasteQueueNext() {
      const askedAt = Date.now()
      return turns.run(() => pasteNext(askedAt))
    },
    performPasteQueueUndo() {
      const { ids, batchTotal, pastedCount, lastPastedId } = read()
      if (lastPastedId) {
        store.update({
          ids: [lastPastedId, ...ids],
          batchTotal,
          pastedCount: Math.max(0, pastedCount - 1),
          lastPastedId: null,
        })
        overlayLog(`paste-queue: undo restored id=${lastPastedId} to queue head`)
      }
      return getPasteQueueState()
    },
  }
}

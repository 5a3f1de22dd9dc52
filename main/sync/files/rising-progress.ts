/** Sealing a file or opening it takes this part of its way; the network takes the rest. */
const SEALING_SHARE = 0.1

export type Step = 'sealing' | 'sending' | 'receiving' | 'opening'

/**
 * The way of all files of a clip as one count of bytes that only rises, whatever is sent again or read twice.
 */
export function createRisingProgress(tell: (loaded: number, total: number) => void, knownTotal = 0) {
  let finished = 0
  let furthest = 0

  const report = (loaded: number, total: number) => {
    furthest = Math.max(furthest, Math.min(loaded, total || loaded))
    tell(furthest, total)
  }
  return {
    /** `size` is what the user knows of the file; `done` and `total` count the bytes of the step. */
    move(size: number, step: Step, done: number, total: number): void {
      const part = total > 0 ? Math.min(1, done / total) : 0
      const isLast = step === 'sending' || step === 'opening'
      const share = step === 'sealing' || step === 'opening' ? SEALING_SHARE : 1 - SEALING_SHARE
      const way = isLast ? 1 - share + part * share : part * share
      report(finished + Math.round(way * (size || total)), knownTotal || finished + (size || total))
    },
    finish(size: number): void {
      finished += size
      report(finished, knownTotal || finished)
    },
  }
}

/** From where to where on a file's way each step goes: mostly, the network takes the longest. */
const STEPS = {
  sealing: [0, 0.1],
  sending: [0.1, 1],
  receiving: [0, 0.9],
  opening: [0.9, 1],
  // Thousands of small files take as long to unpack as to fetch.
  'receiving folder': [0, 0.6],
  'opening folder': [0.6, 0.65],
  unpacking: [0.65, 1],
} as const

export type Step = keyof typeof STEPS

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
      const [from, to] = STEPS[step]
      const way = from + (to - from) * (total > 0 ? Math.min(1, done / total) : 0)
      report(finished + Math.round(way * (size || total)), knownTotal || finished + (size || total))
    },
    finish(size: number): void {
      finished += size
      report(finished, knownTotal || finished)
    },
  }
}

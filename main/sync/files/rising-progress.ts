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

/** How far one file has come. */
export interface FileProgressNotes {
  /** `done` and `total` count the bytes of the step. */
  move(step: Step, done: number, total: number): void
  finish(): void
}

/**
 * The way of all files of a clip as one count of bytes that only rises, whatever is sent again or read twice. Several may be
 * on their way at once. For each, `size` is what the user knows of it.
 */
export function createRisingProgress(tell: (loaded: number, total: number) => void, knownTotal = 0) {
  let loaded = 0
  let begun = 0

  return function begin(size: number): FileProgressNotes {
    let reached = 0
    let whole = size
    begun += size
    const moveTo = (bytes: number) => {
      if (bytes <= reached) return
      loaded += bytes - reached
      reached = bytes
      const total = knownTotal || begun
      tell(Math.min(loaded, total || loaded), total)
    }
    return {
      move(step, done, total) {
        if (whole === 0) begun += whole = total
        const [from, to] = STEPS[step]
        moveTo(Math.round((from + (to - from) * (total > 0 ? Math.min(1, done / total) : 0)) * whole))
      },
      finish: () => moveTo(whole),
    }
  }
}

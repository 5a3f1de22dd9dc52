/** Chance that comes out the same each time for the same seed. */
export function randomOf(seed: number) {
  let state = seed >>> 0
  const next = () => {
    state = (state + 0x6d2b79f5) >>> 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
  return {
    next,
    one: <Entry>(entries: readonly Entry[]): Entry | undefined => entries[Math.floor(next() * entries.length)],
    numbered: (word: string, count: number) => `${word} ${Math.floor(next() * count)}`,
  }
}

export type Random = ReturnType<typeof randomOf>

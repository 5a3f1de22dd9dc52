const VECTORS_A_BLOCK = 1024

export interface VectorMatch {
  id: string
  /** Likeness: 1 for the same direction, 0 for nothing in common. */
  score: number
}

/**
 * The vectors of all clips in memory. Each value is kept in 8 bits beside one scale a vector: a quarter of the memory
 * for scores that differ in the fourth place.
 */
export class VectorIndex {
  private readonly dimension: number
  private readonly ids: string[] = []
  private readonly places = new Map<string, number>()
  private readonly blocks: Int8Array[] = []
  private readonly scales: number[] = []

  constructor(dimension: number) {
    this.dimension = dimension
  }

  get size() {
    return this.ids.length
  }

  set(id: string, vector: Float32Array): void {
    let place = this.places.get(id)
    if (place === undefined) {
      place = this.ids.push(id) - 1
      this.places.set(id, place)
      if (place % VECTORS_A_BLOCK === 0) this.blocks.push(new Int8Array(VECTORS_A_BLOCK * this.dimension))
    }
    let largest = 0
    for (const value of vector) largest = Math.max(largest, Math.abs(value))
    const scale = largest / 127 || 1
    const start = (place % VECTORS_A_BLOCK) * this.dimension
    const block = this.blocks[Math.floor(place / VECTORS_A_BLOCK)]!
    for (let at = 0; at < this.dimension; at++) block[start + at] = Math.round(vector[at]! / scale)
    this.scales[place] = scale
  }

  /** The vectors most like one, best first; equal ones in the order of their coming. */
  search(query: Float32Array, limit: number): VectorMatch[] {
    const best: { place: number; score: number }[] = []
    for (let place = 0; place < this.ids.length; place++) {
      const score = this.likeness(query, place)
      if (best.length >= limit && score <= best[best.length - 1]!.score) continue
      // Few ever get this far, so each finds its place by walking up.
      let at = best.length
      while (at > 0 && best[at - 1]!.score < score) at--
      best.splice(at, 0, { place, score })
      if (best.length > limit) best.pop()
    }
    return best.map(({ place, score }) => ({ id: this.ids[place]!, score }))
  }

  private likeness(query: Float32Array, place: number): number {
    const block = this.blocks[Math.floor(place / VECTORS_A_BLOCK)]!
    const start = (place % VECTORS_A_BLOCK) * this.dimension
    let [a, b, c, d] = [0, 0, 0, 0]
    // Four sums at a time, none of which waits for the one before.
    for (let at = 0; at < this.dimension; at += 4) {
      a += query[at]! * block[start + at]!
      b += query[at + 1]! * block[start + at + 1]!
      c += query[at + 2]! * block[start + at + 2]!
      d += query[at + 3]! * block[start + at + 3]!
    }
    return (a + b + c + d) * this.scales[place]!
  }
}

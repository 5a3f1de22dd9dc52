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
    let least = Number.NEGATIVE_INFINITY
    for (const [number, block] of this.blocks.entries()) {
      const first = number * VECTORS_A_BLOCK
      const products = productsWith(query, block, Math.min(VECTORS_A_BLOCK, this.ids.length - first))
      for (let at = 0; at < products.length; at++) {
        const score = products[at]! * this.scales[first + at]!
        if (best.length >= limit && score <= least) continue
        // Few ever get this far, so each finds its place by walking up.
        let rank = best.length
        while (rank > 0 && best[rank - 1]!.score < score) rank--
        best.splice(rank, 0, { place: first + at, score })
        if (best.length > limit) best.pop()
        least = best.at(-1)?.score ?? least
      }
    }
    return best.map(({ place, score }) => ({ id: this.ids[place]!, score }))
  }
}

/** The dot products of a vector with the first `count` ones of a block. */
function productsWith(query: Float32Array, block: Int8Array, count: number): Float64Array {
  const products = new Float64Array(count)
  const dimension = query.length
  for (let number = 0, start = 0; number < count; number++, start += dimension) {
    let a = 0
    let b = 0
    let c = 0
    let d = 0
    // Four sums at a time, none of which waits for the one before.
    for (let at = 0; at < dimension; at += 4) {
      a += query[at]! * block[start + at]!
      b += query[at + 1]! * block[start + at + 1]!
      c += query[at + 2]! * block[start + at + 2]!
      d += query[at + 3]! * block[start + at + 3]!
    }
    products[number] = a + b + c + d
  }
  return products
}

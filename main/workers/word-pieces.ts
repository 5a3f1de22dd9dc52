/** A word longer than this is nothing the model knows. */
const LONGEST_WORD = 100

/** Words, single marks of punctuation, and single ideographs. */
const PARTS = /[\p{Script=Han}\p{P}$+<=>^`|~]|[^\s\p{Script=Han}\p{P}$+<=>^`|~]+/gu

/** Splits texts into the pieces that a BERT model was taught, by the model's own list of them. */
export class WordPieces {
  private readonly ids: ReadonlyMap<string, number>
  private readonly unknown: number
  private readonly start: number
  private readonly end: number

  /** `vocabulary` has one piece a line; its place is its id. */
  constructor(vocabulary: string) {
    const pieces = vocabulary.split(/\r?\n/)
    this.ids = new Map(pieces.map((piece, id) => [piece, id]))
    const special = (piece: string) => {
      const id = this.ids.get(piece)
      if (id === undefined) throw new Error(`The model's vocabulary has no ${piece}`)
      return id
    }
    this.unknown = special('[UNK]')
    this.start = special('[CLS]')
    this.end = special('[SEP]')
  }

  /** The ids of a text's pieces between the marks of its start and end, at most `limit` in all. */
  encode(text: string, limit: number): number[] {
    const plain = text
      .replace(/[\p{Cc}\p{Cf}\uFFFD]/gu, (mark) => (/\s/.test(mark) ? ' ' : ''))
      .toLowerCase()
      .normalize('NFD')
      .replace(/\p{Mn}/gu, '')
    const ids = [this.start]
    for (const [word] of plain.matchAll(PARTS)) {
      if (ids.length >= limit - 1) break
      ids.push(...this.piecesOf(word))
    }
    return [...ids.slice(0, limit - 1), this.end]
  }

  /** Takes the longest known beginning of what is left, again and again. */
  private piecesOf(word: string): number[] {
    if (word.length > LONGEST_WORD) return [this.unknown]
    const found: number[] = []
    for (let from = 0; from < word.length;) {
      let to = word.length
      let id: number | undefined
      while (to > from && (id = this.ids.get((from > 0 ? '##' : '') + word.slice(from, to))) === undefined) to--
      if (id === undefined) return [this.unknown]
      found.push(id)
      from = to
    }
    return found
  }
}

/** Letters without their accents and in small type, or only in small type where positions would move. */
function fold(text: string): string {
  const plain = text.normalize('NFD').replace(/[\u0300-\u036f]/g, '')
  return (plain.length === text.length ? plain : text).toLowerCase()
}

/** Where the words of a query begin a word of the text: ranges from start to end, in order and apart. */
function highlightRanges(text: string, query: string): [start: number, end: number][] {
  const folded = fold(text)
  const words = new Set(
    fold(query)
      .split(/[^a-z0-9]+/)
      .filter(Boolean),
  )
  const found: [number, number][] = []
  for (const word of words) {
    for (let at = folded.indexOf(word); at >= 0; at = folded.indexOf(word, at + 1)) {
      if (!/[a-z0-9]/i.test(folded[at - 1] ?? '')) found.push([at, at + word.length])
    }
  }
  found.sort(([a, aEnd], [b, bEnd]) => a - b || bEnd - aEnd)
  const apart: [number, number][] = []
  for (const [start, end] of found) {
    const last = apart.at(-1)
    if (last && start <= last[1]) last[1] = Math.max(last[1], end)
    else apart.push([start, end])
  }
  return apart
}

/** A text with the words of the query marked. */
export function Highlighted({ text, query }: { text: string; query: string }) {
  const ranges = highlightRanges(text, query)
  return (
    <>
      {ranges.map(([start, end], i) => (
        <span key={start}>
          {text.slice(ranges[i - 1]?.[1] ?? 0, start)}
          <mark>{text.slice(start, end)}</mark>
        </span>
      ))}
      {text.slice(ranges.at(-1)?.[1] ?? 0)}
    </>
  )
}

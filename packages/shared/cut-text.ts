/** What a reader takes for one character can be many: a letter and its accents, a family of faces. */
const characters = new Intl.Segmenter(undefined, { granularity: 'grapheme' })
/** The longest characters in use are shorter. */
const LONGEST_CHARACTER = 64

/** The beginning of a text, `length` units of it at most, that never ends inside a character. */
export function cutText(text: string, length: number): string {
  if (text.length <= length) return text
  const from = Math.max(0, length - LONGEST_CHARACTER)
  let end = from
  for (const { segment } of characters.segment(text.slice(from, length + LONGEST_CHARACTER))) {
    if (end + segment.length > length) break
    end += segment.length
  }
  return text.slice(0, end)
}

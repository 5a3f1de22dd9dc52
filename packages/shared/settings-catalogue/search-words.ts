/** Words that say nothing about which setting is meant. */
const STOP_WORDS = new Set(
  (
    'a an the to of my on in off out for and or how do does i me is it can where what with from your this that ' +
    'setting settings change want make'
  ).split(' '),
)

/** After these verbs the little word belongs to the verb: "sign out", "turn on". */
const PARTICLE_VERBS = new Set(['log', 'sign', 'turn', 'opt'])
const PARTICLES = new Set(['in', 'on', 'off', 'out'])

/** Plain small letters and digits, with single spaces between the words. */
const normalizeText = (text: string) =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()

/** Singular and plural as one word, which is all that a few hundred short texts need. */
function stem(word: string): string {
  if (word.length > 4 && word.endsWith('ies')) return `${word.slice(0, -3)}y`
  return word.length > 3 && /[^s]s$/.test(word) ? word.slice(0, -1) : word
}

/** The words of a text that count for the search; all of them when none does. */
export function searchTokens(text: string): string[] {
  const words = normalizeText(text).split(' ').filter(Boolean)
  const telling = words.filter(
    (word, i) => !STOP_WORDS.has(word) || (PARTICLES.has(word) && PARTICLE_VERBS.has(words[i - 1] ?? '')),
  )
  return (telling.length > 0 ? telling : words).map(stem)
}

export const phraseOf = (text: string): string => searchTokens(text).join(' ')

/** With each two neighbours also as one word: people type "signin" and "darkmode". */
export function tokensWithCompounds(text: string): string[] {
  const tokens = searchTokens(text)
  return [...tokens, ...tokens.slice(1).map((token, i) => stem(tokens[i]! + token))]
}

/** How many typing mistakes a word may hold. */
function fuzzyBudget(word: string): number {
  if (word.length >= 8) return 2
  return word.length >= 5 ? 1 : 0
}

/** Letters to add, drop, replace or swap with their neighbour to get from one word to the other; `cap` + 1 for more than `cap`. */
export function editDistance(from: string, to: string, cap: number): number {
  if (Math.abs(from.length - to.length) > cap) return cap + 1
  let beforeLast: number[] = []
  let last = Array.from({ length: to.length + 1 }, (_, column) => column)
  for (let row = 1; row <= from.length; row++) {
    const current = [row]
    for (let column = 1; column <= to.length; column++) {
      const isSame = from[row - 1] === to[column - 1]
      let steps = Math.min(last[column]! + 1, current[column - 1]! + 1, last[column - 1]! + (isSame ? 0 : 1))
      const isSwap = row > 1 && column > 1 && from[row - 1] === to[column - 2] && from[row - 2] === to[column - 1]
      if (isSwap) steps = Math.min(steps, beforeLast[column - 2]! + 1)
      current.push(steps)
    }
    if (Math.min(...current.slice(1)) > cap) return cap + 1
    beforeLast = last
    last = current
  }
  return last[to.length]!
}

/** How well the best of some words matches the one that was typed: 1 whole, 0.8 its beginning, 0.6 misspelt, 0 none. */
export function tokenQuality(token: string, candidates: readonly string[]): number {
  if (candidates.includes(token)) return 1
  if (token.length >= 2 && candidates.some((candidate) => candidate.startsWith(token))) return 0.8
  const budget = fuzzyBudget(token)
  return budget > 0 && candidates.some((candidate) => editDistance(token, candidate, budget) <= budget) ? 0.6 : 0
}

/** Whether a phrase holds another as whole words. */
export const containsPhrase = (phrase: string, part: string): boolean => ` ${phrase} `.includes(` ${part} `)

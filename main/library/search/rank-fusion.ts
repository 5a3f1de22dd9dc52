import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { isVisualSearchQuery } from './query-language.ts'

/** A clip found by meaning, with its likeness to the query (1 is the same). */
export type SemanticMatch = ClipboardListItem & { score: number }

/** The usual constant of reciprocal-rank fusion: it keeps the first few places from outweighing all others. */
const RANK_OFFSET = 60

/**
 * Joins the clips found by words with those found by meaning into one ranking. Words count more, except when the
 * query asks for something seen in a picture.
 */
export function mergeDesktopSmartSearchRankings(
  lexicalItems: readonly ClipboardListItem[],
  semanticMatches: readonly SemanticMatch[],
  query: string,
  limit: number,
): ClipboardListItem[] {
  if (!query.trim()) return lexicalItems.slice(0, limit)
  const [words, meaning, likeness] = isVisualSearchQuery(query) ? [0.4, 0.6, 0.02] : [0.65, 0.35, 0.002]
  const ranked = new Map<string, { item: ClipboardListItem; score: number }>()
  lexicalItems.forEach((item, place) => ranked.set(item.id, { item, score: words / (RANK_OFFSET + place) }))
  semanticMatches.forEach(({ score: similarity, ...item }, place) => {
    const score = meaning / (RANK_OFFSET + place) + Math.max(0, similarity) * likeness
    const known = ranked.get(item.id)
    if (known) known.score += score
    else ranked.set(item.id, { item, score })
  })
  return [...ranked.values()]
    .sort((a, b) => b.score - a.score)
    .slice(0, limit)
    .map(({ item }) => item)
}

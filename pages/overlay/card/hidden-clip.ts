import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import type { CardFacts } from './card-facts.ts'

/** As long as the text and as many words, so that the blurred card keeps its looks. */
const masked = (text: string) => text.replace(/\S/g, '•')

/** A sensitive clip as its card holds it until it is revealed: what is only blurred could be read out or selected. */
export const hiddenClip = (item: ClipboardListItem): ClipboardListItem => ({
  ...item,
  title: masked(item.title),
  metadata: item.metadata.color
    ? { ...item.metadata, color: { ...item.metadata.color, raw: masked(item.metadata.color.raw) } }
    : item.metadata,
})

export const hiddenFacts = (facts: CardFacts): CardFacts => ({
  ...facts,
  caption: facts.caption && masked(facts.caption),
  title: facts.title && masked(facts.title),
  text: facts.text && masked(facts.text),
})

import { domainFromSourceUrl } from '../../../packages/shared/website-rules.ts'
import { textOf } from './metadata-values.ts'
import { MASK, openTexts, type SealedTexts } from '../store/sensitive-texts.ts'
import type { Store } from '../store/store.ts'

/** What lists, counts and searches over many clips need of their sealed metadata. */
export interface MetadataFacts {
  /** The website that the clip comes from. */
  domain: string | null
  caption: 'there' | 'failed' | 'missing'
  /** Title and preview of a sensitive clip. */
  hiddenTexts: string
}

/** Read once while the library is open: opening thousands of clips takes a fifth of a second. */
export function metadataFacts(store: Store, rowid: number): MetadataFacts {
  const known = store.metadataFacts.get(rowid)
  if (known) return known
  const row = store.get<SealedTexts>('SELECT title, preview, metadata FROM clipboard_items WHERE rowid = ?', rowid)
  const clip = row && openTexts(store, row)
  const metadata = clip?.metadata ?? {}
  const facts: MetadataFacts = {
    domain: domainFromSourceUrl(textOf(metadata.sourceUrl)),
    caption: metadata.captioned === true ? 'there' : textOf(metadata.captionError) ? 'failed' : 'missing',
    hiddenTexts: clip && row.title === MASK ? `${clip.title} ${clip.preview}` : '',
  }
  store.metadataFacts.set(rowid, facts)
  return facts
}

/** Rows of the sensitive clips whose real title and preview pass a test: the full-text index knows nothing of them. */
export function findMaskedClips(store: Store, matches: (text: string) => boolean): number[] {
  return store
    .all<{ rowid: number }>(`SELECT rowid FROM clipboard_items WHERE title = '${MASK}'`)
    .map(({ rowid }) => rowid)
    .filter((rowid) => matches(metadataFacts(store, rowid).hiddenTexts))
}

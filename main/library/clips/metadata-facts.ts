import { MASK } from '../../../packages/shared/sensitive-content.ts'
import { domainFromSourceUrl } from '../../../packages/shared/website-rules.ts'
import { textOf } from '../../../packages/shared/metadata-values.ts'
import { openTexts, type SealedTexts } from '../store/sensitive-texts.ts'
import { memoryOf, type Store } from '../store/store.ts'

/** What lists, counts and searches over many clips need of their sealed metadata. */
interface MetadataFacts {
  /** The website that the clip comes from. */
  domain: string | null
  caption: 'there' | 'failed' | 'missing'
  /** Title and preview of a sensitive clip. */
  hiddenTexts: string
}

/** By row, read once while the library is open: opening thousands of clips takes a fifth of a second. */
const knownFacts = memoryOf((store) => {
  const facts = new Map<number, MetadataFacts>()
  store.writes.on('clip', ({ id, rowid, columns }) => {
    if (columns.metadata === undefined || facts.size === 0) return
    // The number of a new row may have been an erased clip's.
    rowid ??= store.get<{ rowid: number }>('SELECT rowid FROM clipboard_items WHERE id = ?', id)?.rowid
    if (rowid !== undefined) facts.delete(rowid)
  })
  return facts
})

/** To be called when rows got other numbers. */
export const forgetFacts = (store: Store) => knownFacts(store).clear()

export function metadataFacts(store: Store, rowid: number): MetadataFacts {
  const allKnown = knownFacts(store)
  const known = allKnown.get(rowid)
  if (known) return known
  const row = store.get<SealedTexts>('SELECT title, preview, metadata FROM clipboard_items WHERE rowid = ?', rowid)
  const clip = row && openTexts(store, row)
  const metadata = clip?.metadata ?? {}
  const facts: MetadataFacts = {
    domain: domainFromSourceUrl(textOf(metadata.sourceUrl)),
    caption: metadata.captioned === true ? 'there' : textOf(metadata.captionError) ? 'failed' : 'missing',
    hiddenTexts: clip && row.title === MASK ? `${clip.title} ${clip.preview}` : '',
  }
  allKnown.set(rowid, facts)
  return facts
}

/** Rows of the sensitive clips whose real title and preview pass a test: the full-text index knows nothing of them. */
export function findMaskedClips(store: Store, matches: (text: string) => boolean): number[] {
  return store
    .all<{ rowid: number }>(`SELECT rowid FROM clipboard_items WHERE title = '${MASK}'`)
    .map(({ rowid }) => rowid)
    .filter((rowid) => matches(metadataFacts(store, rowid).hiddenTexts))
}

import { domainFromSourceUrl } from '../../packages/shared/website-rules.ts'
import { readableMetadata } from './clip-records.ts'
import { textOf } from './metadata-values.ts'
import type { Store } from './store.ts'

/** What lists and counts over many clips need of their sealed metadata. */
export interface MetadataFacts {
  /** The website that the clip comes from. */
  domain: string | null
  caption: 'there' | 'failed' | 'missing'
}

/** Read once while the library is open: opening thousands of clips takes a fifth of a second. */
export function metadataFacts(store: Store, rowid: number): MetadataFacts {
  const known = store.metadataFacts.get(rowid)
  if (known) return known
  const row = store.get<{ metadata: string }>('SELECT metadata FROM clipboard_items WHERE rowid = ?', rowid)
  const metadata = readableMetadata(store, row?.metadata ?? '') ?? {}
  const facts: MetadataFacts = {
    domain: domainFromSourceUrl(textOf(metadata.sourceUrl)),
    caption: metadata.captioned === true ? 'there' : textOf(metadata.captionError) ? 'failed' : 'missing',
  }
  store.metadataFacts.set(rowid, facts)
  return facts
}

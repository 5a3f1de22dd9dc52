import { MASK } from '../../../packages/shared/sensitive-content.ts'
import type { ItemMetadata } from '../../../packages/shared/clip.ts'
import { scheduleIndexUpkeep } from './full-text-index.ts'
import type { Store } from './store.ts'

/**
 * The title and preview of a sensitive clip hold the secret itself. They are kept inside the sealed metadata, under
 * this key; their columns, which the full-text index and the embeddings read, hold the mask instead.
 */
const SEALED_TEXTS = 'sealedTexts'

export interface ClipTexts {
  title: string
  preview: string
}

/** What a clip's three columns hold. */
export interface SealedTexts extends ClipTexts {
  metadata: string
}

const withoutTexts = (metadata: ItemMetadata): ItemMetadata => {
  if (!(SEALED_TEXTS in metadata)) return metadata
  const { [SEALED_TEXTS]: _texts, ...rest } = metadata
  return rest
}

/** The columns for a clip's texts and metadata; a clip that is not sensitive has its texts in the clear. */
export function sealTexts(store: Store, texts: ClipTexts, metadata: ItemMetadata): SealedTexts {
  const own = withoutTexts(metadata)
  if (own.sensitive !== true)
    return { title: texts.title, preview: texts.preview, metadata: store.cipher.encrypt(JSON.stringify(own)) }
  const sealed = { ...own, [SEALED_TEXTS]: { title: texts.title, preview: texts.preview } }
  return { title: MASK, preview: MASK, metadata: store.cipher.encrypt(JSON.stringify(sealed)) }
}

/**
 * Tidies up after a clip's texts were stored again. Of a clip that became sensitive, its embedding still holds the
 * text that it was made from, its places in collections a copy, and the full-text index its words.
 */
export function forgetMovedTexts(store: Store, id: string, before: ClipTexts, after: ClipTexts): void {
  if (before.title === MASK || after.title !== MASK) return
  store.run('DELETE FROM clipboard_embeddings WHERE item_id = ?', id)
  store.run(
    `UPDATE collection_items SET title = NULL, preview = NULL
     WHERE item_hash = (SELECT hash FROM clipboard_items WHERE id = ?)`,
    id,
  )
  scheduleIndexUpkeep(store, true)
}

/** The way back: the real texts and the metadata as its writers know it, or null when the metadata cannot be read. */
export function openTexts(
  store: Store,
  row: SealedTexts,
): { title: string; preview: string; metadata: ItemMetadata } | null {
  const metadata = openMetadata(store, row.metadata)
  if (!metadata) return null
  const texts = metadata[SEALED_TEXTS] as Partial<ClipTexts> | undefined
  return {
    title: row.title === MASK && typeof texts?.title === 'string' ? texts.title : row.title,
    preview: row.preview === MASK && typeof texts?.preview === 'string' ? texts.preview : row.preview,
    metadata: withoutTexts(metadata),
  }
}

/** Unseals and parses; null when either fails. */
function openMetadata(store: Store, stored: string | null): ItemMetadata | null {
  const text = store.cipher.decrypt(stored || '{}')
  try {
    const metadata: unknown = JSON.parse(text)
    return metadata !== null && typeof metadata === 'object' && !Array.isArray(metadata)
      ? (metadata as ItemMetadata)
      : null
  } catch {
    return null // Another key's, or damaged: one such row must not fail a list.
  }
}

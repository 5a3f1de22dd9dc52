import type { ClipColumns, StoredClip } from './clip-table.ts'
import type { Store } from './store.ts'

/**
 * A long text lies on thousands of pages, and the engine writes them all again with every change of its row, unless the
 * row keeps its length to the byte. So everything beside such a text is given this much room, or a multiple of it, and
 * blanks behind the metadata fill what is left.
 */
const ROOM_BYTES = 8192

/** The engine's own count: a number that tells kind and length, and the value itself. */
function storedBytes(value: unknown): number {
  if (typeof value === 'string') return textBytes(Buffer.byteLength(value))
  if (typeof value !== 'number' || value === 0 || value === 1) return 1
  return 1 + [1, 2, 3, 4, 6, 8].find((bytes) => Math.abs(value) < 2 ** (8 * bytes - 1))!
}
const textBytes = (length: number) => length + (length < 58 ? 1 : length < 8186 ? 2 : length < 1_048_570 ? 3 : 4)

/** An envelope is "enc:v1:" and four characters for each three bytes of IV, text and tag. */
const sealedLength = (textLength: number) => 7 + 4 * Math.ceil((textLength + 28) / 3)
const longestText = (envelopeLength: number) => 3 * Math.floor((envelopeLength - 7) / 4) - 28

/** The two columns that make a row of a long text as long as it was, however its metadata has changed. */
export function padRow(store: Store, row: Partial<StoredClip>): Partial<Pick<ClipColumns, 'metadata' | 'search_text'>> {
  const { metadata = '', search_text = '', ...others } = row
  const json = store.cipher.decrypt(metadata).trimEnd()
  if (!json.startsWith('{')) return {} // Unreadable, and to be left as it is.
  const jsonLength = Buffer.byteLength(json)
  const words = search_text.trimEnd()
  const used = Object.values(others).reduce<number>((sum, value) => sum + storedBytes(value), storedBytes(words))
  const room = ROOM_BYTES * Math.ceil((used + textBytes(sealedLength(jsonLength)) + 3) / ROOM_BYTES)
  const left = room - used - (textBytes(room - used) - (room - used))
  const blanks = longestText(left) - jsonLength
  const sealed = store.cipher.encrypt(json + ' '.repeat(blanks))
  // An envelope grows by four characters at a time; the rest goes where no search sees it.
  return { metadata: sealed, search_text: words + ' '.repeat(left - sealed.length) }
}

import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'

const LARGEST_PIECE = 1024 * 1024
/** A file may have grown, and some of the system say that they are empty. */
const SMALLEST_PIECE = 64 * 1024

/** How much of a file of this size to read at once. Room for the largest piece would be made for each of a thousand small ones. */
export const pieceOf = (size: number): number => Math.max(SMALLEST_PIECE, Math.min(LARGEST_PIECE, size + 1))

/** In lowercase hexadecimal; the file is never in memory whole. */
export async function sha256File(path: string): Promise<string> {
  const hash = createHash('sha256')
  const { size } = await stat(path)
  for await (const piece of createReadStream(path, { highWaterMark: pieceOf(size) })) hash.update(piece)
  return hash.digest('hex')
}

import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'

const PIECE_BYTES = 1024 * 1024

/** How much of a file of this size to read at once. Room for a whole piece would be made for each of a thousand small ones. */
export const pieceOf = (size: number): number => Math.min(PIECE_BYTES, size + 1)

/** In lowercase hexadecimal; the file is never in memory whole. */
export async function sha256File(path: string): Promise<string> {
  const hash = createHash('sha256')
  const { size } = await stat(path)
  for await (const piece of createReadStream(path, { highWaterMark: pieceOf(size) })) hash.update(piece)
  return hash.digest('hex')
}

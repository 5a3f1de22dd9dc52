import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'

/** In lowercase hexadecimal; the file is never in memory whole. */
export async function sha256File(path: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const piece of createReadStream(path, { highWaterMark: 1024 * 1024 })) hash.update(piece)
  return hash.digest('hex')
}

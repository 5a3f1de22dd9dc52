import { open, type FileHandle } from 'node:fs/promises'
import type { IncomingMessage, OutgoingHttpHeaders } from 'node:http'
import { finished } from 'node:stream/promises'
import { sendRequest } from './web-requests.ts'
import { writeAll } from './whole-pieces.ts'

const MAX_REDIRECTS = 5
/** An error page in place of a large file. */
const TINY_BODY_BYTES = 10_000
const LARGE_FILE_BYTES = 1_000_000
const WRITE_BYTES = 1024 * 1024
/** With more than this the network waits for the disk. */
const WAITING_BYTES = 4 * WRITE_BYTES

/** Whether progress is worth telling: a new whole percent, or some time without news. */
export function shouldEmitTransferProgress({
  lastPct,
  lastEmitAt,
  loaded,
  total,
  now = Date.now(),
  minIntervalMs = 250,
}: {
  lastPct: number
  lastEmitAt: number
  loaded: number
  total: number
  now?: number
  minIntervalMs?: number
}): { emit: boolean; pct: number } {
  const pct = total > 0 ? Math.min(100, Math.floor((loaded * 100) / total)) : 0
  const isAll = total > 0 && loaded >= total
  return { emit: isAll || pct !== lastPct || now - lastEmitAt >= minIntervalMs, pct }
}

/** Asks for an address and goes where it sends on to. */
async function follow(
  address: string,
  headers: OutgoingHttpHeaders,
  redirectsLeft: number,
  stallMs?: number,
): Promise<IncomingMessage> {
  if (!URL.canParse(address)) throw new Error('invalid download URL')
  const response = await sendRequest(new URL(address), { headers, stallMs })
  const { statusCode = 0 } = response
  const { location } = response.headers
  if (statusCode < 300 || statusCode > 399 || !location || redirectsLeft === 0) return response
  response.destroy()
  const next = URL.canParse(location, address) ? new URL(location, address).href : ''
  return follow(next, headers, redirectsLeft - 1, stallMs)
}

/** Whether the answer goes on exactly where the file ends. */
function continuesAt(offset: number, { statusCode, headers }: IncomingMessage): boolean {
  if (offset === 0 || statusCode !== 206) return false
  const [, from] = /^bytes (\d+)-/.exec(headers['content-range'] ?? '') ?? []
  if (from !== undefined && Number(from) !== offset) throw new Error('the download goes on at the wrong place')
  return true
}

/** Writes what comes, in larger pieces. All that has come is written, also when the connection breaks. */
async function writeBody(body: IncomingMessage, file: FileHandle, onPiece: (bytes: number) => void): Promise<void> {
  let pieces: Buffer[] = []
  let gathered = 0
  let unwritten = 0
  let written = Promise.resolve()
  const write = () => {
    const bytes = Buffer.concat(pieces)
    pieces = []
    gathered = 0
    unwritten += bytes.length
    written = written.then(() => writeAll(file, bytes))
    written.then(
      () => {
        unwritten -= bytes.length
        if (unwritten < WAITING_BYTES) body.resume()
      },
      (error: Error) => body.destroy(error),
    )
  }
  body.on('data', (piece: Buffer) => {
    pieces.push(piece)
    gathered += piece.length
    if (gathered >= WRITE_BYTES) write()
    if (unwritten >= WAITING_BYTES) body.pause()
    try {
      onPiece(piece.length)
    } catch (error) {
      body.destroy(error as Error)
    }
  })
  await finished(body).finally(() => {
    write()
    return written
  })
}

export interface DownloadOptions {
  /** Bytes that the file has already. */
  offset?: number
  expectedTotal?: number
  onProgress?: (loaded: number, total: number) => void
  stallMs?: number
}

/** Brings a file from a signed link. What has come of it stays when it fails, so that the next try goes on from there. */
export async function streamHttpsToFile(
  address: string,
  path: string,
  { offset = 0, expectedTotal = 0, onProgress, stallMs }: DownloadOptions = {},
): Promise<{ size: number; total: number }> {
  const response = await follow(address, offset > 0 ? { range: `bytes=${offset}-` } : {}, MAX_REDIRECTS, stallMs)
  try {
    const { statusCode, headers } = response
    if (statusCode !== 200 && statusCode !== 206) throw new Error(`file fetch failed: ${statusCode}`)
    const isAppending = continuesAt(offset, response)
    const start = isAppending ? offset : 0
    const length = Number(headers['content-length']) || 0
    const total = expectedTotal || (length && start + length)
    if (!isAppending && total > LARGE_FILE_BYTES && length > 0 && length < TINY_BODY_BYTES)
      throw new Error(`download too small (${length} bytes, expected ${total})`)

    let loaded = start
    let last = { lastPct: -1, lastEmitAt: 0 }
    const tell = (isSure: boolean) => {
      if (!onProgress || total === 0) return
      const now = Date.now()
      const { emit, pct } = shouldEmitTransferProgress({ ...last, loaded, total, now })
      if (!emit && !isSure) return
      last = { lastPct: pct, lastEmitAt: now }
      onProgress(loaded, total)
    }
    const mismatch = () => new Error(`download size mismatch (${loaded} of ${total} bytes)`)
    tell(true)
    const file = await open(path, isAppending ? 'a' : 'w', 0o600)
    try {
      await writeBody(response, file, (bytes) => {
        loaded += bytes
        // Whatever goes on sending must not fill the disk.
        if (total > 0 && loaded > total) throw mismatch()
        tell(false)
      })
    } catch (error) {
      // A connection that ends early says only "aborted".
      const isCut = ['ECONNRESET', 'ERR_STREAM_PREMATURE_CLOSE'].includes((error as NodeJS.ErrnoException).code ?? '')
      throw isCut && total > 0 ? mismatch() : error
    } finally {
      await file.close()
    }
    tell(true)
    if (total > 0 && loaded !== total) throw mismatch()
    return { size: loaded, total }
  } finally {
    response.destroy()
  }
}

import { randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname } from 'node:path'
import type { SchemeHandler } from '../../platform/media.ts'
import { addRoute, serverUrl } from './page-server.ts'

const ROUTE = 'media'

const VIDEO_TYPES: Record<string, string> = {
  '.mp4': 'video/mp4',
  '.m4v': 'video/mp4',
  '.mov': 'video/quicktime',
  '.webm': 'video/webm',
  '.mkv': 'video/x-matroska',
  '.avi': 'video/x-msvideo',
  '.ogv': 'video/ogg',
  '.mpg': 'video/mpeg',
  '.mpeg': 'video/mpeg',
}

let secret: string | undefined

/** Where the pages find media that their web view plays only over HTTP; null when it plays them from the scheme. */
export function mediaAddress(): string | null {
  return secret && serverUrl ? `${serverUrl}${ROUTE}/${secret}/` : null
}

/** "bytes=0-99", "bytes=100-" or "bytes=-50" of a file; undefined when the whole file is meant, null when none of it. */
export function readRange(header: string | undefined, size: number): { start: number; end: number } | null | undefined {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? []
  if (!from && !to) return undefined
  const start = from ? Number(from) : Math.max(0, size - Number(to))
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1
  return start <= end ? { start, end } : null
}

async function sendFile(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { size } = await stat(path)
  const range = readRange(request.headers.range, size)
  const type = VIDEO_TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream'
  const headers = { 'content-type': type, 'accept-ranges': 'bytes', 'cache-control': 'no-store' }
  if (range === null) {
    response.writeHead(416, { ...headers, 'content-range': `bytes */${size}` }).end()
    return
  }
  const { start, end } = range ?? { start: 0, end: size - 1 }
  response.writeHead(range ? 206 : 200, {
    ...headers,
    'content-length': end - start + 1,
    ...(range && { 'content-range': `bytes ${start}-${end}/${size}` }),
  })
  if (request.method === 'HEAD' || size === 0) {
    response.end()
    return
  }
  const file = createReadStream(path, { start, end })
  file.on('error', () => response.destroy())
  response.on('close', () => file.destroy())
  file.pipe(response)
}

/**
 * Serves the answers of a media scheme over HTTP too, under an address that only our pages are told: some web views
 * play no video from a scheme of the program's own.
 */
export function serveMediaOverHttp(scheme: string, handler: SchemeHandler): void {
  secret = randomBytes(32).toString('hex')
  addRoute(ROUTE, (request, response) => {
    const [, , given, ...rest] = (request.url ?? '').split('/')
    const work = async () => {
      if (given !== secret) return void response.writeHead(403).end()
      const url = `${scheme}://${rest.join('/')}`
      const { status, headers = {}, body } = await handler({ url, method: request.method ?? 'GET' })
      if (body && 'file' in body) return sendFile(body.file, request, response)
      response.writeHead(status, headers).end(body?.bytes)
    }
    work().catch(() => {
      if (!response.headersSent) response.writeHead(404)
      response.end()
    })
  })
}

import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'

interface StoredObject {
  bytes: Buffer
  contentType: string
  metadata: Record<string, string>
}

interface Upload extends StoredObject {
  name: string
  /** Bytes that have come; `bytes` has room for all. */
  received: number
  isDone: boolean
}

interface Description {
  contentType?: string
  metadata?: Record<string, string>
}

const sendJson = (response: ServerResponse, value: unknown, status = 200) =>
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(value))

/** Files of the account: both ways to upload, listing, deleting, and links with ranges. */
export class Objects {
  readonly stored = new Map<string, StoredObject>()
  readonly #uploads = new Map<string, Upload>()
  readonly #links = new Map<string, string>()
  /** Says whether a request may touch an object. */
  #isAllowed: (request: IncomingMessage, name: string) => boolean

  constructor(isAllowed: (request: IncomingMessage, name: string) => boolean) {
    this.#isAllowed = isAllowed
  }

  /** A link that anyone can read the object by. */
  link(origin: string, name: string): string {
    const id = randomBytes(8).toString('hex')
    this.#links.set(id, name)
    return `${origin}/links/${id}`
  }

  /** Answers requests to /v0/b/{bucket}/o…, to upload sessions and to links. */
  async answer(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    const [first, id] = url.pathname.split('/').slice(1)
    if (first === 'links') return this.#download(request, response, this.#links.get(id!))
    const session = this.#uploads.get(url.searchParams.get('upload_id') ?? '')
    if (session) return this.#receive(request, response, session)

    const [, bucket, path = ''] = /^\/v0\/b\/([^/]+)\/o\/?(.*)$/.exec(url.pathname) ?? []
    const name = decodeURIComponent(path) || url.searchParams.get('name') || url.searchParams.get('prefix') || ''
    if (!this.#isAllowed(request, name))
      return void sendJson(response, { error: { code: 403, message: 'Denied' } }, 403)
    if (request.method === 'GET' && !path) return this.#list(response, bucket!, name)
    if (request.method === 'POST') return this.#begin(request, response, url, name)
    if (!this.stored.has(name)) return void sendJson(response, { error: { code: 404, message: 'Not Found' } }, 404)
    if (request.method !== 'DELETE') return void sendJson(response, this.#record(name))
    this.stored.delete(name)
    response.writeHead(204).end()
  }

  #record(name: string) {
    const { bytes, contentType, metadata } = this.stored.get(name)!
    const now = new Date().toISOString()
    const size = String(bytes.length)
    return { name, bucket: 'bucket', generation: '1', size, contentType, metadata, timeCreated: now, updated: now }
  }

  #list(response: ServerResponse, bucket: string, prefix: string): void {
    const below = [...this.stored.keys()].filter((name) => name.startsWith(prefix)).toSorted()
    const isDeeper = (name: string) => name.slice(prefix.length).includes('/')
    const prefixes = below.filter(isDeeper).map((name) => name.slice(0, name.indexOf('/', prefix.length) + 1))
    const items = below.filter((name) => !isDeeper(name)).map((name) => ({ name, bucket }))
    sendJson(response, { items, prefixes: [...new Set(prefixes)] })
  }

  async #begin(request: IncomingMessage, response: ServerResponse, url: URL, name: string): Promise<void> {
    const { headers } = request
    const body = await buffer(request)
    if (headers['x-goog-upload-protocol'] === 'multipart') {
      const { description, bytes } = readMultipart(body, headers['content-type'] ?? '')
      this.#store(name, bytes, description)
      return void sendJson(response, this.#record(name))
    }
    const id = randomBytes(8).toString('hex')
    const description = JSON.parse(body.toString() || '{}') as Description
    const isPlain = headers['x-goog-resumable'] === 'start'
    const total = Number(headers[isPlain ? 'x-upload-content-length' : 'x-goog-upload-header-content-length'])
    const contentType = description.contentType ?? String(headers['x-upload-content-type'] ?? '')
    const { metadata = {} } = description
    this.#uploads.set(id, { name, contentType, metadata, bytes: Buffer.alloc(total), received: 0, isDone: false })
    const address = `http://${headers.host}${url.pathname}?name=${encodeURIComponent(name)}&upload_id=${id}`
    const answer = isPlain ? { location: address } : { 'x-goog-upload-url': address, 'x-goog-upload-status': 'active' }
    response.writeHead(200, answer).end()
  }

  async #receive(request: IncomingMessage, response: ServerResponse, upload: Upload): Promise<void> {
    const body = await buffer(request)
    const { headers } = request
    const range = headers['content-range']
    const command = headers['x-goog-upload-command']
    const offset = range ? /bytes (\d+)-/.exec(range)?.[1] : headers['x-goog-upload-offset']
    if (offset !== undefined && !upload.isDone) {
      if (Number(offset) > upload.received) return void response.writeHead(400).end('A piece is missing.')
      upload.received = Number(offset) + body.copy(upload.bytes, Number(offset))
    }
    const { received } = upload
    const isComplete = range ? received >= upload.bytes.length : String(command).includes('finalize')
    if (isComplete && !upload.isDone) {
      upload.isDone = true
      this.#store(upload.name, upload.bytes, upload)
    }
    if (range && !upload.isDone) {
      response.writeHead(308, received > 0 ? { range: `bytes=0-${received - 1}` } : {}).end()
      return
    }
    response.setHeader('x-goog-upload-status', upload.isDone ? 'final' : 'active')
    response.setHeader('x-goog-upload-size-received', received)
    if (upload.isDone) sendJson(response, this.#record(upload.name))
    else response.end()
  }

  #store(name: string, bytes: Buffer, { contentType = '', metadata = {} }: Description): void {
    this.stored.set(name, { bytes, contentType, metadata })
  }

  #download(request: IncomingMessage, response: ServerResponse, name: string | undefined): void {
    const bytes = this.stored.get(name ?? '')?.bytes
    if (!bytes) return void response.writeHead(404).end()
    const [, from] = /^bytes=(\d+)-$/.exec(request.headers.range ?? '') ?? []
    if (from === undefined) return void response.writeHead(200, { 'content-length': bytes.length }).end(bytes)
    if (Number(from) >= bytes.length)
      return void response.writeHead(416, { 'content-range': `bytes */${bytes.length}` }).end()
    const rest = bytes.subarray(Number(from))
    const range = `bytes ${from}-${bytes.length - 1}/${bytes.length}`
    response.writeHead(206, { 'content-length': rest.length, 'content-range': range }).end(rest)
  }
}

function readMultipart(body: Buffer, contentType: string): { description: Description; bytes: Buffer } {
  const boundary = /boundary=(.+)$/.exec(contentType)?.[1] ?? ''
  const start = body.indexOf('\r\n\r\n') + 4
  const middle = body.indexOf(`\r\n--${boundary}`, start)
  const bytes = body.subarray(body.indexOf('\r\n\r\n', middle) + 4, body.lastIndexOf(`\r\n--${boundary}--`))
  return { description: JSON.parse(body.subarray(start, middle).toString()) as Description, bytes: Buffer.from(bytes) }
}

import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname, isAbsolute, join, relative, resolve } from 'node:path'
import type { Duplex } from 'node:stream'
import { builtPath } from '../../platform/folders.ts'
import type { DesktopWindow } from '../../platform/windows.ts'

const DEFAULT_PORT = 53170
const ENTRY_PAGE = 'index.html'

/** The pages' address once the server listens; their storage belongs to it. */
export let serverUrl: string | undefined

export function rendererPort(): number {
  return Number(process.env.VELLUMATE_RENDERER_PORT) || DEFAULT_PORT
}

let pagesFolder = builtPath('pages')

/** While the pages are worked on, their own server brings them up to date in the open window. */
function developmentUrl(): string | undefined {
  return process.env.VELLUMATE_PAGES_URL || undefined
}

/** The origin that our pages have in this run. */
export function pageOrigin(): string | undefined {
  const url = developmentUrl() ?? serverUrl
  return url && new URL(url).origin
}

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.map': 'application/json',
}

/**
 * Our pages run only their own scripts and the sign-in helper's, and stand in nobody's frame. Clips show pictures from
 * anywhere and play videos in frames.
 */
const PAGE_POLICY = [
  "default-src 'self'",
  "script-src 'self' https://apis.google.com",
  "style-src 'self' 'unsafe-inline'",
  'img-src * data: blob: clip-media:',
  "media-src 'self' blob: clip-media:",
  "font-src 'self' data:",
  "connect-src 'self' ws://localhost:* https: clip-media: data: blob:",
  'frame-src https:',
  "worker-src 'self' blob:",
  "object-src 'none'",
  "base-uri 'self'",
  "frame-ancestors 'none'",
].join('; ')

function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return way.split(/[\\/]/)[0] !== '..' && !isAbsolute(way)
}

/** The pages as they were at the start, by path: an upgrade puts others there, made for its own core, while this one runs. */
const kept = new Map<string, Buffer>()

function keepPages(folder: string): void {
  if (!existsSync(folder)) return
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    const file = join(entry.parentPath, entry.name)
    if (entry.isFile()) kept.set(file, readFileSync(file))
  }
}

const readPage = (file: string) => kept.get(file) ?? readFileSync(file)

interface Answer {
  status: number
  type: string
  body: Buffer | string
}

/** Any address that is no file gets the entry page: routes live inside it. */
export function answerPath(folder: string, url: string): Answer {
  try {
    const path = decodeURIComponent(url.split('?')[0]!)
    const file = resolve(folder, `.${path === '' || path === '/' ? `/${ENTRY_PAGE}` : path}`)
    if (!isInside(folder, file)) return { status: 403, type: 'text/plain', body: 'forbidden' }
    return { status: 200, type: TYPES[extname(file)] ?? 'application/octet-stream', body: readPage(file) }
  } catch {
    return entryPage(folder)
  }
}

function entryPage(folder: string): Answer {
  try {
    return { status: 200, type: TYPES['.html']!, body: readPage(join(folder, ENTRY_PAGE)) }
  } catch {
    return { status: 404, type: 'text/plain', body: 'not found' }
  }
}

type RouteHandler = (request: IncomingMessage, response: ServerResponse) => void
type SocketHandler = (request: IncomingMessage, socket: Duplex, head: Buffer) => void

const routes = new Map<string, RouteHandler>()
let acceptSocket: SocketHandler = (_request, socket) => socket.destroy()

/** Serves what is not a file of the pages, under a first path component of its own. */
export function addRoute(name: string, handler: RouteHandler): void {
  routes.set(name, handler)
}

export function onSocket(handler: SocketHandler): void {
  acceptSocket = handler
}

function answer(request: IncomingMessage, response: ServerResponse): void {
  const url = request.url ?? '/'
  const route = routes.get(url.split('/')[1] ?? '')
  if (route) return route(request, response)
  const { status, type, body } = answerPath(pagesFolder, url)
  response.writeHead(status, {
    'content-type': type,
    'x-content-type-options': 'nosniff',
    ...(type === TYPES['.html'] && { 'content-security-policy': PAGE_POLICY }),
  })
  response.end(body)
}

/** Our pages need a few dozen at once. Any account on this computer can open connections, and each takes a file handle. */
const MOST_CONNECTIONS = 256

/** Connections of our pages' bridges are not among them: those have proved who they are. */
const strangers = new Set<Duplex>()

/** The oldest give way: a page that loads asks at once, while connections that only fill the room lie idle. */
function limitConnections(socket: Duplex): void {
  strangers.add(socket)
  socket.once('close', () => strangers.delete(socket))
  if (strangers.size <= MOST_CONNECTIONS) return
  const [oldest] = strangers
  strangers.delete(oldest!)
  oldest!.destroy()
}

function listen(port: number, host: string): Promise<Server> {
  const server = createServer(answer)
  server.on('connection', limitConnections)
  server.on('upgrade', (request, socket, head) => {
    acceptSocket(request, socket, head)
    if (!socket.writableEnded) strangers.delete(socket)
  })
  return new Promise((done, failed) => {
    server.once('error', failed)
    server.listen(port, host, () => done(server))
  })
}

let servers: Server[] = []

/**
 * "localhost" can mean the machine's IPv6 address too, where another program could answer our pages' requests: the port
 * has to be ours on both.
 */
async function listenOnBoth(port: number): Promise<number> {
  const server = await listen(port, '127.0.0.1')
  const taken = (server.address() as AddressInfo).port
  try {
    servers = [server, await listen(taken, '::1')]
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EADDRINUSE') {
      server.close()
      throw error
    }
    // A machine without IPv6 has only the one.
    servers = [server]
  }
  return taken
}

/**
 * Resolves once the pages can be loaded; never rejects. It also listens when a development server has the pages, which
 * reach the core through this one anyway.
 */
export async function startRendererServer(folder = pagesFolder): Promise<void> {
  pagesFolder = folder
  keepPages(folder)
  const port = rendererPort()
  let taken: number
  try {
    taken = await listenOnBoth(port)
  } catch (error) {
    const reason = (error as Error).message
    console.warn(
      `[vellumate] renderer port ${port} unavailable (${reason}); falling back to a random port. Auth persistence may not survive restarts.`,
    )
    taken = await listenOnBoth(0).catch(() => listenOnBoth(0))
  }
  serverUrl = `http://localhost:${taken}/`
}

export function stopRendererServer(): void {
  for (const server of servers) {
    server.close()
    server.closeAllConnections()
  }
  servers = []
  serverUrl = undefined
}

export async function loadWindow(window: DesktopWindow): Promise<void> {
  const url = developmentUrl() ?? serverUrl
  await (url ? window.loadUrl(url) : window.loadFile(join(pagesFolder, ENTRY_PAGE)))
}

export async function loadRendererRoute(window: DesktopWindow, route: string): Promise<void> {
  const path = route.startsWith('/') ? route : `/${route}`
  const url = developmentUrl() ?? serverUrl
  await (url ? window.loadUrl(`${url}#${path}`) : window.loadFile(join(pagesFolder, ENTRY_PAGE), path))
}

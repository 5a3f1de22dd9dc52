import { lookup as systemLookup, type LookupAddress } from 'node:dns'
import { get as httpGet, type IncomingMessage } from 'node:http'
import { get as httpsGet } from 'node:https'
import { isIP, type LookupFunction } from 'node:net'
import { normalizeSiteDomain } from '../../../packages/shared/source-identity.ts'
import { isPrivateAddress } from './public-addresses.ts'

const REQUEST_TIMEOUT_MS = 4000
const FAVICON_MAX_REDIRECTS = 3
/** Pictures are often served by way of several hosts. */
const MAX_REDIRECTS = 8
const USER_AGENT = 'Mozilla/5.0 (Macintosh) Vellumate/favicon'

interface GuardedAnswer {
  status: number
  contentType: string
  body: Buffer
}

interface GuardedRequest {
  accept: string
  maxBytes: number
}

type RequestOnce = (
  url: string,
  request: GuardedRequest & { timeoutMs: number },
) => Promise<(GuardedAnswer & { location?: string }) | null>

type Resolve = (
  hostname: string,
  options: { all: true },
  callback: (error: NodeJS.ErrnoException | null, addresses: LookupAddress[]) => void,
) => void

/**
 * Resolves names for a connection, and refuses those that lead into a private network. The connection goes to the very
 * address checked here: a name that changes its mind in between gains nothing.
 */
export const createGuardedLookup =
  (resolve: Resolve = systemLookup): LookupFunction =>
  (hostname, options, callback) => {
    resolve(hostname, { all: true }, (error, addresses) => {
      const [first] = addresses ?? []
      if (error) callback(error, '')
      else if (!first || addresses.some(({ address }) => isPrivateAddress(address)))
        callback(Object.assign(new Error(`Refusing private address for ${hostname}`), { code: 'EPRIVATE' }), '')
      else if (options.all) callback(null, addresses)
      else callback(null, first.address, first.family)
    })
  }

export const guardedLookup = createGuardedLookup()

/** Only public hosts, over the web, and without a log-in. */
export function isFetchableUrl(raw: string): boolean {
  if (!URL.canParse(raw)) return false
  const { protocol, username, password, hostname } = new URL(raw)
  if ((protocol !== 'http:' && protocol !== 'https:') || username || password) return false
  const host = hostname.replace(/^\[|\]$/g, '')
  return isIP(host) ? !isPrivateAddress(host) : normalizeSiteDomain(host) !== null
}

/** One GET on a connection of its own, bounded in time and size. A page may be cut where it gets too long; others fail. */
export function requestOnce(
  url: string,
  { accept, maxBytes, timeoutMs }: GuardedRequest & { timeoutMs: number },
  lookup: LookupFunction = guardedLookup,
): ReturnType<RequestOnce> {
  return new Promise((resolve) => {
    const get = url.startsWith('https:') ? httpsGet : httpGet
    const headers = { accept, 'user-agent': USER_AGENT, 'accept-encoding': 'identity' }
    const request = get(url, { agent: false, lookup, timeout: timeoutMs, headers }, read)
    const settle = (answer: Awaited<ReturnType<RequestOnce>>) => {
      clearTimeout(timer)
      request.destroy()
      resolve(answer)
    }
    const giveUp = () => settle(null)
    const timer = setTimeout(giveUp, timeoutMs)
    request.on('timeout', giveUp)
    request.on('error', giveUp)

    function read(response: IncomingMessage) {
      const { statusCode: status = 0, headers: sent } = response
      const answer = { status, contentType: sent['content-type'] ?? '', location: sent.location }
      response.on('error', giveUp)
      if (status >= 300 && status < 400) return settle({ ...answer, body: Buffer.alloc(0) })
      const mayBeCut = accept.includes('text/html')
      if (!mayBeCut && Number(sent['content-length']) > maxBytes) return giveUp()
      const chunks: Buffer[] = []
      let bytes = 0
      response.on('data', (chunk: Buffer) => {
        chunks.push(chunk)
        bytes += chunk.length
        if (bytes > maxBytes) settle(mayBeCut ? { ...answer, body: Buffer.concat(chunks).subarray(0, maxBytes) } : null)
      })
      response.on('end', () => settle({ ...answer, body: Buffer.concat(chunks) }))
    }
  })
}

/** Where a redirect leads; null when there is nothing to follow or it would leave the encrypted web. */
export function redirectTarget(current: string, location: string | undefined): string | null {
  if (!location || !URL.canParse(location, current)) return null
  const { href, protocol } = new URL(location, current)
  const isDowngrade = current.startsWith('https:') && protocol === 'http:'
  return !isDowngrade && isFetchableUrl(href) ? href : null
}

/** A web request whose every step leads to a public host: pages must not make the program call devices around the user. */
export async function fetchPublic(url: string, init: { headers: Record<string, string>; timeoutMs: number }) {
  const deadline = Date.now() + init.timeoutMs
  let current: string | null = url
  for (let redirects = 0; current && redirects <= MAX_REDIRECTS; redirects++) {
    if (!isFetchableUrl(current)) return null
    const response = await openPublic(current, init.headers, deadline - Date.now())
    const { statusCode = 0, headers } = response
    if (statusCode < 300 || statusCode >= 400) return response
    response.destroy()
    current = redirectTarget(current, headers.location)
  }
  return null
}

function openPublic(url: string, headers: Record<string, string>, timeoutMs: number): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const get = url.startsWith('https:') ? httpsGet : httpGet
    const options = { agent: false, lookup: guardedLookup, headers: { ...headers, 'accept-encoding': 'identity' } }
    const request = get(url, options, resolve)
    const timer = setTimeout(() => request.destroy(new Error('It took too long')), Math.max(0, timeoutMs))
    request.on('close', () => clearTimeout(timer))
    request.on('error', reject)
  })
}

/** A GET that follows a few redirects and checks the address of each. Never rejects. */
export async function safeFetch(
  url: string,
  { accept, maxBytes, deadline }: GuardedRequest & { deadline: number },
  request: RequestOnce = requestOnce,
): Promise<(GuardedAnswer & { finalUrl: string }) | null> {
  let current: string | null = url
  for (let redirects = 0; current && redirects <= FAVICON_MAX_REDIRECTS; redirects++) {
    const timeoutMs = Math.min(REQUEST_TIMEOUT_MS, deadline - Date.now())
    if (!isFetchableUrl(current) || timeoutMs <= 0) return null
    const answer = await request(current, { accept, maxBytes, timeoutMs })
    if (!answer) return null
    const { location, ...rest } = answer
    if (answer.status < 300 || answer.status >= 400) return { ...rest, finalUrl: current }
    current = redirectTarget(current, location)
  }
  return null
}

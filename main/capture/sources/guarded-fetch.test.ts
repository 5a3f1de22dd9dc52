import { createServer } from 'node:http'
import type { AddressInfo, LookupFunction } from 'node:net'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { createGuardedLookup, isFetchableUrl, redirectTarget, requestOnce, safeFetch } from './guarded-fetch.ts'

const requests: string[] = []
let origin: string

const server = createServer((request, response) => {
  requests.push(`${request.url} ${request.headers['accept-encoding']}`)
  const [, path, count] = request.url!.split('/')
  if (path === 'hop' && Number(count) > 0)
    response.writeHead(302, { location: `/hop/${Number(count) - 1}` }).end('moved')
  else if (path === 'hop') response.writeHead(404, { 'content-type': 'text/plain' }).end('arrived')
  else if (path === 'private') response.writeHead(302, { location: 'http://127.0.0.1/' }).end()
  else if (path === 'declared') response.writeHead(200, { 'content-length': 11 }).end('x'.repeat(11))
  else if (path === 'long') response.end('x'.repeat(50_000))
  else if (path === 'slow') response.write('x')
  else response.end('short')
})

/** Names lead to the server of this test, which the real resolver would refuse. */
const here: LookupFunction = (_name, options, callback) =>
  options.all ? callback(null, [{ address: '127.0.0.1', family: 4 }]) : callback(null, '127.0.0.1', 4)
const request: typeof requestOnce = (url, options) => requestOnce(url, options, here)
const fetchHere = (path: string, accept = 'image/*', time = 2000) =>
  safeFetch(`${origin}${path}`, { accept, maxBytes: 10, deadline: Date.now() + time }, request)

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  origin = `http://site.example.com:${(server.address() as AddressInfo).port}`
})
afterAll(() => {
  server.closeAllConnections()
  server.close()
})

it('follows three redirects and no fourth', async () => {
  expect(await fetchHere('/hop/3')).toEqual({
    status: 404,
    contentType: 'text/plain',
    body: Buffer.from('arrived'),
    finalUrl: `${origin}/hop/0`,
  })
  requests.length = 0
  expect(await fetchHere('/hop/4')).toBeNull()
  expect(requests).toEqual(['4', '3', '2', '1'].map((hop) => `/hop/${hop} identity`))
})

it('cuts long pages and refuses all else that is too long, too slow or too late', async () => {
  expect((await fetchHere('/long', 'text/html'))?.body).toEqual(Buffer.from('x'.repeat(10)))
  expect(await fetchHere('/long')).toBeNull()
  expect(await fetchHere('/declared')).toBeNull()
  const started = Date.now()
  expect(await fetchHere('/slow', 'text/html', 100)).toBeNull()
  // Without a time of its own, a request has four seconds.
  expect(Date.now() - started).toBeLessThan(4000)
  requests.length = 0
  expect(await fetchHere('/', 'text/html', 0)).toBeNull()
  expect(requests).toEqual([])
})

it('never connects where a name or a redirect leads into a private network', async () => {
  const port = new URL(origin).port
  const trap = createGuardedLookup((_name, _options, callback) =>
    callback(null, [
      { address: '8.8.8.8', family: 4 },
      { address: '127.0.0.1', family: 4 },
    ]),
  )
  requests.length = 0
  const options = { accept: '*/*', maxBytes: 10, timeoutMs: 1000 }
  expect(await requestOnce(`http://site.example.com:${port}/`, options, trap)).toBeNull()
  expect(await safeFetch(`http://127.0.0.1:${port}/`, { ...options, deadline: Date.now() + 1000 })).toBeNull()
  expect(requests).toEqual([])
  expect(await fetchHere('/private')).toBeNull()
})

it('answers the connection with the addresses that it checked', () => {
  const answers: unknown[][] = []
  const note = (...answer: unknown[]) => answers.push(answer)
  const addresses = [
    { address: '8.8.8.8', family: 4 },
    { address: '2001:4860::8888', family: 6 },
  ]
  const lookup = createGuardedLookup((name, _options, callback) =>
    callback(name === 'gone' ? new Error('ENOTFOUND') : null, name === 'empty' ? [] : addresses),
  )
  lookup('site', { all: true }, note)
  lookup('site', {}, note)
  lookup('empty', {}, note)
  lookup('gone', {}, note)
  expect(answers[0]).toEqual([null, addresses])
  expect(answers[1]).toEqual([null, '8.8.8.8', 4])
  expect(answers[2]![0]).toMatchObject({ code: 'EPRIVATE', message: 'Refusing private address for empty' })
  expect(answers[3]![0]).toMatchObject({ message: 'ENOTFOUND' })
})

it.each([
  ['https://example.com:8443/x', true],
  ['http://8.8.8.8/', true],
  ['http://[2606:4700::1111]/', true],
  ['https://user@example.com/', false],
  ['ftp://example.com/', false],
  ['https://intranet/', false],
  ['https://printer.local/', false],
  ['http://0x7f.1/', false],
  ['http://[::1]/', false],
  ['nowhere', false],
])('tells whether %s may be asked: %s', (url, expected) => {
  expect(isFetchableUrl(url)).toBe(expected)
})

it('follows no redirect out of the encrypted web', () => {
  expect(redirectTarget('https://example.com/a', 'http://example.com/a')).toBeNull()
  expect(redirectTarget('http://example.com/a', 'https://example.com/a')).toBe('https://example.com/a')
  expect(redirectTarget('https://example.com/a/b', '../c')).toBe('https://example.com/c')
  expect(redirectTarget('https://example.com/', undefined)).toBeNull()
})

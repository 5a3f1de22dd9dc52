import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { processorTime } from '../../test/processor-time.ts'
import {
  extractOgImage,
  extractTitle,
  fetchImageAsDataUrl,
  pageText,
  unfurlUrl,
  unfurlViaOEmbed,
} from './link-previews.ts'

/** The servers of these tests stand on this computer, where no copied page may send the program. */
vi.mock('./sources/public-addresses.ts', () => ({ isPrivateAddress: () => false }))

const PAGE = `<html><head><title>Fallback</title>
  <meta content="Tom's &amp;lt; &quot;page&#x27;s&quot;\n title" property="og:title">
  <meta property='og:image' content='https://example.com/a.png?x=1&amp;y=2'></head>`
const requests: (string | undefined)[] = []
let origin: string

const server = createServer((request, response) => {
  requests.push(request.headers['user-agent'])
  const send = (type: string, body: string | Buffer) => response.writeHead(200, { 'content-type': type }).end(body)
  if (request.url === '/page') send('text/html; charset=utf-8', PAGE)
  else if (request.url === '/late') send('text/html', ' '.repeat(400_000) + PAGE)
  else if (request.url === '/data') send('application/json', PAGE)
  else if (request.url === '/small') send('image/png; x=y', Buffer.alloc(409_600))
  else if (request.url === '/large') send('image/png', Buffer.alloc(409_601))
  else if (request.url === '/text') send('text/plain', 'x')
  else response.writeHead(500).end(PAGE)
})

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => {
  server.closeAllConnections()
  server.close()
})

it('reads title and picture at the head of a page, and only when allowed', async () => {
  expect(await unfurlUrl(`${origin}/page`, { fetchHtml: true })).toEqual({
    pageTitle: `Tom's &lt; "page's" title`,
    thumbnailUrl: 'https://example.com/a.png?x=1&y=2',
  })
  expect(requests).toEqual(['Mozilla/5.0 (Vellumate link preview)'])
  expect(await unfurlUrl(`${origin}/page`, { fetchHtml: false })).toBeNull()
  expect(requests).toHaveLength(1)
  for (const url of [
    `${origin}/late`,
    `${origin}/data`,
    `${origin}/gone`,
    'http://127.0.0.1:1',
    'ftp://x.com',
    'no url',
  ])
    expect(await unfurlUrl(url, { fetchHtml: true })).toBeNull()
})

it('asks video sites, and knows the picture of a video without them', async () => {
  const answer = { title: ' A film ', thumbnail_url: 'https://example.com/film.jpg' }
  const ask = vi.fn(async (_url: string) => Response.json(answer))
  vi.stubGlobal('fetch', ask)
  try {
    expect(await unfurlViaOEmbed('https://www.vimeo.com/1?a=b')).toEqual({
      pageTitle: 'A film',
      thumbnailUrl: answer.thumbnail_url,
    })
    expect(ask.mock.calls[0]![0]).toBe(
      'https://vimeo.com/api/oembed.json?url=https%3A%2F%2Fwww.vimeo.com%2F1%3Fa%3Db&format=json',
    )
    ask.mockRejectedValue(new Error('offline'))
    const video = await unfurlUrl('https://youtu.be/abcdefghijk', { fetchHtml: false })
    expect(video?.thumbnailUrl).toContain('/vi/abcdefghijk/')
  } finally {
    vi.unstubAllGlobals()
  }
})

it('takes small pictures only', async () => {
  expect(await fetchImageAsDataUrl(`${origin}/small`)).toMatch(/^data:image\/png;base64,AAAA/)
  for (const path of ['large', 'text', 'gone']) expect(await fetchImageAsDataUrl(`${origin}/${path}`)).toBeNull()
  expect(await fetchImageAsDataUrl('file:///etc/hostname')).toBeNull()
})

it('reads pages of other encodings', () => {
  const page = Buffer.from('<meta charset="windows-1251"><title>\xcf\xf0\xe8\xe2\xe5\xf2</title>', 'latin1')
  expect(extractTitle(pageText(page, 'text/html'))).toBe('Привет')
  expect(pageText(Buffer.from('\xe9', 'latin1'), 'text/html; charset=ISO-8859-1')).toBe('é')
  expect(pageText(Buffer.from('é'), 'text/html; charset=nonsense')).toBe('é')
})

it('finds what pages say in many ways', () => {
  expect(extractTitle(`<TITLE lang="en"> Two\n  words </TITLE>`)).toBe('Two words')
  expect(extractTitle(`<title>${'x'.repeat(300)}</title>`)).toHaveLength(200)
  expect(extractTitle(`<title>${'x'.repeat(199)}🎉</title>`)).toBe('x'.repeat(199))
  expect(extractTitle('<title> </title>')).toBeNull()
  expect(extractTitle('&#99999999;')).toBeNull()
  expect(extractOgImage('<meta name="twitter:image" content="http://example.com/b.png">')).toBe(
    'http://example.com/b.png',
  )
  expect(extractOgImage('<meta property="og:image" content="/relative.png">')).toBeNull()
  const started = processorTime()
  expect(extractTitle('<meta <title '.repeat(10_000) + '<meta "'.repeat(10_000))).toBeNull()
  expect(processorTime() - started).toBeLessThan(500)
})

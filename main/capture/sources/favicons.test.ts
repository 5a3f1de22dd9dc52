import sharp from 'sharp'
import { expect, it } from 'vitest'
import { processorTime } from '../../../test/processor-time.ts'
import {
  decodeDataIcon,
  drawnIcon,
  fetchSiteFavicon,
  parseIconLinks,
  sniffImageMime,
  type Fetcher,
} from './favicons.ts'

const PNG = Buffer.from('\x89PNG and more', 'latin1')
const base = 'https://example.com/start/'
const inline = `data:image/png;base64,${PNG.toString('base64')}`

/** A site that answers these addresses, and keeps a list of what it was asked. */
function site(pages: Record<string, string | Buffer>) {
  const asked: string[] = []
  const fetcher: Fetcher = async (url) => {
    asked.push(url)
    const page = pages[url]
    return {
      status: page === undefined ? 404 : 200,
      contentType: typeof page === 'string' ? 'text/html' : 'text/plain',
      body: Buffer.from(page ?? 'missing'),
      finalUrl: url,
    }
  }
  return { fetcher, asked }
}

it('ranks the icons of a page', () => {
  const html = `<head><link rel="icon" href="/small.png">
    <LINK sizes='16x16 512x512' href=large.png rel=icon><link rel="shortcut icon" href="v.SVG?a=1&amp;b=2">
    <link rel="icon" sizes="any" href="any.ico"><link rel="apple-touch-icon" href="/touch.png">
    <link rel="mask-icon icon" href="mask.svg"><link rel="stylesheet" href="x.css"><link rel="icon" href="">
    <link rel="icon" href="/small.png"><link rel="icon" href="${inline}"><link rel="icon" href="data:image/png,x">
    <link rel="icon" href="file:///etc/passwd"></head><link rel="icon" href="/body.png">`
  expect(parseIconLinks(html, base)).toEqual([
    { href: 'https://example.com/touch.png', score: 480 },
    { href: `${base}v.SVG?a=1&b=2`, score: 428 },
    { href: `${base}any.ico`, score: 428 },
    { href: `${base}large.png`, score: 236 },
    { href: 'https://example.com/small.png', score: 132 },
    { href: inline, score: 132 },
  ])
  const moved = '<base href="//cdn.example.com/x/"><link rel="icon" type="image/svg+xml" sizes="16x16" href="i">'
  expect(parseIconLinks(moved, base)).toEqual([{ href: 'https://cdn.example.com/x/i', score: 330 }])
})

it('looks at a hostile page only once', () => {
  const started = processorTime()
  parseIconLinks('<link rel=icon href="'.repeat(6000) + '<link '.repeat(6000) + '<base href='.repeat(3000), base)
  expect(processorTime() - started).toBeLessThan(500)
})

it.each([
  [PNG, 'image/png'],
  [Buffer.from([0, 0, 1, 0, 9]), 'image/x-icon'],
  [Buffer.from('GIF89a'), 'image/gif'],
  [Buffer.from([0xff, 0xd8, 0xff, 0xe0]), 'image/jpeg'],
  [Buffer.from('RIFF\0\0\0\0WEBPVP8'), 'image/webp'],
  [Buffer.from('\ufeff \n<SVG/>'), 'image/svg+xml'],
  [Buffer.from('<?xml version="1.0"?><svg/>'), 'image/svg+xml'],
  [Buffer.from('<?xml version="1.0"?><html/>'), null],
  [Buffer.from('BM bitmap'), null],
  [Buffer.from('GIF'), null],
])('knows a picture by its bytes (%#)', (bytes, mime) => {
  expect(sniffImageMime(bytes)).toBe(mime)
})

it('takes the best icon that there is, whatever its declared type', async () => {
  const home = '<link rel="apple-touch-icon" href="/gone.png"><link rel="icon" href="/icon.txt">'
  const { fetcher, asked } = site({ 'https://example.com/': home, 'https://example.com/icon.txt': PNG })
  expect(await fetchSiteFavicon('Example.com.', fetcher)).toEqual({ data: PNG, mime: 'image/png' })
  expect(asked).toEqual(['https://example.com/', 'https://example.com/gone.png', 'https://example.com/icon.txt'])
})

it('falls back to the usual place, but asks there only once', async () => {
  const plain = site({ 'https://example.com/favicon.ico': PNG })
  expect(await fetchSiteFavicon('example.com', plain.fetcher)).toMatchObject({ mime: 'image/png' })
  const home = '<link rel="icon" href="/favicon.ico"><link rel="icon" href="/favicon.ico">'
  const broken = site({ 'https://example.com/': home, 'https://example.com/favicon.ico': '<p>Not found</p>' })
  expect(await fetchSiteFavicon('example.com', broken.fetcher)).toBeNull()
  expect(broken.asked).toEqual(['https://example.com/', 'https://example.com/favicon.ico'])
  const local = site({})
  expect(await fetchSiteFavicon('127.0.0.1', local.fetcher)).toBeNull()
  expect(local.asked).toEqual([])
  expect(await fetchSiteFavicon('example.com', () => Promise.reject(new Error('broken')))).toBeNull()
})

it('reads inline icons', () => {
  expect(decodeDataIcon(inline)).toEqual({ data: PNG, mime: 'image/png' })
  const large = Buffer.concat([PNG, Buffer.alloc(256 * 1024)]).toString('base64')
  for (const href of [
    'data:image/png,x',
    'data:;base64',
    `data:image/png;base64,${large}`,
    'data:image/png;base64,QUJDREVG',
  ])
    expect(decodeDataIcon(href)).toBeNull()
})

it('draws vector icons itself, and sharp', async () => {
  const vector = (inner: string) => ({
    data: Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 8">${inner}</svg>`),
    mime: 'image/svg+xml',
  })
  const drawn = await drawnIcon(vector('<path d="M0 0h16v8z"/>'))
  expect(drawn?.mime).toBe('image/png')
  expect(await sharp(drawn!.data).metadata()).toMatchObject({ width: 128, height: 64 })
  expect(await drawnIcon(vector('<path'))).toBeNull()
})

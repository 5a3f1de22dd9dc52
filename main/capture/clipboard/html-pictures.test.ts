import { expect, it } from 'vitest'
import { extractStandaloneSvgFromHtml, htmlIsImageOnly, shouldPreferRemoteHtmlImage } from './html-pictures.ts'

const IMG = '<meta charset="utf-8"><img src="https://example.com/a.png" alt="A cat &amp; a dog">'

it.each([
  [IMG, 'image', true],
  [IMG, 'A cat & a dog', true],
  [IMG, 'https://example.com/a.png', true],
  [IMG, 'A whole sentence', false],
  [`${IMG}<p>Generated image</p>`, '', true],
  [`${IMG}<p>A whole sentence</p>`, '', false],
  ['<p>image</p>', 'image', false],
])('tells whether %s with "%s" is only a picture', (html, text, expected) => {
  expect(htmlIsImageOnly(html, text)).toBe(expected)
})

it('prefers the picture on the web to a placeholder', () => {
  const stub = { width: 64, height: 64 }
  expect(shouldPreferRemoteHtmlImage(IMG, '', stub)).toBe(true)
  expect(shouldPreferRemoteHtmlImage(IMG, '', { width: 200, height: 200 })).toBe(false)
  expect(shouldPreferRemoteHtmlImage(IMG, '', null)).toBe(false)
  expect(shouldPreferRemoteHtmlImage('<img src="data:image/png;base64,AAAA">', '', stub)).toBe(false)
  const chat = '<p>Here is your picture, as you asked</p><img src="https://files.oaiusercontent.com/x">'
  expect(shouldPreferRemoteHtmlImage(chat, '', stub)).toBe(true)
  expect(shouldPreferRemoteHtmlImage(chat.replace('oaiusercontent', 'example'), '', stub)).toBe(false)
})

it('takes an SVG out of HTML whole, so that it shows as a file', () => {
  const svg = '<svg width="9"><svg x="1"><use xlink:href="#a"/></svg><rect/></svg>'
  const declared = svg.replace(
    '<svg width',
    '<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" width',
  )
  expect(extractStandaloneSvgFromHtml(`<!-- x --><div>${svg} Logo</div>`, 'Logo')).toBe(declared)
  expect(extractStandaloneSvgFromHtml(declared, '')).toBe(declared)
  expect(extractStandaloneSvgFromHtml(`${svg}<p>More than a few words of text</p>`, '')).toBeNull()
  expect(extractStandaloneSvgFromHtml(svg, 'x'.repeat(65))).toBeNull()
  expect(extractStandaloneSvgFromHtml('<svg>'.repeat(300_000), '')).toBeNull()
})

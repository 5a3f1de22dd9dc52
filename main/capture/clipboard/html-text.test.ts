import { describe, expect, it } from 'vitest'
import { processorTime } from '../../../test/processor-time.ts'
import {
  decodeClipEntities,
  extractAllImgDataUrls,
  extractAllImgSrcs,
  getPlainText,
  isDataUrl,
  sanitizeHtml,
  stripHtmlTags,
  toPlainText,
} from './html-text.ts'

describe('plain text of clips', () => {
  it.each([
    [{ type: 'html', content: '<b>x</b>', metadata: { plainText: 'a &amp; b' } }, 'a &amp; b'],
    [{ type: 'html', content: '<p>Fish &amp;</p>\n<p>chips</p>' }, 'Fish & chips'],
    [{ type: 'richtext', content: 'if a < b\nand b > c' }, 'if a < b\nand b > c'],
    [{ type: 'code', content: 'a < b > c' }, 'a < b > c'],
    [{ type: 'file', content: '["/a"]' }, ''],
  ] as const)('reads %j as %j', (clip, text) => expect(toPlainText(clip)).toBe(text))

  it('lists files and leaves pictures out where text is analysed', () => {
    expect(getPlainText({ type: 'file', content: '["/a","/b"]' })).toBe('/a\n/b')
    expect(getPlainText({ type: 'file', content: 'torn [' })).toBe('torn [')
    expect(getPlainText({ type: 'image', content: 'data:' })).toBe('')
    expect(getPlainText({ type: 'html', content: '<p>hi</p>', metadata: { plainText: '' } })).toBe('hi')
  })

  it.each([
    ['&#128512;', '😀'],
    ['&amp;lt;', '&lt;'],
    ['&#1114112; &#x41; &eacute;', '&#1114112; &#x41; &eacute;'],
  ])('decodes %s once', (text, decoded) => expect(decodeClipEntities(text)).toBe(decoded))

  it('shows only what a reader sees', () => {
    const html =
      '<head><title>T</title></head><STYLE>a{}</style ><header>Top</header><!-- a > b --><p>1 &lt; 2</p><script>x</script>'
    expect(stripHtmlTags(html)).toBe('Top 1 < 2')
  })
})

describe('cleaning HTML', () => {
  it.each([
    ['<img src="https://a.b/pixel.png"><img alt="track 9" src="c.png">x', 'x'],
    ['<img src="a.png" width="100" height=1 alt="width=1">', '<img src="a.png" alt="width=1">'],
    [
      '<font face="Arial" color=red size=2>Hi</font> <a href="#" class="x" title="a">b</a>',
      'Hi <a href="#" title="a">b</a>',
    ],
    ['<span class=a>1<span lang="de">2</span>3</span>', '1<span lang="de">2</span>3'],
    ['a<o:p>&nbsp;</o:p><w:sdt>gone</w:sdt>b<wbr>c<![CDATA[gone]]><meta charset="x"><!-- gone -->', 'ab<wbr>c'],
    ['<p>a  \t b</p>\n\n\n\n<p>c</p> ', '<p>a b</p>\n\n<p>c</p>'],
  ])('turns %s into %s', (html, clean) => expect(sanitizeHtml(html)).toBe(clean))
})

describe('pictures in HTML', () => {
  it('finds inline and remote ones that are quoted and no trackers', () => {
    const inline = 'data:image/png;base64,iVBOR1x1pixelw0KGgo='
    const html = `<IMG alt="src='https://no'" src=' https://a.b/1.png '><img src=https://a.b/2.png>
      <img data-src="https://a.b/3.png" src="/relative.png"><img src="https://a.b/beacon?1"><img
      src="${inline}"/>`
    expect(extractAllImgSrcs(html)).toEqual(['https://a.b/1.png', inline])
    expect(extractAllImgDataUrls(html)).toEqual([inline])
  })

  it.each([
    [' data:image/PNG;base64,AA==', true],
    ['A'.repeat(2000), false],
    ['A'.repeat(2001), true],
    [`${'AAAA '.repeat(500)}A`, true],
    ['AAAA '.repeat(500), false],
    ['', false],
  ])('tells pictures from words (%#)', (text, is) => expect(isDataUrl(text)).toBe(is))
})

it('takes linear time on hostile HTML', () => {
  const many = 100_000
  const hostile = ['<', '<!--', '<img ', '<style>', '<span ', '<o:p>', '<w:', '</w:', '<a b="', '</style ']
  const started = processorTime()
  for (const piece of [
    ...hostile.flatMap((part) => [part.repeat(many), `${part.repeat(many)}>`]),
    `<img${' '.repeat(many)}">`,
    `<a${' '.repeat(many)}"`,
  ]) {
    sanitizeHtml(piece)
    stripHtmlTags(piece)
    extractAllImgSrcs(piece)
    isDataUrl(piece)
  }
  expect(processorTime() - started).toBeLessThan(3000)
})

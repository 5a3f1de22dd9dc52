import { expect, test } from 'vitest'
import type { ItemMetadata } from '../../../packages/shared/clip.ts'
import { toClip, type Sample } from '../../../test/sample-library.ts'
import { cardFacts } from './card-facts.ts'
import { cardMetaOf, deviceLabel } from './card-meta.tsx'
import { fileFacts } from './file-facts.ts'
import { wordsOfHtml, stripHtmlForDisplay } from './html-text.ts'

const facts = (sample: Partial<Sample>) => cardFacts(toClip({ ago: 1, ...sample }, 0))
const FILM = 'https://www.youtube.com/watch?v=abcdefghijk'
const file = (name: string): Partial<Sample> => ({ type: 'file', title: name, preview: name })

test.each<[string, Partial<Sample>, Partial<ReturnType<typeof cardFacts>>]>([
  ['text that begins with its title shows it once', { title: 'One  two…', preview: 'One two three' }, { title: null }],
  ['markup shows what it says', { preview: '<div>a &amp;lt; b</div>' }, { text: 'a &lt; b' }],
  ['a copy from a film’s page plays', { metadata: { sourceUrl: FILM } }, { body: 'video', text: null }],
  [
    'a secret from there neither plays nor fetches the film’s picture',
    { preview: 'x', metadata: { sourceUrl: FILM, sensitive: true } },
    { body: 'text', picture: null, text: 'x' },
  ],
  ['a film without a still picture is a file', file('a.mp4'), { body: 'file' }],
  ['pictures still being fetched', { ...file('a'), metadata: { pendingImageSrcs: ['b'] } }, { body: 'waiting' }],
])('a card shows what its clip is: %s', (_case, sample, expected) => {
  expect(facts(sample)).toMatchObject(expected)
})

test('reads markup once, however many tags stay open', () => {
  expect(stripHtmlForDisplay('<p><br></p>')).toBe('<p><br></p>')
  expect(stripHtmlForDisplay('<p>a<script>alert(1)</script>b&#33;</p>')).toBe('a b!')
  expect(wordsOfHtml('a <b>c</b> < d')).toBe('a c < d')
  expect(wordsOfHtml('<'.repeat(1_000_000))).toHaveLength(1_000_000)
})

const infos = (...list: NonNullable<ItemMetadata['fileInfos']>) => ({ fileInfos: list })

test.each<[ItemMetadata, string, string | null]>([
  [{ count: 3, imageCount: 3, totalSize: 5_242_880 }, '3 photos · 5 MB', '3 photos'],
  [{ count: 3, ...infos({ kind: 'directory' }, {}, {}) }, '3 items', '3 files'],
  [infos({ kind: 'directory', size: 1 }), 'Folder · 1 item', null],
  [infos({ kind: 'directory' }), 'Folder · 0 items', null],
  [infos({ ext: 'pdf', size: 2048 }), 'PDF · 2 KB', null],
  [{ ...infos({ ext: 'mp3' }), mediaDuration: 65 }, 'MP3 · 1:05', null],
  [{}, 'File', null],
])('names files: %j', (metadata, kindLine, countLabel) => {
  expect(fileFacts(metadata)).toMatchObject({ kindLine, countLabel })
})

test.each([
  ['Mac', 'darwin', 'Mac'],
  ['mobile', 'ios', 'iPhone'],
  ['studio-pc (win32)', 'win32', 'studio-pc · Win'],
  ['This device', undefined, 'This device'],
])('names the device %s on %s', (name, platform, expected) => {
  expect(deviceLabel(name, platform)).toBe(expected)
})

test('the foot of a secret’s card names no page', () => {
  const metadata = { sensitive: true, sourceUrl: 'https://bank.example/login' }
  expect(cardMetaOf(toClip({ ago: 1, sourceApp: 'Firefox', metadata }, 0))).toMatchObject({
    url: undefined,
    sourceUrl: undefined,
    sourceApp: 'Firefox',
  })
})

test.each([
  ['Mousepad', '/usr/bin/mousepad'],
  ['LibreOffice Calc', '/usr/lib/libreoffice/program/soffice.bin'],
])('a clip from %s does not name its program twice', (sourceApp, path) => {
  const metadata = { sourceAppPath: path, sourceLocation: path }
  expect(cardMetaOf(toClip({ ago: 1, sourceApp, metadata }, 0)).sourceLocation).toBeUndefined()
})

import { describe, expect, it } from 'vitest'
import type { ClipType, ItemMetadata } from '../../../packages/shared/clip.ts'
import { buildHeuristicSearchContext, parseEnrichResponse, searchContextText } from './search-context.ts'
import { extractSearchableText, searchableBodyText } from './searchable-text.ts'
import { processorTime } from '../../../test/processor-time.ts'

const contextOf = (metadata: ItemMetadata, type: ClipType = 'text', sourceApp: string | null = null, preview = '') =>
  buildHeuristicSearchContext({ type, preview, metadata, sourceApp }, 7)

describe('the context that is built here', () => {
  it('says where a clip was copied', () => {
    expect(contextOf({ deviceName: 'Desk', devicePlatform: 'darwin' }, 'text', 'slack')).toEqual({
      version: 1,
      generatedAt: 7,
      source: 'heuristic',
      keywords: ['slack', 'Desk', 'darwin', 'mac', 'macos'],
      facets: { apps: ['Slack'] },
    })
    const page = { sourceUrl: 'https://www.example.com/x', sourceWindowTitle: 'Shot - Flameshot', pageTitle: 'A page' }
    expect(contextOf(page)).toMatchObject({
      topics: ['screenshot'],
      keywords: ['screenshot', 'Shot - Flameshot', 'A page', 'example.com'],
    })
  })

  const mail = { kind: 'email' as const, subject: 'Q3 numbers', sender: { name: 'Dido Dadu' } }
  it.each([
    ['an e-mail', { provenance: mail }, 'text', 'email-thread', 'Email: Q3 numbers from Dido Dadu'],
    ['an anonymous e-mail', { provenance: { kind: 'email' } }, 'text', 'email-thread', 'Email from unknown sender'],
    ['a chat', { provenance: { kind: 'chat', channel: 'ops' } }, 'text', 'chat-message', 'Chat in #ops'],
    ['files', { count: 3 }, 'file', 'file-copy', '3 files copied'],
    ['a file', {}, 'file', 'file-copy', 'File copied'],
    ['a link', { pageTitle: 'Home' }, 'url', 'link', 'Home'],
    ['a bare link', {}, 'url', 'link', 'Link'],
    ['a text', {}, 'text', undefined, undefined],
  ] as const)('says what %s is', (_name, metadata, type, intent, summary) => {
    const context = contextOf(metadata as ItemMetadata, type)
    expect([context.intent, context.summary]).toEqual([intent, summary])
  })
})

describe('the context that the cloud writes', () => {
  it('is taken as far as it has the right form', () => {
    const reply = {
      summary: 'x'.repeat(300),
      topics: ['a', 1, 'b'],
      keywords: 'none',
      intent: 5,
      facets: { people: ['Ann'], dates: [] },
    }
    expect(parseEnrichResponse(JSON.stringify(reply), 'cloud-ai', 7)).toEqual({
      version: 1,
      generatedAt: 7,
      source: 'cloud-ai',
      summary: 'x'.repeat(200),
      topics: ['a', 'b'],
      facets: { people: ['Ann'] },
    })
  })

  it('may be prose', () => {
    expect(parseEnrichResponse(' A note. ')).toMatchObject({ summary: 'A note.' })
    expect(parseEnrichResponse('["a"]')).toMatchObject({ summary: '["a"]' })
    expect(parseEnrichResponse(' ')).toBeNull()
  })
})

describe('searchable text', () => {
  const text = (type: ClipType, content: string, metadata: ItemMetadata) =>
    extractSearchableText({ type, content, title: '', preview: '', metadata })

  it('joins all that a clip can be found by', () => {
    const metadata: ItemMetadata = {
      caption: 'A cat',
      captionTags: ['pet'],
      ocrText: 'STOP',
      provenance: { kind: 'chat', sender: { name: 'Ann' }, channel: 'ops' },
      searchContext: {
        version: 1,
        generatedAt: 1,
        source: 'cloud-ai',
        topics: ['t'],
        facets: { dates: ['d'], people: ['p'] },
      },
      sourceApp: 'chrome',
      pageTitle: 5 as unknown as string,
      imageExif: { make: 'Cam' },
    }
    expect(text('image', 'data:', metadata)).toBe('A cat pet STOP Ann #ops t p Google Chrome Cam')
    expect(text('file', '["/x"]', { fileInfos: [{ name: 'a.PDF' }, { name: 'b' }] })).toBe('a.PDF pdf b')
    expect(text('text', 'x'.repeat(9000), {})).toHaveLength(1500)
    expect(text('text', 'my secret', { sensitive: true, caption: 'c' })).toBe('')
  })

  it('reads HTML without its tags, in time that grows with its length', () => {
    expect(searchableBodyText({ type: 'html', content: '<b>a</b>b < c', metadata: {} })).toBe(' a b < c')
    expect(searchableBodyText({ type: 'html', content: '<b>a</b>', metadata: { plainText: 'p' } })).toBe('p')
    const started = processorTime()
    searchableBodyText({ type: 'html', content: '<'.repeat(1_000_000), metadata: {} })
    expect(processorTime() - started).toBeLessThan(500)
  })

  it('skips stored contexts of any other form', () => {
    expect(searchContextText({ topics: 'x', facets: null, summary: {} })).toBe('')
    expect(searchContextText(null)).toBe('')
  })
})

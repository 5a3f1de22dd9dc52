import { describe, expect, it } from 'vitest'
import type { ClipboardListItem } from '../../../packages/shared/clip.ts'
import { parseSearchQuery } from './query-language.ts'
import {
  applyStructuredFilters,
  rankClipboardItems,
  scoreClipboardSearchItem,
  stem,
  tokenizeSearchText,
} from './ranking.ts'

const HOUR = 3_600_000
const NOW = Date.UTC(2026, 0, 15, 12)
const OLD = NOW - 40 * 24 * HOUR

const clip = (fields: Partial<ClipboardListItem>): ClipboardListItem => ({
  id: 'x',
  type: 'text',
  content: '',
  preview: '',
  title: '',
  metadata: {},
  isFavorite: false,
  isPinned: false,
  copyCount: 1,
  sourceApp: null,
  createdAt: NOW,
  updatedAt: OLD,
  hash: '',
  collectionIds: [],
  ...fields,
})
const score = (fields: Partial<ClipboardListItem>, query: string) => scoreClipboardSearchItem(clip(fields), query, NOW)

it('takes one ending off each word', () => {
  const words = ['photos', 'files', 'notes', 'copies', 'quickly', 'address', 'bus', 'red']
  expect(words.map(stem)).toEqual(['photo', 'fil', 'not', 'cop', 'quick', 'addres', 'bus', 'red'])
  expect(tokenizeSearchText('Is it a Café, or X2?')).toEqual(['caf', 'x2'])
})

describe('scoring', () => {
  const report = { fileInfos: [{ name: 'report.pdf' }] }
  const cat = { caption: 'a cat on a sofa' }
  it.each([
    ['an extension', '.pdf', { type: 'file', title: 'report.pdf', metadata: report }, 58.5],
    ['a word of the title and the text', 'train', { title: 'Training', content: 'the trains' }, 4 + 0.75 + 5],
    ['only whole words', 'rain', { content: 'the trains rained' }, 0.75],
    ['a synonym', 'photos', { preview: 'screenshot' }, 0.7],
    ['no synonym of a word cut too short', 'images', { preview: 'screenshot' }, 0],
    ['a phrase without words of its own', 'is it a', { title: 'What is it about' }, 5],
    ['something seen, in another text', 'red hair', { content: 'red hair' }, 0.3],
    ['nothing', ' ', { title: ' ' }, 0],
  ] as const)('counts %s', (_name, query, fields, expected) => {
    expect(score(fields as Partial<ClipboardListItem>, query)).toBeCloseTo(expected)
  })

  it('prefers what is new, but a picture hardly ages', () => {
    expect(score({ content: 'cup', updatedAt: NOW - HOUR }, 'cup')).toBeCloseTo(0.75 * 1.35)
    expect(score({ content: 'cup', updatedAt: NOW + HOUR }, 'cup')).toBeCloseTo(0.75 * 1.35)
    expect(score({ content: 'cup', updatedAt: NOW - 15.125 * 24 * HOUR }, 'cup')).toBeCloseTo(0.75 * 1.175)
    expect(score({ type: 'image', metadata: cat }, 'cat')).toBeCloseTo(18)
    expect(score({ type: 'image', metadata: cat, updatedAt: NOW }, 'cat')).toBeCloseTo(18 * 1.07)
  })

  it('orders by score, then by time', () => {
    const items = [
      clip({ id: 'old', preview: 'cup', updatedAt: OLD - 1 }),
      clip({ id: 'new', preview: 'cup' }),
      clip({ id: 'none' }),
      clip({ id: 'best', title: 'cup' }),
    ]
    const ids = (query: string, limit?: number) => rankClipboardItems(items, query, limit, NOW).map(({ id }) => id)
    expect(ids('cup')).toEqual(['best', 'new', 'old'])
    expect(ids('cup', 1)).toEqual(['best'])
    expect(ids('', 3)).toEqual(['old', 'new', 'none'])
  })
})

it('takes time and type at their word, and ignores an application that no clip has', () => {
  const items = [
    clip({ id: 'slack', sourceApp: 'Slack' }),
    clip({ id: 'mail', metadata: { sourceApp: 'Mail', provenance: { kind: 'email', sender: { name: 'Dido Dadu' } } } }),
    clip({ id: 'phone', type: 'image', metadata: { imageExif: { make: 'Apple', model: 'iPhone 15' } } }),
    clip({ id: 'old', createdAt: OLD }),
  ]
  const kept = (query: string, options = {}) =>
    applyStructuredFilters(items, parseSearchQuery(query, NOW), options).map(({ id }) => id)
  expect(kept('from slack', { explicitKind: null })).toEqual([])
  expect(kept('copied in Slack app')).toEqual([])
  expect(kept('opened in Figma')).toEqual(['slack', 'mail', 'phone', 'old'])
  expect(kept('by dido')).toEqual(['mail'])
  expect(kept('today')).toEqual(['slack', 'mail', 'phone'])
  expect(kept('pictures on my iphone')).toEqual(['phone'])
  expect(kept('pdf')).toEqual([])
  expect(kept('pdf', { explicitType: 'image' })).toEqual(['phone'])
})

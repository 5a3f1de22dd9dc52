import { describe, expect, it } from 'vitest'
import {
  deviceHintMatches,
  isVisualSearchQuery,
  lastWeekend,
  parseSearchQuery,
  sourceAppMatches,
  thisWeekend,
} from './query-language.ts'
import { normalizeSourceApp } from '../clips/source-app-names.ts'

const at = (day: number, hour = 0) => new Date(2026, 1, day, hour).getTime()
// February 2026 begins on a Sunday, and nobody changes the clocks in it.
const wednesday = at(11, 15)
const monday = at(9, 15)
const sunday = at(15, 15)
const days = (from: number, to = from) => ({ startMs: at(from), endMs: at(to + 1) - 1 })

const rangeOf = (query: string, now: number) => parseSearchQuery(query, now).timeRange

describe('time phrases', () => {
  it.each([
    ['yesterday', wednesday, days(10)],
    ['notes from today', wednesday, days(11)],
    ['this morning', wednesday, { startMs: at(11), endMs: at(11, 12) - 1 }],
    ['this afternoon', wednesday, { startMs: at(11, 12), endMs: at(12) - 1 }],
    ['last night', wednesday, { startMs: at(10, 18), endMs: at(11, 4) - 1 }],
    ['last weekend', wednesday, days(7, 8)],
    ['last weekend', sunday, days(7, 8)],
    ['this weekend', wednesday, days(14, 15)],
    ['this weekend', sunday, days(14, 15)],
    ['this week', wednesday, { startMs: at(4, 15), endMs: wednesday }],
    ['last week', wednesday, { startMs: at(-3, 15), endMs: at(4, 15) }],
    ['0 days ago', wednesday, days(11)],
    ['3 days  ago', wednesday, days(8)],
    ['2 hours ago', wednesday, { startMs: at(11, 13), endMs: wednesday }],
    ['last monday', wednesday, days(9)],
    ['last monday', monday, days(2)],
    ['Friday', wednesday, days(6)],
    ['Tuesday morning', wednesday, { startMs: at(10), endMs: at(10, 12) - 1 }],
    ['yesterday or 3 days ago', wednesday, days(8, 10)],
    ['99999999999999 days ago', wednesday, null],
    ['weekly report', wednesday, null],
    ['monday.com', wednesday, null],
    ['notes-from-today.md', wednesday, null],
    ['', wednesday, null],
  ])('%s', (query, now, range) => {
    expect(rangeOf(query, now)).toEqual(range)
  })

  it('counts days by the calendar when the clocks change', () => {
    const zone = process.env.TZ
    process.env.TZ = 'Europe/Berlin'
    try {
      // The 29th of March 2026 has 23 hours, the 25th of October 25.
      const day = (month: number, date: number) => new Date(2026, month, date).getTime()
      const monday = new Date(2026, 2, 30, 0, 30).getTime()
      expect(rangeOf('yesterday', monday)).toEqual({ startMs: day(2, 29), endMs: day(2, 30) - 1 })
      expect(lastWeekend(monday)).toEqual({ startMs: day(2, 28), endMs: day(2, 30) - 1 })
      const sunday = new Date(2026, 9, 25, 23, 30).getTime()
      expect(rangeOf('today', sunday)).toEqual({ startMs: day(9, 25), endMs: day(9, 26) - 1 })
    } finally {
      if (zone === undefined) delete process.env.TZ
      else process.env.TZ = zone
    }
  })

  it('names the same weekends as its phrases', () => {
    expect(lastWeekend(sunday)).toEqual(days(7, 8))
    expect(thisWeekend(monday)).toEqual(days(14, 15))
  })
})

describe('hints', () => {
  it.each([
    ['What I copied yesterday', { words: '', timeRange: days(10), hasStructuredHints: true }],
    ['the error from Tuesday', { words: 'error', sourceAppHint: null, senderHint: null }],
    ["last week's notes", { words: 'notes', timeRange: expect.anything() }],
    ['from slack', { sourceAppHint: 'Slack', kindHint: 'chat', senderHint: null }],
    ['from gmail', { sourceAppHint: 'Gmail', senderHint: null }],
    ['from dido', { sourceAppHint: 'dido', senderHint: null }],
    ['From Dido', { sourceAppHint: 'Dido', senderHint: null }],
    ['invoice by Bob', { sourceAppHint: null, senderHint: 'bob', kindHint: 'receipt' }],
    ['email from dido about taxes', { sourceAppHint: 'dido about taxes', senderHint: 'dido', kindHint: 'email' }],
    ['from me in slack', { sourceAppHint: 'Slack', senderHint: 'me' }],
    ['copied from chrome yesterday', { words: 'chrome', sourceAppHint: 'Google Chrome', senderHint: 'chrome' }],
    ['pictures on my mac', { typeHint: 'image', deviceHint: { platforms: ['darwin'], nameIncludes: ['mac'] } }],
    ['photo from iphone', { typeHint: 'image', senderHint: null }],
    ['emails and files', { kindHint: null, typeHint: 'file' }],
    ['quarterly report', { words: 'quarterly report', hasStructuredHints: false }],
    ['  ', { original: '', words: '', hasStructuredHints: false }],
  ])('%s', (query, expected) => {
    expect(parseSearchQuery(query, wednesday)).toMatchObject(expected)
  })

  it('tells what asks for something seen', () => {
    const queries = ['red car', 'selfie', 'red', 'car', 'category']
    expect(queries.filter(isVisualSearchQuery)).toEqual(['red car', 'selfie'])
  })
})

it('knows an application by any of its names', () => {
  const names = ['Xcode', 'Visual Studio Code', 'chrome canary', ' Figjam Beta ', ' ', undefined]
  expect(names.map(normalizeSourceApp)).toEqual(['Xcode', 'Code', 'Google Chrome', 'Figjam Beta', null, null])
  expect(sourceAppMatches('Google Chrome', 'chrome')).toBe(true)
  expect(sourceAppMatches(null, 'chrome')).toBe(false)
  expect(sourceAppMatches('Slack', 'Figma')).toBe(false)
})

it('knows a device by its platform, name or camera', () => {
  const hint = parseSearchQuery('iphone').deviceHint!
  expect(deviceHintMatches(hint, { platform: 'IOS' })).toBe(true)
  expect(deviceHintMatches(hint, { platform: 'darwin', model: 'iPhone 15' })).toBe(true)
  expect(deviceHintMatches(hint, { platform: 'darwin', name: 'Desk' })).toBe(false)
})

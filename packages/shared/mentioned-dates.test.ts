import { expect, test } from 'vitest'
import { extractMentionedDates } from './mentioned-dates.ts'

const day = (year: number, month: number, date: number) => new Date(year, month - 1, date).getTime()
const wednesday = new Date(2024, 4, 15, 13, 30).getTime()

test.each<[text: string, days: number[]]>([
  ['due 2024-05-01, not 2024-05-02T10:00', [day(2024, 5, 1)]],
  ['12/31/23 and 13/01/2024', [day(2023, 12, 31), day(2025, 1, 1)]],
  ['On MAY 1st, then Dec 25; never Sept 3', [day(2024, 5, 1), day(2023, 12, 25)]],
  ['dismay 5', []],
  ['10 days ago', [day(2024, 5, 5)]],
  ['last monday', [day(2024, 5, 13)]],
  ['next monday', [day(2024, 5, 20)]],
  ['last wednesday', [day(2024, 5, 8)]],
  ['Next Wednesday', [day(2024, 5, 22)]],
  ['next week', [day(2024, 5, 22)]],
  ['tomorrow, 2024-05-16', [day(2024, 5, 16)]],
  ['99999999999999999 days ago', []],
])('%j', (text, days) => {
  expect(extractMentionedDates(text, wednesday)).toEqual(days)
})

test('the first 8 days of a text that is no book', () => {
  const days = Array.from({ length: 10 }, (_, i) => 10 + i)
  const text = days.map((date) => `2024-01-${date}`).join(' ')
  expect(extractMentionedDates(text)).toEqual(days.slice(0, 8).map((date) => day(2024, 1, date)))
  expect(extractMentionedDates(text.padEnd(20_001))).toEqual([])
})

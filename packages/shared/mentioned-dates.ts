import { MAX_SCAN } from './clip-kind.ts'

export const WEEKDAYS = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday']
export const MONTH_NAMES = [
  'january',
  'february',
  'march',
  'april',
  'may',
  'june',
  'july',
  'august',
  'september',
  'october',
  'november',
  'december',
]
export const MONTH_ABBR = MONTH_NAMES.map((name) => name.slice(0, 3))

const DAY_MS = 86_400_000
const DAYS_IN = { week: 7, month: 30, year: 365 } as const
const MAX_DATES = 8

const ISO_DATE = /\b(\d{4})-(\d{2})-(\d{2})\b/g
const SLASH_DATE = /\b(\d{1,2})\/(\d{1,2})\/(\d{2,4})\b/g
const MONTH_AND_DAY = new RegExp(
  String.raw`\b(${[...MONTH_NAMES, ...MONTH_ABBR].join('|')})\s+(\d{1,2})(?:st|nd|rd|th)?\b`,
  'gi',
)
const DAYS_AGO = /(?:^|\D)(\d+)\s+days?\s+ago/i
const LAST_OR_NEXT = new RegExp(String.raw`\b(last|next)\s+(week|month|year|${WEEKDAYS.join('|')})\b`, 'i')
const NEAR_DAY = /\b(yesterday|today|tomorrow)\b/i

/** Local starts of the days that a text names, in the order in which the rules find them, at most 8. */
export function extractMentionedDates(text: string, now = Date.now()): number[] {
  if (!text || text.length > MAX_SCAN) return []
  const days = new Set<number>()
  for (const time of mentionedTimes(text, now)) {
    const day = new Date(time).setHours(0, 0, 0, 0)
    if (Number.isFinite(day)) days.add(day)
    if (days.size === MAX_DATES) break
  }
  return [...days]
}

/** Days and months out of range carry over, as dates do: month 13 is January of the next year. */
function* mentionedTimes(text: string, now: number): Generator<number> {
  for (const [, year, month, day] of text.matchAll(ISO_DATE)) yield dateTime(Number(year), Number(month), Number(day))
  for (const [, month, day, year] of text.matchAll(SLASH_DATE)) {
    yield dateTime(Number(year) < 100 ? 2000 + Number(year) : Number(year), Number(month), Number(day))
  }

  const thisYear = new Date(now).getFullYear()
  for (const [, name = '', day] of text.matchAll(MONTH_AND_DAY)) {
    const month = MONTH_ABBR.indexOf(name.slice(0, 3).toLowerCase()) + 1
    const time = dateTime(thisYear, month, Number(day))
    // Text speaks of what has been: "Dec 25" in early December is the last one.
    yield time > now ? dateTime(thisYear - 1, month, Number(day)) : time
  }

  const daysAgo = DAYS_AGO.exec(text)
  if (daysAgo) yield now - Number(daysAgo[1]) * DAY_MS

  const [, direction, unit] = LAST_OR_NEXT.exec(text) ?? []
  if (direction && unit) yield now + daysTo(direction.toLowerCase() === 'next', unit.toLowerCase(), now) * DAY_MS

  const nearDay = NEAR_DAY.exec(text)?.[1]?.toLowerCase()
  if (nearDay) yield now + ['yesterday', 'today', 'tomorrow'].indexOf(nearDay) * DAY_MS - DAY_MS
}

function dateTime(year: number, month: number, day: number): number {
  return new Date(year, month - 1, day).getTime()
}

/** Days from now to the last or next week, month, year or weekday; negative for the last. */
function daysTo(next: boolean, unit: string, now: number): number {
  if (unit === 'week' || unit === 'month' || unit === 'year') return next ? DAYS_IN[unit] : -DAYS_IN[unit]
  const ahead = (WEEKDAYS.indexOf(unit) - new Date(now).getDay() + 7) % 7
  return next ? ahead || 7 : ahead - 7
}

import type { ClipKind, ClipType } from '../../../packages/shared/clip.ts'
import { WEEKDAYS } from '../../../packages/shared/mentioned-dates.ts'
import { normalizeSourceApp } from '../clips/source-app-names.ts'

/** Both ends belong to it; epoch ms. */
export interface TimeRange {
  startMs: number
  endMs: number
}

interface DeviceHint {
  platforms: string[]
  /** Lower-case pieces, one of which the device's name or model holds. */
  nameIncludes: string[]
}

interface SearchedDevice {
  platform?: string | null
  name?: string | null
  model?: string | null
}

/** A search as typed, taken apart into words to match and hints to filter by. */
export interface ParsedSearchQuery {
  original: string
  /** The query without its time phrases, or all of it when nothing else is left. */
  stripped: string
  timeRange: TimeRange | null
  senderHint: string | null
  kindHint: ClipKind | null
  typeHint: ClipType | null
  sourceAppHint: string | null
  deviceHint: DeviceHint | null
  hasStructuredHints: boolean
}

const HOUR_MS = 3_600_000
const ANY_WEEKDAY = WEEKDAYS.join('|')

/** The same hour some days later, or earlier: with the clocks, a day gets longer or shorter. */
const daysLater = (time: number, days: number) => {
  const date = new Date(time)
  return date.setDate(date.getDate() + days)
}

/** The local midnight that begins the day of a time. */
const midnight = (time: number) => new Date(time).setHours(0, 0, 0, 0)
const hourOf = (time: number, hour: number) => new Date(time).setHours(hour, 0, 0, 0)
const daysFrom = (startMs: number, days: number): TimeRange => ({ startMs, endMs: daysLater(startMs, days) - 1 })
const dayOf = (time: number): TimeRange => daysFrom(midnight(time), 1)
const isWeekend = (now: number) => [0, 6].includes(new Date(now).getDay())

export function mostRecentSaturdayStart(now: number): number {
  return midnight(daysLater(now, -((new Date(now).getDay() + 1) % 7)))
}

/** The last whole weekend: on a weekend it is the one before. */
export function lastWeekend(now: number): TimeRange {
  return daysFrom(daysLater(mostRecentSaturdayStart(now), isWeekend(now) ? -7 : 0), 2)
}

/** The running weekend, else the coming one. */
export function thisWeekend(now: number): TimeRange {
  if (isWeekend(now)) return daysFrom(mostRecentSaturdayStart(now), 2)
  return daysFrom(midnight(daysLater(now, 6 - new Date(now).getDay())), 2)
}

/** `value` is what the phrase names beside its fixed words: a number or a weekday. */
type RangeRule = (now: number, value: string) => TimeRange

const daysFromToday = (weekday: string, now: number) => WEEKDAYS.indexOf(weekday) - new Date(now).getDay()

/** Every phrase that a query holds counts; the ranges are joined. */
const PATTERNS: readonly [phrase: RegExp, range: RangeRule][] = [
  [/\byesterday\b/i, (now) => dayOf(daysLater(now, -1))],
  [/\btoday\b/i, (now) => dayOf(now)],
  [/\btomorrow\b/i, (now) => dayOf(daysLater(now, 1))],
  [/\bthis\s+morning\b/i, (now) => ({ startMs: midnight(now), endMs: hourOf(now, 12) - 1 })],
  [/\bthis\s+afternoon\b/i, (now) => ({ startMs: hourOf(now, 12), endMs: dayOf(now).endMs })],
  [/\blast\s+night\b/i, (now) => ({ startMs: hourOf(daysLater(now, -1), 18), endMs: hourOf(now, 4) })],
  [/\blast\s+weekend\b/i, lastWeekend],
  [/\bthis\s+weekend\b/i, thisWeekend],
  [/\bthis\s+week\b/i, (now) => ({ startMs: daysLater(now, -7), endMs: now })],
  [/\blast\s+week\b/i, (now) => ({ startMs: daysLater(now, -14), endMs: daysLater(now, -7) })],
  [/\bthis\s+month\b/i, (now) => ({ startMs: daysLater(now, -30), endMs: now })],
  [/\blast\s+month\b/i, (now) => ({ startMs: daysLater(now, -60), endMs: daysLater(now, -30) })],
  [/\b(\d+)\s+days?\s+ago\b/i, (now, days) => dayOf(daysLater(now, -Number(days)))],
  [/\b(\d+)\s+hours?\s+ago\b/i, (now, hours) => ({ startMs: now - Number(hours) * HOUR_MS, endMs: now })],
  [
    new RegExp(`\\blast\\s+(${ANY_WEEKDAY})\\b`, 'i'),
    (now, weekday) => {
      const offset = daysFromToday(weekday, now)
      return dayOf(daysLater(now, offset >= 0 ? offset - 7 : offset))
    },
  ],
  [
    new RegExp(`\\b(${ANY_WEEKDAY})\\b`, 'i'),
    (now, weekday) => {
      const offset = daysFromToday(weekday, now)
      return dayOf(daysLater(now, offset > 0 ? offset - 7 : offset))
    },
  ],
]

export function parseQueryTimeRange(query: string, now = Date.now()): TimeRange | null {
  let joined: TimeRange | null = null
  for (const [phrase, rangeOf] of PATTERNS) {
    const found = phrase.exec(query)
    if (!found) continue
    const range = rangeOf(now, (found[1] ?? '').toLowerCase())
    // "99999999999 days ago" lies before the first date that there is.
    if (!Number.isFinite(range.startMs)) continue
    joined = joined
      ? { startMs: Math.min(joined.startMs, range.startMs), endMs: Math.max(joined.endMs, range.endMs) }
      : range
  }
  return joined
}

/** In this order: a longer phrase goes before the word that it ends with. */
const TIME_PHRASES = [
  /\b(?:yesterday|today|tomorrow)\b/gi,
  /\blast\s+night\b/gi,
  /\b(?:this|last)\s+weekend\b/gi,
  /\bthis\s+(?:morning|afternoon|week|month)\b/gi,
  new RegExp(`\\blast\\s+(?:week|month|${ANY_WEEKDAY})\\b`, 'gi'),
  /\b\d+\s+(?:days?|hours?)\s+ago\b/gi,
  new RegExp(`\\b(?:${ANY_WEEKDAY})\\b`, 'gi'),
]

export function stripTimePhrases(query: string): string {
  return TIME_PHRASES.reduce((rest, phrase) => rest.replace(phrase, ''), query)
    .replace(/\s+/g, ' ')
    .trim()
}

const DEVICE_HINTS: readonly [words: RegExp, platform: string, nameIncludes: string[]][] = [
  [/\bpixel\b/i, 'android', ['pixel']],
  [/\b(?:iphone|ipad)\b/i, 'ios', ['iphone', 'ipad']],
  [/\bandroid\b/i, 'android', ['android']],
  [/\b(?:macbook|imac)\b/i, 'darwin', ['mac']],
  [/\b(?:on\s+my\s+mac|mac\s+os)\b/i, 'darwin', ['mac']],
  [/\b(?:windows|win32|on\s+my\s+pc)\b/i, 'win32', ['windows']],
  [/\blinux\b/i, 'linux', ['linux']],
]

export function parseDeviceHint(query: string): DeviceHint | null {
  const hint = DEVICE_HINTS.find(([words]) => words.test(query))
  return hint ? { platforms: [hint[1]], nameIncludes: [...hint[2]] } : null
}

export function deviceHintMatches(hint: DeviceHint, device: SearchedDevice): boolean {
  const platform = device.platform?.toLowerCase()
  if (platform && hint.platforms.some((wanted) => wanted.toLowerCase() === platform)) return true
  const names = `${device.name ?? ''} ${device.model ?? ''}`.toLowerCase()
  return hint.nameIncludes.some((piece) => names.includes(piece.toLowerCase()))
}

export function sourceAppMatches(sourceApp: string | null | undefined, hint: string | null): boolean {
  if (!hint) return true
  const app = normalizeSourceApp(sourceApp)?.toLowerCase()
  const wanted = normalizeSourceApp(hint)?.toLowerCase()
  if (!app || !wanted) return false
  return app.includes(wanted) || wanted.includes(app)
}

const wordSet = (words: string) => new Set(words.split(' '))

/** What follows "from" or "in" without naming an application. */
const SOURCE_APP_STOPWORDS = wordSet(
  'me you them us my your the a an this that yesterday today tomorrow morning afternoon evening night week month last next',
)

export function parseSourceAppHint(query: string): string | null {
  for (const [, named = ''] of query.matchAll(/\b(?:from|in|via|using)\s+([a-z][a-z0-9 .'_-]{0,40})/gi)) {
    const name = named.trim().replace(/\s+(?:yesterday|today|morning|afternoon|last|this|week|month)$/i, '')
    if (name && !SOURCE_APP_STOPWORDS.has(name.toLowerCase())) return normalizeSourceApp(name)
  }
  return null
}

const KIND_WORDS: readonly [word: string, kind: ClipKind][] = [
  ['email', 'email'],
  ['mail', 'email'],
  ['chat', 'chat'],
  ['message', 'chat'],
  ['slack', 'chat'],
  ['receipt', 'receipt'],
  ['invoice', 'receipt'],
  ['log', 'log'],
  ['commit', 'commit'],
  ['json', 'json'],
  ['markdown', 'markdown'],
  ['md', 'markdown'],
  ['code', 'code'],
  ['snippet', 'code'],
  ['url', 'url'],
  ['link', 'url'],
]

const FILE_WORDS = ['file', 'files', 'document', 'documents', 'attachment', 'attachments', 'pdf']
const IMAGE_WORDS = ['image', 'images', 'photo', 'photos', 'screenshot', 'screenshots', 'picture', 'pictures']
const TYPE_WORDS: readonly [word: string, type: ClipType][] = [
  ...FILE_WORDS.map((word): [string, ClipType] => [word, 'file']),
  ...IMAGE_WORDS.map((word): [string, ClipType] => [word, 'image']),
]

/** "by bob": the preposition counts in lower case only, so that a title such as "From Here" names nobody. */
const SENDER = /\b(?:from|by)\s+([a-zA-Z][a-zA-Z0-9.'_-]{0,40})\b/

function parseSender(query: string, sourceApp: string | null, device: DeviceHint | null): string | null {
  const sender = SENDER.exec(query)?.[1]?.toLowerCase()
  if (!sender || sender === sourceApp?.toLowerCase()) return null
  if (device?.nameIncludes.some((piece) => sender.startsWith(piece))) return null
  return sender
}

export function parseSearchQuery(query: string, now = Date.now()): ParsedSearchQuery {
  const original = query.trim()
  const words = new Set(original.toLowerCase().split(/\W+/))
  const sourceAppHint = parseSourceAppHint(original)
  const deviceHint = parseDeviceHint(original)
  const hints = {
    timeRange: parseQueryTimeRange(original, now),
    senderHint: parseSender(original, sourceAppHint, deviceHint),
    kindHint: KIND_WORDS.find(([word]) => words.has(word))?.[1] ?? null,
    typeHint: TYPE_WORDS.find(([word]) => words.has(word))?.[1] ?? null,
    sourceAppHint,
    deviceHint,
  }
  return {
    original,
    stripped: stripTimePhrases(original) || original,
    ...hints,
    hasStructuredHints: Object.values(hints).some((hint) => hint !== null),
  }
}

/** They say more than the kind or type that they hint at. */
const NARROWER_WORDS = wordSet('slack pdf screenshot screenshots')
const HINT_WORDS = [...KIND_WORDS, ...TYPE_WORDS].map(([word]) => word).filter((word) => !NARROWER_WORDS.has(word))
const FILLERS = wordSet('a all an by copied from i in my of on that the using via')
const SOURCE_PHRASE = /\b(?:from|in|via|using)(?:\s+\S{3,}){1,2}$/i

/** Whether a query names times, kinds and sources ("the code from slack"), and nothing that a clip would have to hold. */
export function isOnlyHints({ stripped, hasStructuredHints }: ParsedSearchQuery): boolean {
  const rest = stripTimePhrases(stripped).replace(SOURCE_PHRASE, '').toLowerCase()
  const words = rest.split(/\s+/).filter((word) => word && !FILLERS.has(word))
  return hasStructuredHints && words.every((word) => HINT_WORDS.includes(word))
}

const SEEN_THINGS =
  /\b(?:hair|blonde|blond|brunette|ginger|redhead|beard|mustache|selfie|portrait|meme|screenshot|outfit|shirt|dress|hat|glasses|sunset|beach|cat|dog|puppy|kitten)\b/i
const COLOURED_THINGS =
  /\b(?:red|blue|green|yellow|pink|purple|orange|black|white|brown|grey|gray)\s+(?:hair|shirt|dress|car|background|sky)\b/i

/** Whether a query asks for something seen in a picture rather than read in a text. */
export function isVisualSearchQuery(query: string): boolean {
  return SEEN_THINGS.test(query) || COLOURED_THINGS.test(query)
}

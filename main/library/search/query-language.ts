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
  /** What a clip has to hold: nothing where a time stands alone. */
  words: string
  timeRange: TimeRange | null
  senderHint: string | null
  kindHint: ClipKind | null
  typeHint: ClipType | null
  sourceAppHint: string | null
  deviceHint: DeviceHint | null
  hasStructuredHints: boolean
  /** Whether it names times, kinds and sources ("the code from slack") and nothing else. */
  isOnlyHints: boolean
}

const HOUR_MS = 3_600_000

/** The same hour some days later, or earlier: with the clocks, a day gets longer or shorter. */
const daysLater = (time: number, days: number) => {
  const date = new Date(time)
  return date.setDate(date.getDate() + days)
}

/** The local midnight that begins the day of a time. */
const midnight = (time: number) => new Date(time).setHours(0, 0, 0, 0)
const daysFrom = (startMs: number, days: number): TimeRange => ({ startMs, endMs: daysLater(startMs, days) - 1 })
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

const ANY_WEEKDAY = WEEKDAYS.join('|')
/** Hours after the midnight that begins the day. */
const PARTS_OF_DAY = { morning: [0, 12], afternoon: [12, 24], evening: [17, 24], night: [18, 28] } as const
const ANY_PART = Object.keys(PARTS_OF_DAY).join('|')

function daysFromToday(phrase: string, now: number): number {
  if (phrase.endsWith('ago')) return -Number.parseInt(phrase)
  if (phrase.startsWith('tomorrow')) return 1
  const isLast = phrase.startsWith('last')
  const weekday = WEEKDAYS.findIndex((name) => phrase.includes(name))
  if (weekday < 0) return isLast || phrase.startsWith('yesterday') ? -1 : 0
  const offset = weekday - new Date(now).getDay()
  return offset > 0 || (offset === 0 && isLast) ? offset - 7 : offset
}

/** A day, or a part of it: "last night", "Tuesday morning". */
function namedDay(phrase: string, now: number): TimeRange {
  const day = midnight(daysLater(now, daysFromToday(phrase, now)))
  const part = phrase.split(/\s+/).at(-1)!
  const [from, until] = part in PARTS_OF_DAY ? PARTS_OF_DAY[part as keyof typeof PARTS_OF_DAY] : [0, 24]
  return { startMs: new Date(day).setHours(from), endMs: new Date(day).setHours(until) - 1 }
}

const TIMES: readonly [phrase: string, range: (phrase: string, now: number) => TimeRange][] = [
  [`(?:this|last)\\s+(?:${ANY_PART})`, namedDay],
  [
    `(?:yesterday|today|tomorrow|\\d+\\s+days?\\s+ago|(?:last\\s+)?(?:${ANY_WEEKDAY}))(?:\\s+(?:${ANY_PART}))?`,
    namedDay,
  ],
  ['\\d+\\s+hours?\\s+ago', (phrase, now) => ({ startMs: now - Number.parseInt(phrase) * HOUR_MS, endMs: now })],
  ['last\\s+weekend', (_, now) => lastWeekend(now)],
  ['this\\s+weekend', (_, now) => thisWeekend(now)],
  ['this\\s+week', (_, now) => ({ startMs: daysLater(now, -7), endMs: now })],
  ['last\\s+week', (_, now) => ({ startMs: daysLater(now, -14), endMs: daysLater(now, -7) })],
  ['this\\s+month', (_, now) => ({ startMs: daysLater(now, -30), endMs: now })],
  ['last\\s+month', (_, now) => ({ startMs: daysLater(now, -60), endMs: daysLater(now, -30) })],
]

/**
 * A time phrase with the little words that tie it to the others: "from the last week", "yesterday's". It stands on its own:
 * "monday.com" is no day.
 */
const timePattern = (phrase: string) =>
  new RegExp(
    `(?<![^\\s"“(])(?:(?:and|at|by|during|from|in|of|on|or|to)\\s+)?(?:the\\s+)?(${phrase})(?:['’]s)?(?=[.,;!?")”]*(?:\\s|$))`,
    'gi',
  )

const TIME_PATTERNS = TIMES.map(([phrase, range]) => [timePattern(phrase), range] as const)

/** Takes the times out of a query; several are joined into one. */
function readTimes(query: string, now: number): { timeRange: TimeRange | null; rest: string } {
  let timeRange: TimeRange | null = null
  let rest = query
  for (const [pattern, rangeOf] of TIME_PATTERNS)
    rest = rest.replace(pattern, (match, phrase: string) => {
      const { startMs, endMs } = rangeOf(phrase.toLowerCase(), now)
      // "99999999999 days ago" lies before the first date that there is.
      if (!Number.isFinite(startMs)) return match
      timeRange = {
        startMs: Math.min(startMs, timeRange?.startMs ?? startMs),
        endMs: Math.max(endMs, timeRange?.endMs ?? endMs),
      }
      return ' '
    })
  return { timeRange, rest: rest.replace(/\s+/g, ' ').trim() }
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
    const name = named.trim()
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

/** They say more than the kind or type that they hint at. */
const NARROWER_WORDS = wordSet('slack pdf screenshot screenshots')
const HINT_WORDS = [...KIND_WORDS, ...TYPE_WORDS].map(([word]) => word).filter((word) => !NARROWER_WORDS.has(word))
/** They tie the others together, and no clip has to hold them. */
const FILLERS = wordSet(
  'a all an and at by clips copied everything for from i in is it me my of on or that the things this to using via was what with',
)
const SOURCE_PHRASE = /\b(?:from|in|via|using)(?:\s+\S{3,}){1,2}$/i

export const withoutFillers = (text: string): string[] =>
  text.split(/\s+/).filter((word) => word && !FILLERS.has(word.toLowerCase()))

export function parseSearchQuery(query: string, now = Date.now()): ParsedSearchQuery {
  const original = query.trim()
  const { timeRange, rest } = readTimes(original, now)
  const named = new Set(rest.toLowerCase().split(/\W+/))
  const sourceAppHint = parseSourceAppHint(rest)
  const deviceHint = parseDeviceHint(rest)
  const hints = {
    timeRange,
    senderHint: parseSender(rest, sourceAppHint, deviceHint),
    kindHint: KIND_WORDS.find(([word]) => named.has(word))?.[1] ?? null,
    typeHint: TYPE_WORDS.find(([word]) => named.has(word))?.[1] ?? null,
    sourceAppHint,
    deviceHint,
  }
  const hasStructuredHints = Object.values(hints).some((hint) => hint !== null)
  const words = hasStructuredHints ? withoutFillers(rest).join(' ') : rest
  const others = withoutFillers(rest.replace(SOURCE_PHRASE, ''))
  return {
    original,
    words: words || (timeRange ? '' : rest),
    ...hints,
    hasStructuredHints,
    isOnlyHints: hasStructuredHints && others.every((word) => HINT_WORDS.includes(word.toLowerCase())),
  }
}

const SEEN_THINGS =
  /\b(?:hair|blonde|blond|brunette|ginger|redhead|beard|mustache|selfie|portrait|meme|screenshot|outfit|shirt|dress|hat|glasses|sunset|beach|cat|dog|puppy|kitten)\b/i
const COLOURED_THINGS =
  /\b(?:red|blue|green|yellow|pink|purple|orange|black|white|brown|grey|gray)\s+(?:hair|shirt|dress|car|background|sky)\b/i

/** Whether a query asks for something seen in a picture rather than read in a text. */
export function isVisualSearchQuery(query: string): boolean {
  return SEEN_THINGS.test(query) || COLOURED_THINGS.test(query)
}

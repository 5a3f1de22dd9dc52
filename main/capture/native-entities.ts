import { setImmediate as nextTurn } from 'node:timers/promises'
import type { Entities } from '../../packages/shared/clip.ts'
import { systemTools, type Tools } from '../core/processes.ts'

const MAX_NATIVE_SCAN = 10_000
const MAX_PER_KIND = 8
/** No phone number is shorter, its country code included. */
const MIN_PHONE_DIGITS = 7

/** Prints the street addresses and phone numbers that macOS finds in the text on standard input. */
const DATA_DETECTOR_JXA = `
ObjC.import('Foundation')
function run() {
  const ADDRESS = 16, PHONE = 2048
  const bytes = $.NSFileHandle.fileHandleWithStandardInput.readDataToEndOfFile
  const text = $.NSString.alloc.initWithDataEncoding(bytes, $.NSUTF8StringEncoding)
  const detector = $.NSDataDetector.dataDetectorWithTypesError(ADDRESS | PHONE, null)
  const matches = detector.matchesInStringOptionsRange(text, 0, $.NSMakeRange(0, text.length))
  const found = { addresses: [], phones: [] }
  for (let at = 0; at < matches.count; at++) {
    const match = matches.objectAtIndex(at)
    const words = ObjC.unwrap(text.substringWithRange(match.range))
    found[Number(match.resultType) === ADDRESS ? 'addresses' : 'phones'].push(words)
  }
  return JSON.stringify(found)
}`

type NativeEntities = Pick<Entities, 'addresses' | 'phones'>

export const mightContainEntities = (text: string): boolean => text.length <= MAX_NATIVE_SCAN && /\d/.test(text)

const firstDistinct = (found: unknown): string[] =>
  Array.isArray(found)
    ? [...new Set(found.filter((entry) => typeof entry === 'string' && entry))].slice(0, MAX_PER_KIND)
    : []

async function detectOnMac(text: string, tools: Tools): Promise<{ addresses?: unknown; phones?: unknown }> {
  const run = { input: text, limit: 5000, maxBytes: 1024 * 1024 }
  const { stdout } = await tools.run('osascript', ['-l', 'JavaScript', '-e', DATA_DETECTOR_JXA], run)
  return JSON.parse(stdout.toString('utf8')) ?? {}
}

/**
 * Goes line by line, since no number crosses one: the parser takes its time over everything that looks like a number,
 * and nothing else could run meanwhile.
 */
async function findPhones(text: string): Promise<string[]> {
  const phones: string[] = []
  for (const line of text.split(/[\r\n]+/)) {
    if ((line.match(/\p{Nd}/gu)?.length ?? 0) < MIN_PHONE_DIGITS) continue
    // The world's numbering plans are loaded with the first text that needs them, not at every start.
    const { findPhoneNumbersInText } = await import('libphonenumber-js')
    for (const { startsAt, endsAt } of findPhoneNumbersInText(line, 'US'))
      phones.push(line.slice(startsAt, endsAt).replace(/\s+/g, ' ').trim())
    await nextTurn()
  }
  return phones
}

/** Phone numbers and, on macOS, street addresses that the patterns of the core miss. */
export async function detectEntitiesNative(text: string, tools: Tools = systemTools): Promise<NativeEntities | null> {
  const words = text.trim()
  if (!words || words.length > MAX_NATIVE_SCAN) return null
  try {
    const found: { addresses?: unknown; phones?: unknown } =
      tools.platform === 'darwin' ? await detectOnMac(words, tools) : { phones: await findPhones(words) }
    const addresses = firstDistinct(found.addresses)
    const phones = firstDistinct(found.phones)
    if (!addresses.length && !phones.length) return null
    return { ...(addresses.length && { addresses }), ...(phones.length && { phones }) }
  } catch {
    return null // No detector, no answer in time: the clip keeps what the patterns found.
  }
}

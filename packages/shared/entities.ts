import type { DetectedColor, Entities, EntityKind } from './clip.ts'

/** Longer texts are documents, not something to call or write to. */
const MAX_SCAN_LENGTH = 20_000
const MAX_MATCHES = 8

export const STREET_SUFFIX = (
  'Street St Avenue Ave Boulevard Blvd Road Rd Lane Ln Drive Dr Court Ct Place Pl Plaza Way Terrace Ter Circle Cir ' +
  'Highway Hwy Parkway Pkwy Square Sq Trail Trl Crescent Cres Close Loop Alley Row Walk'
).split(' ')

/** E-mail addresses, phone numbers and street addresses of a text, or none. */
export function detectEntities(text: string): Entities | null {
  if (!text || text.length > MAX_SCAN_LENGTH) return null
  const emails = firstDistinct(findEmails(text))
  const phones = firstDistinct(findPhones(text)).filter((phone) => !emails.some((email) => email.includes(phone)))
  const addresses = firstDistinct(findAddresses(text)).filter(({ length }) => length >= 8 && length <= 120)

  const entities: Entities = {}
  if (emails.length > 0) entities.emails = emails
  if (phones.length > 0) entities.phones = phones
  if (addresses.length > 0) entities.addresses = addresses
  return Object.keys(entities).length > 0 ? entities : null
}

function firstDistinct(matches: Iterable<string>): string[] {
  const distinct = new Set<string>()
  for (const match of matches) {
    distinct.add(match.replace(/\s+/g, ' ').trim())
    if (distinct.size === MAX_MATCHES) break
  }
  return [...distinct]
}

/** One pattern for the whole address would read "a.a.a.…" again from each dot, so the part before the "@" goes first. */
function* findEmails(text: string): Generator<string> {
  if (!text.includes('@')) return
  // Letters of other scripts stand beside an address without a blank between them.
  const localPart = /[\p{Script=Latin}\p{M}\d_.%+'’-]+@?/gu
  const domain = /[\p{Script=Latin}\p{M}\d.-]+\.[\p{Script=Latin}\p{M}]{2,24}(?![\p{Script=Latin}\p{M}\d_])/uy
  // The first half of a domain is somebody else's.
  const goesOn = /[.-](?!\p{Script=Latin})\p{L}/uy
  for (let local = localPart.exec(text); local; local = localPart.exec(text)) {
    if (!local[0].endsWith('@')) continue
    const name = local[0].replace(/^[.%+'’-]+/, '')
    domain.lastIndex = localPart.lastIndex
    const host = domain.exec(text)
    if (!host || name === '@') continue
    localPart.lastIndex = domain.lastIndex
    goesOn.lastIndex = domain.lastIndex
    if (goesOn.test(text)) continue
    yield name + host[0]
  }
}

const PHONE = /(?:\+\d{1,3}[\s.-]?)?(?:\(\d{2,4}\)[\s.-]?)?\d{2,4}[\s.-]\d{3,4}[\s.-]?\d{0,4}/g

function* findPhones(text: string): Generator<string> {
  for (const [run] of text.matchAll(PHONE)) {
    const digits = run.replace(/\D/g, '').length
    if (digits >= 10 ? digits <= 15 : digits >= 7 && /[().-]/.test(run)) yield run.replace(/[\s.-]+$/, '')
  }
}

const ADDRESS = new RegExp(
  [
    String.raw`\b\d{1,6}\s+(?:\p{Lu}[\p{L}.'’-]*\s+){0,4}`,
    // Longest first, or "Plaza" would end as "Pl".
    `(?:${STREET_SUFFIX.toSorted((a, b) => b.length - a.length).join('|')})\\.?`,
    String.raw`(?:\s*(?:#|Apt\.?|Suite|Ste\.?|Unit)\s*[\w-]+)?`,
    String.raw`(?:,\s*\p{L}[\p{L} .'’-]{1,30})?`,
    String.raw`(?:,\s*[A-Z]{2})?`,
    String.raw`(?:\s+\d{5}(?:-\d{4})?)?`,
  ].join(''),
  'gu',
)

function* findAddresses(text: string): Generator<string> {
  for (const [address] of text.matchAll(ADDRESS)) yield address
}

/** The kinds of what was found, in the order in which they are stored. */
export function entityKindList(
  entities: Entities | null | undefined,
  color: DetectedColor | null | undefined,
): EntityKind[] {
  const kinds: EntityKind[] = []
  if (entities?.addresses?.length) kinds.push('address')
  if (entities?.phones?.length) kinds.push('phone')
  if (entities?.emails?.length) kinds.push('email')
  if (color) kinds.push('color')
  return kinds
}

/** The kinds as the library's column holds them: each stands between two commas, so that a filter can find it. */
export function entityKindsColumn(
  entities: Entities | null | undefined,
  color: DetectedColor | null | undefined,
): string {
  const kinds = entityKindList(entities, color)
  return kinds.length > 0 ? `,${kinds.join(',')},` : ''
}

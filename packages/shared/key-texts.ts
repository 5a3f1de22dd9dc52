/** Texts that open what is sealed. The service keeps the sealed things, so it must never read one of these. */

/** Five groups of four symbols. Letters that it never has are let in too: people misread them when they write it down. */
const RECOVERY_CODE = /\b[\dA-Z]{4}(?:-[\dA-Z]{4}){4}\b/

/**
 * The code opens the account also as people write it down: in small letters, with blanks, dots or numbered lines
 * between the groups, or with nothing. Short words and hex dumps look the same, but words have vowels and don't mix
 * letters and digits, and dumps end at "f".
 */
const SYMBOL = String.raw`[\da-hjkmnp-tv-z]`
const GROUP = `${SYMBOL}{4}`
const GAP = String.raw`(?:[\s._/:|–—-]{1,3}|\s\d[.)]\s)`
const CONSONANT = '[b-df-hjkmnp-tv-xz]'
const HAS_NO_WORD = String.raw`(?=(?:${GROUP}${GAP}){0,4}(?:\d{1,3}[a-z]|[a-z]{1,3}\d|${CONSONANT}{4}))`
const IS_NO_DUMP = String.raw`(?=[\da-f\s._/:|–—-]{0,23}[g-z])`
const NOTED_CODE = new RegExp(
  String.raw`(?<![a-z\d])${HAS_NO_WORD}${IS_NO_DUMP}${GROUP}(?:${GAP}${GROUP}){4}(?![a-z\d])`,
  'i',
)
/** Genes are spelled with "acgtn" alone, often in twenties. */
const JOINED_CODE =
  /\b(?=\d*[A-Za-z])(?=[A-Za-z]*(?:\d|[b-df-hj-np-tv-xzB-DF-HJ-NP-TV-XZ]{5}))(?=[\dA-Ga-gNTnt]*[H-MP-SV-Zh-mp-sv-z])(?:[\dA-HJKMNP-TV-Z]{20}|[\da-hjkmnp-tv-z]{20})\b/

const LONGEST_CODE = 100

/**
 * Copied alone it may be in any pieces of one length, the last one shorter, with anything between them: the unlock
 * dialog skips that.
 */
function isCodeInPieces(text: string): boolean {
  const pieces = text.length > LONGEST_CODE ? [] : (text.match(/[a-z\d]+/gi) ?? [])
  const isEven = pieces.every(({ length }, index) => {
    const first = pieces[0]!.length
    return length === first || (length < first && index === pieces.length - 1)
  })
  return isEven && JOINED_CODE.test(pieces.join(''))
}

/** Wherever it was written down, a recovery code is secret. */
export const holdsRecoveryCode = (text: string): boolean =>
  [RECOVERY_CODE, NOTED_CODE, JOINED_CODE].some((code) => code.test(text)) || isCodeInPieces(text)

/** The 32 bytes behind the "#" of a share link, which browsers send no server. The last symbol holds four bits. */
const LINK_KEY = String.raw`[\w-]{42}[AEIMQUYcgkosw048](?![\w+/=-])`
const SHARE_LINK = new RegExp(String.raw`\?id=[\w%-]+#k=${LINK_KEY}`)
const LONE_KEY = new RegExp(String.raw`(?<![\w+/-])${LINK_KEY}`, 'g')

/** Between capitals, small letters and digits chance changes more often than a name of seven words does. */
const FEWEST_RUNS = 14
const isRandom = (token: string): boolean => token.match(/[a-z]+|[A-Z]+|\d+|[_-]+/g)!.length >= FEWEST_RUNS

export const holdsShareLink = (text: string): boolean => SHARE_LINK.test(text)

export const holdsKey = (text: string): boolean =>
  holdsRecoveryCode(text) || holdsShareLink(text) || text.match(LONE_KEY)?.some(isRandom) === true

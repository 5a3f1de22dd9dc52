/** Texts that open what is sealed. The service keeps the sealed things, so it must never read one of these. */

/** Five groups of four symbols, without those that are easily misread. */
const RECOVERY_CODE = /\b[0-9A-HJKMNP-TV-Z]{4}(?:-[0-9A-HJKMNP-TV-Z]{4}){4}\b/

/**
 * The code opens the account also as people write it down: in small letters, with blanks or lines between the groups, or
 * with nothing. Short words and hex dumps look the same, but words don't mix letters and digits, and dumps end at "f".
 */
const GROUP = String.raw`[\da-hjkmnp-tv-z]{4}`
const GAP = String.raw`[\s–-]{1,3}`
const HAS_MIXED_GROUP = String.raw`(?=(?:${GROUP}${GAP}){0,4}(?:\d{1,3}[a-z]|[a-z]{1,3}\d))`
const IS_NO_DUMP = String.raw`(?=[\da-f\s–-]{0,23}[g-z])`
const NOTED_CODE = new RegExp(String.raw`\b${HAS_MIXED_GROUP}${IS_NO_DUMP}${GROUP}(?:${GAP}${GROUP}){4}\b`, 'i')
const JOINED_CODE =
  /\b(?=\d*[A-Za-z])(?=[A-Za-z]*\d)(?=[\dA-Fa-f]*[G-Zg-z])(?:[\dA-HJKMNP-TV-Z]{20}|[\da-hjkmnp-tv-z]{20})\b/

/** Browsers send no server what stands behind the "#". */
const SHARE_LINK = /\?id=[\w%-]+#k=[\w-]{43}(?![\w-])/

/** Wherever it was written down, a recovery code is secret. */
export const holdsRecoveryCode = (text: string): boolean =>
  [RECOVERY_CODE, NOTED_CODE, JOINED_CODE].some((code) => code.test(text))

export const holdsShareLink = (text: string): boolean => SHARE_LINK.test(text)

export const holdsKey = (text: string): boolean => holdsRecoveryCode(text) || holdsShareLink(text)

/** Texts that open what is sealed. The service keeps the sealed things, so it must never read one of these. */

/** Five groups of four symbols, without those that are easily misread. */
const RECOVERY_CODE = /\b[0-9A-HJKMNP-TV-Z]{4}(?:-[0-9A-HJKMNP-TV-Z]{4}){4}\b/

/** Browsers send no server what stands behind the "#". */
const SHARE_LINK = /\?id=[\w%-]+#k=[\w-]{43}(?![\w-])/

/** Wherever it was written down, a recovery code is secret. */
export const holdsRecoveryCode = (text: string): boolean => RECOVERY_CODE.test(text)

export const holdsShareLink = (text: string): boolean => SHARE_LINK.test(text)

export const holdsKey = (text: string): boolean => holdsRecoveryCode(text) || holdsShareLink(text)

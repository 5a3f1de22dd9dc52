/**
 * Labels that keep one use of a key or digest apart from every other. Stored key checks and devices of other versions
 * rely on them: they never change.
 */
export const E2EE_KEYCHECK_LABEL = 'vellumate-keycheck'

/** The key id of the account's first generation, which has none of its own. */
export const LEGACY_KEY_ID = 'legacy'

/** The first versions that can let a new device in by comparing a code. */
export const E2EE_APPROVAL_MIN_VERSIONS = { desktop: '3.2.16', mobile: '3.0.16' } as const

/** How long a QR code that links a device is good for. */
export const QR_LINK_TTL_MS = 3 * 60_000

/** For actions that need a device which somebody has vouched for. */
export const E2EE_PASSWORD_ONLY_ERROR =
  'This device was unlocked with your account password only, which our servers could forge. Verify it with your recovery code or approve it from another device first.'

/** A comparison code as people read it aloud: "012 345". */
export function formatSasCode(code: string): string {
  return code.replace(/^(\d{3})(\d{3})$/, '$1 $2')
}

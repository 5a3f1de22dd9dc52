/**
 * Labels that keep one use of a key or digest apart from every other. Stored key checks and devices of other versions
 * rely on them: they never change.
 */
export const E2EE_KEYCHECK_LABEL = 'vellumate-keycheck'
export const E2EE_SAS_INFO = 'vellumate-sas-v1'
export const E2EE_SAS_COMMIT_LABEL = 'vellumate-sas-commit-v1'
export const HANDOFF_INFO = 'vellumate-handoff-v1'
export const QR_PROOF_LABEL = 'vellumate-qr-proof-v1'
export const QR_MATCH_LABEL = 'vellumate-qr-match-v1'
export const QR_WRAP_INFO = 'vellumate-qr-wrap-v1'
export const QR_ACCOUNT_LABEL = 'vellumate-qr-account-v1'

/** Two ways to link a device share the same collections: each finds its own documents by its tag. */
export const DEVICE_REQUEST_PROTOCOL = 'sas-v1'
export const QR_LINK_PROTOCOL = 'qr-v1'

/** The key id of the account's first generation, which has none of its own. */
export const LEGACY_KEY_ID = 'legacy'

/** The first versions that can let a new device in by comparing a code. */
export const E2EE_APPROVAL_MIN_VERSIONS = { desktop: '3.2.16', mobile: '3.0.16' } as const

/** How long a device's request for the key is good for. */
export const DEVICE_REQUEST_TTL_MS = 10 * 60_000

/** How long a QR code that links a device is good for. */
export const QR_LINK_TTL_MS = 3 * 60_000
export const QR_LINK_VERSION = '1'
export const QR_SECRET_BYTES = 32
export const QR_SESSION_ID_LENGTH = 22
/** The number that both screens show ("42") has two digits. */
export const QR_MATCH_MIN = 10
export const QR_MATCH_MAX = 99
/** How a key that was sealed for one QR code begins. */
export const QR_WRAP_PREFIX = 'qr:v1:'

/** For actions that need a device which somebody has vouched for. */
export const E2EE_PASSWORD_ONLY_ERROR =
  'This device was unlocked with your account password only, which our servers could forge. Verify it with your recovery code or approve it from another device first.'

/** A comparison code as people read it aloud: "012 345". */
export function formatSasCode(code: string): string {
  return code.replace(/^(\d{3})(\d{3})$/, '$1 $2')
}

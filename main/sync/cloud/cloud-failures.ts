import { CloudError } from './cloud.ts'

/** Failures that users meet, in words that help; all others keep the service's own text. */
const TEXTS: Record<string, string> = {
  'invalid-credential': 'That e-mail address and password don’t match.',
  'wrong-password': 'That e-mail address and password don’t match.',
  'user-not-found': 'That e-mail address and password don’t match.',
  'email-already-in-use': 'There is already an account with this e-mail address. Sign in instead.',
  'invalid-email': 'This isn’t a complete e-mail address.',
  'weak-password': 'Choose a password with at least 6 characters.',
  'missing-password': 'Enter your password.',
  'missing-email': 'Enter your e-mail address.',
  'too-many-requests': 'Too many tries. Wait a few minutes, then try again.',
  'user-disabled': 'This account has been disabled.',
  'user-token-expired': 'Your session has ended. Sign in again.',
  'requires-recent-login': 'Sign in again to change this.',
  'network-request-failed': 'The cloud can’t be reached. Check your connection and try again.',
  'account-exists-with-different-credential':
    'There is already an account with this e-mail address. Sign in the way you did before.',
}

export const unreachable = (cause?: unknown) =>
  new CloudError('unavailable', TEXTS['network-request-failed']!, { cause })

/** Codes of the identity service and of storage for "no answer came". */
const NO_ANSWER = new Set(['network-request-failed', 'retry-limit-exceeded', 'app-deleted'])

/** What the client library throws, as the rest of the program knows it. Errors of other kinds pass unchanged. */
export function asCloudError(error: unknown): Error {
  if (error instanceof CloudError) return error
  if (!(error instanceof Error)) return new CloudError('unknown', String(error))
  const { code: full } = error as { code?: unknown }
  if (typeof full !== 'string') return error
  const code = full.replace(/^(auth|storage|firestore)\//, '')
  if (NO_ANSWER.has(code)) return unreachable(error)
  return new CloudError(code, TEXTS[code] ?? error.message.replace(/^Firebase: /, ''), { cause: error })
}

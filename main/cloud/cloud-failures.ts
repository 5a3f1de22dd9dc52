import { CloudError } from './cloud.ts'

const NO_MATCH = "That email and password don't match."

/** Failures that users meet, in words that help; all others keep the service's own text. */
const TEXTS: Record<string, string> = {
  'invalid-credential': NO_MATCH,
  'invalid-login-credentials': NO_MATCH,
  'wrong-password': NO_MATCH,
  'user-not-found': 'No Vellumate account uses that email.',
  'email-already-in-use': 'An account already uses that email. Sign in instead.',
  'account-exists-with-different-credential': 'An account already uses that email. Sign in the way you did before.',
  'weak-password': 'Use a password with at least 6 characters.',
  'invalid-email': 'Check the email address.',
  unauthorized: 'The cloud refused this file.',
  'quota-exceeded': 'There is no space left in the cloud.',
  'network-request-failed': "You're offline. Check your connection and try again.",
  'too-many-requests': 'Too many tries. Wait a minute, then try again.',
  'requires-recent-login': 'For your security, sign out and back in, then try again.',
  'user-disabled': 'This account has been disabled.',
  'user-token-expired': 'Your session has ended. Sign in again.',
}

/** Why somebody who is signed in could not prove it, when only the password was asked for. */
export function asProofError(error: unknown): Error {
  const failure = asCloudError(error)
  if (failure.message !== NO_MATCH) return failure
  return new CloudError((failure as CloudError).code, "That isn't your current password.", { cause: error })
}

export const unreachable = (cause?: unknown) =>
  new CloudError('unavailable', TEXTS['network-request-failed']!, { cause })

/** Codes of the services for "no answer came". What the client library says of it is for programmers. */
const NO_ANSWER = new Set(['unavailable', 'network-request-failed', 'retry-limit-exceeded', 'app-deleted'])

/**
 * What the client library throws, as the rest of the program knows it. Errors of other kinds pass unchanged, such as those
 * that the program itself throws in a transaction.
 */
export function asCloudError(error: unknown): Error {
  if (error instanceof CloudError) return error
  if (!(error instanceof Error)) return new CloudError('unknown', String(error))
  const { code: full } = error as { code?: unknown }
  if (error.name !== 'FirebaseError' || typeof full !== 'string') return error
  const code = full.replace(/^(auth|storage|firestore)\//, '')
  if (NO_ANSWER.has(code)) return unreachable(error)
  return new CloudError(code, TEXTS[code] ?? error.message.replace(/^Firebase: /, ''), { cause: error })
}

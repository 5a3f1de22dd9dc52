import { TimeLimitError, withinLimit } from '../core/time-limit.ts'

/**
 * What a failed step of sync means: try again later, or leave this clip out. Writes that the account refuses have their
 * own file, `main/crypto/blocked-writes.ts`.
 */

/** A clip cannot be synced as it is, or its files can't be had here, for a lasting reason; the message is for the user. */
export class StorageSkippedError extends Error {
  override name = 'StorageSkippedError'
}

/** An upload failed in a way that may pass. */
export class StorageRetryableError extends Error {
  override name = 'StorageRetryableError'
  readonly code = 'unavailable'
  readonly original: unknown
  constructor(original: unknown) {
    super(`storage upload failed transiently: ${errorText(original)}`, { cause: original })
    this.original = original
  }
}

export class SyncTimeoutError extends Error {
  override name = 'SyncTimeoutError'
  readonly timedOut = true
  constructor(label: string, ms: number) {
    super(`${label} timed out after ${ms}ms`)
  }
}

const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** Without the service's prefix: "storage/unauthorized" reads "unauthorized". */
export function errorCode(error: unknown): string {
  const code = (error as { code?: unknown } | null | undefined)?.code
  return typeof code === 'string' ? code.slice(code.lastIndexOf('/') + 1) : ''
}

export const toStorageRetryableError = (error: unknown): StorageRetryableError =>
  error instanceof StorageRetryableError ? error : new StorageRetryableError(error)

export const isSyncTimeoutError = (error: unknown): boolean =>
  (error as { timedOut?: unknown } | null | undefined)?.timedOut === true

const TRANSIENT_CODES = new Set(['unavailable', 'deadline-exceeded', 'resource-exhausted'])
const TRANSIENT_TEXT =
  /network|fetch failed|ECONNRESET|EHOSTUNREACH|ETIMEDOUT|ENOTFOUND|ENETDOWN|offline|UNAVAILABLE|Failed to get document/i

/** The network or the service can't be reached for the moment. */
export const isTransientNetworkError = (error: unknown): boolean =>
  // Its text names files, which may be called anything.
  !(error instanceof StorageSkippedError) &&
  (TRANSIENT_CODES.has(errorCode(error)) || TRANSIENT_TEXT.test(errorText(error)))

/** What waits for a better connection instead of being given up. */
export const isConnectionLoss = (error: unknown): boolean => isTransientNetworkError(error) || isSyncTimeoutError(error)

/** Stops waiting after `ms`; the work itself goes on behind it. */
export async function withSyncTimeout<Answer>(work: Promise<Answer>, ms: number, label: string): Promise<Answer> {
  try {
    return await withinLimit(work, ms)
  } catch (error) {
    throw error instanceof TimeLimitError ? new SyncTimeoutError(label, ms) : error
  }
}

import {
  StorageRetryableError,
  StorageSkippedError,
  errorCode,
  isTransientNetworkError,
} from '../../cloud/sync-errors.ts'

/** "item": only this clip's problem. "definitive": no upload will work for a while. */
type UploadFailure = 'item' | 'retryable' | 'definitive'

const REOPENS_AFTER_MS = 10 * 60_000

const DEFINITIVE_CODES = new Set([
  'unauthorized',
  'quota-exceeded',
  'bucket-not-found',
  'project-not-found',
  'no-default-bucket',
  'invalid-default-bucket',
])
const RETRYABLE_CODES = new Set([
  'retry-limit-exceeded',
  'unauthenticated', // Mostly a stale sign-in after sleep, which a fresh token cures.
  'canceled',
  'server-file-wrong-size',
  'internal-error',
])
const RETRYABLE_TEXT = /timed? ?out|socket hang up|\b(?:HTTP|status)\s*:?\s*5\d\d\b/i

function httpStatus(error: unknown): number | null {
  const { status, status_, customData } = (error ?? {}) as Record<string, unknown>
  const inner = (customData as { status?: unknown } | null | undefined)?.status
  for (const value of [status, status_, inner]) {
    const number = typeof value === 'string' && value.trim() ? Number(value) : value
    if (typeof number === 'number' && Number.isFinite(number) && number > 0) return number
  }
  return null
}

export function classifyStorageUploadError(error: unknown): UploadFailure {
  if (error instanceof StorageSkippedError) return 'item'
  if (error instanceof StorageRetryableError) return 'retryable'
  const code = errorCode(error)
  if (DEFINITIVE_CODES.has(code)) return 'definitive'
  if (RETRYABLE_CODES.has(code)) return 'retryable'
  const status = httpStatus(error) ?? 0
  if (status >= 500 || status === 408 || status === 429) return 'retryable'
  if (status === 402) return 'definitive'
  if (isTransientNetworkError(error)) return 'retryable'
  return RETRYABLE_TEXT.test(error instanceof Error ? error.message : String(error)) ? 'retryable' : 'item'
}

/** Spares large uploads for a while after a failure that every one of them would meet. */
export class StorageGate {
  #closedAt: number | null = null

  isUnavailable(now = Date.now()): boolean {
    if (this.#closedAt !== null && now - this.#closedAt >= REOPENS_AFTER_MS) this.#closedAt = null
    return this.#closedAt !== null
  }

  reset(): void {
    this.#closedAt = null
  }

  recordFailure(error: unknown, now = Date.now()): UploadFailure {
    const failure = classifyStorageUploadError(error)
    if (failure === 'definitive') this.#closedAt = now
    return failure
  }
}

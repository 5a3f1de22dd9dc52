import { FUNCTIONS_URL, isBackendConfigured } from './configuration.ts'

/** Longer than the backend lets a function run. */
const LIMIT_MS = 70_000

/** A function's refusal, with the backend's text for the user. */
export class BackendError extends Error {
  override name = 'BackendError'

  /** `code` is a word such as "permission-denied" or "not-configured". */
  constructor(
    readonly code: string,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

/** What the account's session does for requests to the backend. */
interface BackendSession {
  /** Null while signed out. */
  token(): Promise<string | null>
  /** A document of the cloud; null when there is none. */
  read(path: string): Promise<Record<string, unknown> | null>
}

let session: BackendSession | null = null

/** In whose name the backend is asked from now on. */
export function setBackendSession(next: BackendSession): void {
  session = next
}

/** Null also while the cloud has not been started: without an account nothing is worth starting it. */
export async function readBackendDocument(path: string): Promise<Record<string, unknown> | null> {
  return session ? session.read(path) : null
}

/** Rejects while it cannot be told, as without a connection. */
export const isSignedIn = async (): Promise<boolean> => Boolean(await session?.token())

interface Reply {
  result?: unknown
  data?: unknown
  error?: { status?: string; message?: string }
}

/** Calls one of the backend's functions, in the account's name, and returns its result. */
export async function callBackend<Answer = unknown>(name: string, data: unknown = null): Promise<Answer> {
  if (!isBackendConfigured) throw new BackendError('not-configured', 'Vellumate’s cloud is not set up in this version.')
  return callFunction(`${FUNCTIONS_URL}/${name}`, session ? await session.token() : null, data)
}

/** Calls one without saying whose computer this is, for what the settings promise to send without the account. */
export const callAnonymously = <Answer = unknown>(name: string, data: unknown = null): Promise<Answer> =>
  callFunction(`${FUNCTIONS_URL}/${name}`, null, data)

/** Without an answer it fails as "unavailable". */
export async function callFunction<Answer>(url: string, token: string | null, data: unknown): Promise<Answer> {
  const response = await fetch(url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
    body: JSON.stringify({ data }),
    signal: AbortSignal.timeout(LIMIT_MS),
  }).catch((error: unknown) => {
    throw new BackendError('unavailable', 'The cloud can’t be reached. Check your connection and try again.', {
      cause: error,
    })
  })
  const reply = ((await response.json().catch(() => null)) ?? {}) as Reply
  if (reply.error || !response.ok) {
    const { status = 'internal', message } = reply.error ?? {}
    throw new BackendError(
      status.toLowerCase().replaceAll('_', '-'),
      message || `The cloud answered ${response.status}.`,
    )
  }
  return (reply.result ?? reply.data) as Answer
}

import type { StoredSignIn } from '../../core/stored-sign-in.ts'
import type { SecretsState } from '../../../platform/secrets.ts'
import type { Cloud } from '../../cloud/cloud.ts'
import { errorCode } from '../../cloud/sync-errors.ts'

const DEFAULT_TOKEN_LIFETIME_SECONDS = 3600
const REFRESH_EARLY_MS = 10 * 60_000
const MIN_REFRESH_DELAY_MS = 30_000
export const AUTH_REFRESH_RETRY_MS = 60_000
const ANSWER_LIMIT_MS = 30_000

/** When to refresh next; null when there is nothing to refresh. */
export interface RestoreOutcome {
  nextRefreshMs: number | null
  restored: boolean
  /** Why only the user can sign in again, in words for the user. */
  ended?: string
}
/** Why a stored credential cannot be read, by how the keyring is. */
const CLOSED: Record<SecretsState, string> = {
  locked: 'Unlock your keyring, or sign in again.',
  missing: 'Start your system’s keyring, or sign in again.',
  open: 'Sign in again: your keyring no longer has the key that kept you signed in.',
}
const WAS_CLOSED = 'Sign in again: your keyring was not open, so it could not keep you signed in.'
/** Why none was stored. */
const NOT_KEPT: Record<SecretsState, string> = {
  locked: WAS_CLOSED,
  missing: 'Sign in again: your system has no keyring that could keep you signed in.',
  open: WAS_CLOSED,
}

const NO_SESSION: RestoreOutcome = { nextRefreshMs: null, restored: false }
export const RETRY_SESSION: RestoreOutcome = { nextRefreshMs: AUTH_REFRESH_RETRY_MS, restored: false }

/** The lifetime comes as a number or its text; what makes no sense counts as an hour. */
export function authRefreshDelay(expiresInSeconds?: unknown): number {
  const given = Number(expiresInSeconds)
  const seconds = Number.isFinite(given) && given > 0 ? given : DEFAULT_TOKEN_LIFETIME_SECONDS
  return Math.max(MIN_REFRESH_DELAY_MS, seconds * 1000 - REFRESH_EARLY_MS)
}

function end(stored: StoredSignIn, ended: string): RestoreOutcome {
  stored.clearStoredAuth(ended)
  return { ...NO_SESSION, ended }
}

interface TokenAnswer {
  id_token?: string
  refresh_token?: string
  user_id?: string
  expires_in?: unknown
}

/** Tokens say themselves how long they live. */
function lifetimeOf(idToken: string): number | undefined {
  try {
    const claims = JSON.parse(Buffer.from(idToken.split('.')[1] ?? '', 'base64url').toString()) as Record<
      string,
      number
    >
    return claims.exp! - claims.iat!
  } catch {
    return undefined
  }
}

/**
 * Renews the session, by the signed-in user where there is one, else by the stored credential. What happens to the
 * stored sign-in meanwhile is newer than the answer, which then counts for nothing.
 */
export async function restoreSessionFromRefreshToken(
  { identity }: Cloud,
  stored: StoredSignIn,
  tokenUrl: string,
  apiKey: string,
): Promise<RestoreOutcome> {
  if (identity.user) {
    try {
      const idToken = await identity.idToken({ refresh: true })
      return { nextRefreshMs: authRefreshDelay(lifetimeOf(idToken)), restored: true }
    } catch (error) {
      if (errorCode(error) === 'unavailable') return RETRY_SESSION
      // Whether the session is over is said by the answer to the stored credential.
    }
  }
  // First: that may open it.
  const keyring = await stored.keyring()
  const auth = stored.getStoredAuth()
  if (!auth || !apiKey) return NO_SESSION
  if (!auth.refreshToken) {
    if (stored.isLocked()) return { ...NO_SESSION, ended: CLOSED[keyring] }
    return end(stored, NOT_KEPT[keyring])
  }
  const isSuperseded = () => stored.getStoredAuth()?.refreshToken !== auth.refreshToken

  let response: Response
  try {
    response = await fetch(`${tokenUrl}?key=${encodeURIComponent(apiKey)}`, {
      method: 'POST',
      body: new URLSearchParams({ grant_type: 'refresh_token', refresh_token: auth.refreshToken }),
      signal: AbortSignal.timeout(ANSWER_LIMIT_MS),
    })
  } catch (error) {
    console.warn('[auth] STS refresh network error:', (error as Error).message)
    return RETRY_SESSION
  }
  if (isSuperseded()) return NO_SESSION
  if (response.status === 400 || response.status === 401) return end(stored, 'Your session has ended. Sign in again.')
  const answer = (response.ok && ((await response.json().catch(() => null)) as TokenAnswer | null)) || {}
  const { id_token: idToken, refresh_token: refreshToken = auth.refreshToken, expires_in: expiresIn } = answer
  if (!idToken) return RETRY_SESSION
  if (isSuperseded()) return NO_SESSION

  const uid = answer.user_id || auth.uid
  const expiresAt = Date.now() + (lifetimeOf(idToken) ?? 0) * 1000
  stored.setStoredAuth({ uid, email: auth.email, refreshToken })
  await identity.adopt({ uid, email: auth.email, refreshToken, idToken, expiresAt })
  // Signed out while the library took the user over.
  if (!stored.getStoredAuth()) await identity.signOut()
  return { nextRefreshMs: authRefreshDelay(expiresIn), restored: true }
}

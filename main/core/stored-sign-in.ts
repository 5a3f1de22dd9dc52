import type { Secrets, SecretsState } from '../../platform/secrets.ts'
import { PersistedStore } from './persisted-store.ts'
import { isUnsealed, sealCredential, unsealCredential } from './sealed-credentials.ts'

/** Who is signed in, and the credential that signs in again at the next start. */
export interface StoredAuth {
  uid: string
  /** May be empty. */
  email: string
  /** Empty when the system's secret storage could not keep it: the user has to sign in again. */
  refreshToken: string
}

export interface StoredSignIn {
  /** A credential is there, but the system's secret storage does not open it at the moment. */
  isLocked(): boolean
  /** How the system's secret storage is now; asks the user nothing. */
  keyring(): Promise<SecretsState>
  getStoredAuth(): StoredAuth | null
  setStoredAuth(auth: StoredAuth): void
  /** `reason` tells the user why the account has to be signed in again, also at later starts. */
  clearStoredAuth(reason?: string): void
  getEndReason(): string | null
}

const store = new PersistedStore<{ auth: Partial<StoredAuth> | null; ended: string | null }>('sync-auth', {
  auth: null,
  ended: null,
})
const sessionStore = new PersistedStore<{ auth: Record<string, unknown> }>('sync-auth-persist', { auth: {} })

/** Whether an account is kept here, without asking the secret storage whether it can be opened. */
export const isAccountKept = () => store.read().auth !== null || Object.keys(sessionStore.read().auth).length > 0

export function createStoredSignIn(secrets: Secrets): StoredSignIn {
  /** What was set in this run: it holds the token also when that cannot be written. */
  let current: StoredAuth | null = null

  const write = ({ uid, email, refreshToken }: StoredAuth) => {
    const sealed = refreshToken && sealCredential(secrets, refreshToken)
    store.update({ auth: { uid, email, ...(sealed && { refreshToken: sealed }) }, ended: null })
  }

  return {
    isLocked() {
      const token = store.read().auth?.refreshToken
      return !current && !!token && unsealCredential(secrets, token) === null
    },
    keyring: () => secrets.open(),
    getStoredAuth() {
      if (current) return { ...current }
      const { auth } = store.read()
      if (typeof auth?.uid !== 'string') return null
      const { uid, email = '', refreshToken = '' } = auth
      const token = unsealCredential(secrets, refreshToken)
      const signIn = { uid, email, refreshToken: token ?? '' }
      // Not kept while the storage is locked: it can open later in this run.
      if (token !== null) current = signIn
      if (refreshToken && isUnsealed(refreshToken)) {
        try {
          write(signIn)
        } catch (error) {
          console.warn('[auth] a credential stays unsealed until the sign-in is next written:', error)
        }
      }
      return { ...signIn }
    },
    setStoredAuth(auth) {
      current = { ...auth }
      write(auth)
    },
    clearStoredAuth(reason) {
      current = null
      store.update({ auth: null, ended: reason ?? null })
    },
    getEndReason: () => store.read().ended,
  }
}

/** What the cloud's client library keeps of its session, sealed like the credential above and for the same reasons. */
export function createKeptSession(secrets: Secrets) {
  /** What was set in this run: it is all there is when it cannot be written. */
  const current = new Map<string, unknown>()
  const write = (key: string, value: string | null) => {
    const { [key]: _, ...others } = sessionStore.read().auth
    try {
      sessionStore.update({ auth: value === null ? others : { ...others, [key]: value } })
    } catch (error) {
      console.warn('[auth] the session lasts only until the program ends:', error)
    }
  }
  return {
    get(key: string): unknown {
      if (current.has(key)) return current.get(key)
      const kept = sessionStore.read().auth[key] ?? null
      // An early version left the values as they were.
      if (typeof kept !== 'string' || isUnsealed(kept)) return kept
      const text = unsealCredential(secrets, kept)
      return text === null ? null : (JSON.parse(text) as unknown)
    },
    set(key: string, value: unknown): void {
      current.set(key, value)
      write(key, sealCredential(secrets, JSON.stringify(value)))
    },
    remove(key: string): void {
      current.delete(key)
      write(key, null)
    },
  }
}

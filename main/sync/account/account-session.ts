import { SIGNED_OUT_STATE } from '../../../packages/shared/sync-records.ts'
import { setBackendSession } from '../../core/backend-functions.ts'
import { CLOUD_STAND_IN, FIREBASE_CONFIG, sessionTokenUrl } from '../../core/configuration.ts'
import { openKeyringForAccount } from '../../core/keyring.ts'
import { getSettings } from '../../core/settings-store.ts'
import { shownText } from '../../core/shown-text.ts'
import { createKeptSession, createStoredSignIn, isAccountKept } from '../../core/stored-sign-in.ts'
import { clearBackfill } from '../../core/sync-progress.ts'
import { createDeviceHeartbeat, ensureProfileDoc, watchAccount } from './account-documents.ts'
import type { Cloud, CloudIdentity, CloudUser, Unsubscribe } from '../../cloud/cloud.ts'
import { createCloud } from '../../cloud/create-cloud.ts'
import {
  AUTH_REFRESH_RETRY_MS,
  authRefreshDelay,
  restoreSessionFromRefreshToken,
  RETRY_SESSION,
  type RestoreOutcome,
} from './session-restore.ts'
import type { SyncContext } from '../sync-context.ts'
import type { AccountSession } from '../../cloud/account.ts'

type SessionContext = Pick<SyncContext, 'secrets' | 'published' | 'encryption' | 'engine' | 'callbacks'>

const profileOf = ({ uid: userId, email, photoURL, displayName, hasPassword: hasPasswordAuth }: CloudUser) => ({
  userId,
  email,
  photoURL,
  displayName,
  hasPasswordAuth,
})

const BACKEND = { configuration: FIREBASE_CONFIG, standIn: CLOUD_STAND_IN }

/** Signs in and out, and keeps the account signed in over restarts, sleep and lapsed tokens. */
export function createAccountSession(context: SessionContext, { configuration, standIn } = BACKEND): AccountSession {
  const { secrets, published } = context
  const stored = createStoredSignIn(secrets)
  const heartbeat = createDeviceHeartbeat(() => void refreshRestoredSession())

  let starting: Promise<Cloud> | null = null
  let cloud: Cloud | null = null
  let user: CloudUser | null = null
  /** Raised by every change of who is signed in: what began before one leaves the outcome to it. */
  let authChanges = 0
  let refreshing: Promise<void> | null = null
  let refreshTimer: NodeJS.Timeout | undefined
  let lastRestoredAt = -Infinity
  let signingIn: Promise<void> | null = null
  let stopWatching: Unsubscribe = () => {}

  function ensureFirebase(): Promise<Cloud> {
    starting ??= start().catch((error: unknown) => {
      starting = null
      throw error
    })
    return starting
  }

  async function start(): Promise<Cloud> {
    const started = await createCloud({ configuration, standIn, kept: createKeptSession(secrets) })
    setBackendSession({
      token: async () => (started.identity.user ? started.identity.idToken() : null),
      read: async (path) => (await started.documents.read(path))?.fields ?? null,
    })
    cloud = started
    // The library forgets its user when the service has a fault at that moment; the stored credential does not.
    const outcome = started.identity.user ? null : await restore(started)
    started.identity.onRefreshToken(keepSignIn)
    started.identity.onUser(onAuthChange)
    if (outcome) follow(outcome)
    return started
  }

  async function restore(from: Cloud): Promise<RestoreOutcome> {
    try {
      return await restoreSessionFromRefreshToken(from, stored, sessionTokenUrl(standIn), configuration.apiKey)
    } catch (error) {
      console.warn('[auth] session restore failed:', (error as Error).message)
      return RETRY_SESSION
    }
  }

  function follow({ ended, nextRefreshMs, restored }: RestoreOutcome): void {
    if (restored) lastRestoredAt = performance.now()
    if (ended) {
      if (!stored.getStoredAuth()) context.encryption.bindKeyTo(null)
      published.emitState({ status: 'error', error: ended })
    }
    if (nextRefreshMs !== null) scheduleAuthRefresh(nextRefreshMs)
  }

  function refreshRestoredSession(): Promise<void> {
    refreshing ??= refresh().finally(() => (refreshing = null))
    return refreshing
  }

  async function refresh(): Promise<void> {
    if (!cloud) return
    const before = authChanges
    const outcome = await restore(cloud)
    // Its listeners may have ended for want of a valid token.
    if (outcome.restored && user && authChanges === before) resume(user)
    follow(outcome)
  }

  function scheduleAuthRefresh(delayMs: number): void {
    clearTimeout(refreshTimer)
    if (stored.getStoredAuth()?.refreshToken)
      refreshTimer = setTimeout(() => void refreshRestoredSession(), delayMs).unref()
  }

  function keepSignIn(refreshToken: string): void {
    const { uid, email } = cloud!.identity.user!
    const before = stored.getStoredAuth()
    try {
      stored.setStoredAuth({ uid, email: email || (before?.uid === uid ? before.email : ''), refreshToken })
    } catch (error) {
      console.warn('[auth] the sign-in lasts only until the program ends:', (error as Error).message)
    }
  }

  function onAuthChange(next: CloudUser | null): void {
    if (next && next.uid === user?.uid) {
      user = next
      return published.emitState(profileOf(next))
    }
    authChanges++
    const kept = stored.getStoredAuth()
    const isLapsed = !next && !!kept?.refreshToken
    // Before anything else sees the new user: nothing may be sealed with the key of another account. The key of a
    // session that is about to be restored stays.
    context.encryption.bindKeyTo(next?.uid ?? (isLapsed ? kept.uid : null))
    if (user && next && user.uid !== next.uid) context.engine.disable()
    user = next
    stopWatching()
    if (next) {
      published.emitState({ ...profileOf(next), status: 'synced', error: null })
      scheduleAuthRefresh(authRefreshDelay())
      resume(next)
      return
    }
    stopWatching = () => {}
    // Whether the session has ended is asked at once, but not in a loop.
    if (isLapsed) scheduleAuthRefresh(Math.max(0, AUTH_REFRESH_RETRY_MS - (performance.now() - lastRestoredAt)))
    else clearTimeout(refreshTimer)
    const { userId, email, photoURL, displayName, status, hasPasswordAuth, isAdmin, syncedClipCount } = SIGNED_OUT_STATE
    published.emitState({ userId, email, photoURL, displayName, status, hasPasswordAuth, isAdmin, syncedClipCount })
    context.engine.disable()
  }

  /** Follows the account, and starts sync where it is wanted. */
  function resume({ uid }: CloudUser): void {
    stopWatching()
    stopWatching = watchAccount(cloud!, uid, published, () => context.callbacks().accountRead())
    if (getSettings().cloudSyncEnabled) void context.engine.enable()
    else context.encryption.recallEncryption(uid)
  }

  const registerDevice = async (userId: string) => {
    if (cloud) await heartbeat.beat(cloud, userId)
  }

  /** A second click while one runs does nothing more. */
  function signInBy(
    failure: string,
    sessionPassword: string | null,
    prove: (identity: CloudIdentity) => Promise<CloudUser>,
    welcome: (user: CloudUser, cloud: Cloud) => Promise<void>,
  ): Promise<void> {
    const run = async () => {
      try {
        await openKeyringForAccount(secrets, { isSigningIn: true })
        const started = await ensureFirebase()
        published.emitState({ status: 'syncing', error: null })
        const signedIn = await prove(started.identity)
        session.sessionPassword = sessionPassword
        await welcome(signedIn, started)
        // What the start of sync had to say, such as a locked key, stays to be read.
        if (published.get().status !== 'error') published.emitState({ status: 'synced', email: signedIn.email })
      } catch (error) {
        published.emitState({ status: 'error', error: shownText(error, failure) })
        throw error
      }
    }
    signingIn ??= run().finally(() => (signingIn = null))
    return signingIn
  }

  async function welcomeByPassword(signedIn: CloudUser, password: string): Promise<void> {
    const { encryption, engine } = context
    await registerDevice(signedIn.uid)
    if ((await encryption.unlockPasswordWrapper(signedIn.uid, password)) && getSettings().cloudSyncEnabled) {
      await engine.enable()
      // That may have been the end of a start that began without the key.
      if (!published.get().enabled) await engine.enable()
    }
    void encryption.ensurePasswordWrapper(signedIn.uid)
  }

  async function welcomeByProvider(signedIn: CloudUser, started: Cloud): Promise<void> {
    await ensureProfileDoc(started, signedIn, false)
    await registerDevice(signedIn.uid)
    await context.engine.enable()
  }

  const session: AccountSession = {
    get cloud() {
      return cloud
    },
    get user() {
      return user
    },
    sessionPassword: null,
    ensureFirebase,
    async restoreAccount() {
      if (starting || isAccountKept()) return ensureFirebase()
      const reason = stored.getEndReason()
      if (reason) published.emitState({ status: 'error', error: reason })
      return null
    },
    refreshRestoredSession,
    registerDevice,
    signIn: (email, password) =>
      signInBy(
        'Sign in failed',
        password,
        (identity) => identity.signIn(email, password),
        (signedIn) => welcomeByPassword(signedIn, password),
      ),
    signUp: (email, password) =>
      signInBy(
        'Sign up failed',
        password,
        (identity) => identity.signUp(email, password),
        async (signedIn, started) => {
          await ensureProfileDoc(started, { ...signedIn, displayName: email.split('@')[0]! }, true)
          await registerDevice(signedIn.uid)
        },
      ),
    signInWithGoogle: (idToken, accessToken) =>
      signInBy(
        'Google sign-in failed',
        null,
        (identity) => identity.signInWithGoogle(idToken, accessToken),
        welcomeByProvider,
      ),
    signInWithApple: (idToken, rawNonce) =>
      signInBy(
        'Apple sign-in failed',
        null,
        (identity) => identity.signInWithApple(idToken, rawNonce),
        welcomeByProvider,
      ),
    async signOut() {
      await signingIn?.catch(() => {})
      const started = await ensureFirebase()
      const { encryption, engine } = context
      encryption.clearE2eeLoadRetry()
      encryption.resetKeystoreRetries()
      engine.forgetAccount()
      heartbeat.reset()
      // Refused listeners would look like an account that needs help.
      engine.stopListening()
      await started.identity.signOut()
      session.sessionPassword = null
      encryption.forgetAccount()
      stored.clearStoredAuth()
      clearTimeout(refreshTimer)
      clearBackfill()
      published.emitState({ ...SIGNED_OUT_STATE, e2eePasswordOnly: undefined })
    },
  }
  return session
}

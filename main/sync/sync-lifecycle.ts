import { clearPullCursor, isBackfillDone } from '../core/sync-progress.ts'
import { getSettings } from '../core/settings-store.ts'
import { shownText } from '../core/shown-text.ts'
import { isBlockedWriteError } from '../crypto/blocked-writes.ts'
import type { Cloud, Unsubscribe } from '../cloud/cloud.ts'
import { watchConnection } from '../cloud/connection-watch.ts'
import { noteSignOut, takeOverLibrary } from './account/last-account.ts'
import type { EngineSteps, Listening, SyncContext } from './sync-context.ts'
import type { SyncEngine } from './sync-engine.ts'
import { isTransientNetworkError } from '../cloud/sync-errors.ts'

/** A refused start may need a fresh sign-in, which is asked for at most this often. */
const RECOVERY_WINDOW_MS = 60_000

/** Another device was quicker: its key has to be unlocked here, which is no failure. */
const SET_UP_ELSEWHERE = /already set up|already in progress|enabled by another device/i

export type SyncLifecycle = Pick<EngineSteps, 'enable' | 'disable' | 'stopListening' | 'forgetAccount'> &
  Pick<SyncEngine, 'resync' | 'connectivityRestored'>

/** When sync runs: from switching it on, over sleep and lost connections, to switching it off. */
export function createSyncLifecycle(context: SyncContext): SyncLifecycle {
  const { published, session, encryption } = context
  let enabling: Promise<void> | null = null
  let listening: Listening | null = null
  const ends: Unsubscribe[] = []
  let recoverableAgainAt = 0
  let stops = 0
  /** What `stops` was when the start under way began. */
  let stopsBefore = 0
  let isBeginning = false
  let isToBeginAgain = false
  let endConnectionWatch: Unsubscribe = () => {}

  const isSignedIn = (userId: string) => session.user?.uid === userId

  function stopListening(): void {
    listening = null
    for (const end of ends.splice(0)) end()
    encryption.stopListeningDeviceRequests()
    published.emitState({ pendingDeviceApprovals: [], deviceRequestFlood: false })
    encryption.stopLockedHandoffWatch()
    context.pending.stopPendingFlushLoop()
  }

  /** Follows everything that the account shares. What was followed before is let go of first. */
  function attach(userId: string, cloud: Cloud): void {
    stopListening()
    const current: Listening = { userId, cloud, isCurrent: () => listening === current && isSignedIn(userId) }
    listening = current
    const { pull, handoff, collections, memberships, snippets, captureRules } = context
    for (const part of [pull, handoff, collections, memberships, snippets, captureRules])
      ends.push(part.startListening(current))
    encryption.startListeningDeviceRequests(userId)
  }

  async function uploadHistory(userId: string): Promise<void> {
    await context.historyUpload.backfillLocalHistory(userId)
    await context.historyUpload.catchUpLocalHistory(userId)
  }

  /** Resolves to whether sync may run, as far as encryption goes; what the user should know is published. */
  async function isEncryptionReady(userId: string): Promise<boolean> {
    const loaded = await encryption.loadE2ee()
    if (loaded !== 'off') return loaded === 'unlocked'
    if (await encryption.isE2eeOptedOut(userId)) return true
    try {
      await encryption.setupE2ee()
      return true
    } catch (error) {
      const message = shownText(error, 'Could not enable encrypted sync')
      if (SET_UP_ELSEWHERE.test(message)) {
        const again = await encryption.loadE2ee()
        if (again !== 'off') return again === 'unlocked'
        // It may still be at it: its key document tells at the next start.
        encryption.scheduleE2eeLoadRetry(userId)
      } else if (isTransientNetworkError(error)) throw error
      published.emitState({ status: 'error', error: message })
      return false
    }
  }

  async function enableInner(): Promise<void> {
    const cloud = await session.restoreAccount()
    const { user } = session
    if (!cloud || !user) return published.emitState({ status: 'error', error: 'Sign in to enable cloud sync' })
    const { uid } = user
    // Switched off meanwhile, it stays off.
    const isStillWanted = () => isSignedIn(uid) && stops === stopsBefore
    if (!isStillWanted()) return
    void session.registerDevice(uid)
    followConnection(uid, cloud)
    if (!(await isEncryptionReady(uid)) || !isStillWanted()) return
    if (await takeOverLibrary(context.library, user)) await context.historyWipe.sendAllAgain(uid)
    if (!isStillWanted()) return

    attach(uid, cloud)
    published.emitState({ enabled: true, error: null })
    context.pending.startPendingFlushLoop()
    void uploadHistory(uid)
    if (context.held.key)
      encryption
        .encryptExistingPlaintextCloud(uid)
        .catch((error: Error) => console.warn('[sync] cloud privacy envelope backfill failed:', error.message))
  }

  /** A start that failed for a passing reason is tried again by itself. */
  function reportEnableFailure(error: unknown): void {
    console.warn('[sync] enable failed:', shownText(error, String(error)))
    const uid = session.user?.uid
    if (isTransientNetworkError(error)) {
      published.emitState({ status: 'offline', error: null })
      if (uid) encryption.scheduleE2eeLoadRetry(uid)
    } else if (uid && isBlockedWriteError(error)) {
      published.emitState({
        status: 'error',
        error: "Couldn't reach your account just now. Retrying automatically.",
      })
      const retry = () => {
        if (isSignedIn(uid)) encryption.scheduleE2eeLoadRetry(uid)
      }
      if (Date.now() < recoverableAgainAt) return retry()
      recoverableAgainAt = Date.now() + RECOVERY_WINDOW_MS
      void session.refreshRestoredSession().then(retry)
    } else published.emitState({ status: 'error', error: shownText(error, 'Could not start sync') })
  }

  function enable(): Promise<void> {
    context.storageGate.reset()
    if (enabling && stops !== stopsBefore) {
      // That start comes to nothing, having been switched off: another one follows it.
      const wanted = stops
      return enabling.then(() => (stops === wanted ? enable() : undefined))
    }
    stopsBefore = stops
    enabling ??= enableInner()
      .catch(reportEnableFailure)
      .finally(() => (enabling = null))
    return enabling
  }

  function disable(): void {
    stops++
    endConnectionWatch()
    encryption.clearE2eeLoadRetry()
    stopListening()
    published.emitState({ enabled: false, status: session.user ? 'synced' : 'offline', error: null })
  }

  async function resync(): Promise<void> {
    const { user, cloud } = session
    if (!user || !cloud) return
    if (!published.get().enabled) return enable()
    const loaded = await encryption.loadE2ee()
    if (loaded === 'unknown' || (loaded === 'locked' && published.get().e2eeBlocked)) return
    if (loaded === 'locked')
      return published.emitState({
        status: 'error',
        e2ee: 'locked',
        error:
          'Encryption is locked on this computer. Keep Vellumate open on another unlocked device, or enter your recovery code in Settings, then re-sync.',
      })
    if (!isSignedIn(user.uid) || !published.get().enabled) return
    clearPullCursor(user.uid)
    attach(user.uid, cloud)
    context.pending.startPendingFlushLoop()
    void uploadHistory(user.uid)
  }

  async function begin(userId: string, cloud: Cloud): Promise<void> {
    const isKeyUnread = isLockedForWantOfFile()
    if (encryption.isE2eeLoadRetryScheduled() || isKeyUnread || enabling) {
      encryption.clearE2eeLoadRetry()
      if (isKeyUnread) encryption.resetKeystoreRetries()
      await cloud.reconnect()
      await session.refreshRestoredSession()
      if (isSignedIn(userId) && getSettings().cloudSyncEnabled) await enable()
    } else if (published.get().enabled) {
      stopListening()
      await cloud.reconnect()
      void session.refreshRestoredSession().then(() => void (isSignedIn(userId) && session.registerDevice(userId)))
      if (!isSignedIn(userId) || !published.get().enabled || listening) return
      attach(userId, cloud)
      context.pending.startPendingFlushLoop()
      if (isBackfillDone(userId)) void context.historyUpload.catchUpLocalHistory(userId)
    }
  }

  /** The key's file could not be read, perhaps only because the user was not there to unlock the system's storage. */
  function isLockedForWantOfFile(): boolean {
    const { e2ee, e2eeBlocked } = published.get()
    return e2ee === 'locked' && !e2eeBlocked && !context.held.key && encryption.getLocalSyncKeyReadError() !== null
  }

  /** The earlier connection may look alive and carry nothing, or wait for minutes: begins with a new one. */
  async function beginAnew(): Promise<void> {
    const { user, cloud } = session
    if (!user || !cloud) return
    if (isBeginning) {
      // What that run waits for may never come: it fails now, and is followed by another.
      isToBeginAgain = true
      return cloud.reconnect()
    }
    isBeginning = true
    do {
      isToBeginAgain = false
      await begin(user.uid, cloud).catch(reportEnableFailure)
    } while (isToBeginAgain)
    isBeginning = false
  }

  /** For as long as the user wants sync, also while its start still fails. */
  function followConnection(userId: string, cloud: Cloud): void {
    endConnectionWatch()
    endConnectionWatch = watchConnection(userId, cloud, {
      lost() {
        if (published.get().enabled) published.emitState({ status: 'offline', error: null })
      },
      back() {
        context.pull.connectionIsBack()
        if (encryption.isE2eeLoadRetryScheduled()) void enable()
        else context.pending.tick()
      },
    })
  }

  function connectivityRestored(): void {
    encryption.flushPendingSeal()
    // A sign-in that lapsed, or could not be unsealed at the start, may be back now.
    if (session.user) void beginAnew()
    else void session.refreshRestoredSession()
  }

  return {
    enable,
    disable,
    stopListening,
    resync,
    connectivityRestored,
    forgetAccount() {
      endConnectionWatch()
      if (session.user) noteSignOut(context.library, session.user.uid)
      recoverableAgainAt = 0
      context.blockedWritesUntil = 0
      context.historyUpload.forgetAccount()
      context.pending.forgetAccount()
    },
  }
}

/**
 * Whether this device may sync, decided at every start: readable ("off"), sealed ("unlocked"), or not at all. "Locked"
 * lacks the key and asks for it. "Blocked" has found the account's key document changed in a way that this device does
 * not trust: it never falls back to readable clips, and goes on by itself once the account is as it was.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { E2EE_APPROVAL_MIN_VERSIONS } from '../../packages/shared/device-linking.ts'
import type { IpcResult } from '../../packages/shared/vellumate-api.ts'
import type { CloudDocuments, Unsubscribe } from '../cloud/cloud.ts'
import { isTransientNetworkError } from '../cloud/sync-errors.ts'
import { E2eeLockedWriteError, isBlockedWriteError } from './blocked-writes.ts'
import { shownText } from '../core/shown-text.ts'
import {
  type CryptoContext,
  ensureSignedIn,
  forgetEncryption,
  isSignedIn,
  letGoOfKey,
  signedIn,
  setE2eeEnabled,
  startSync,
} from './crypto-context.ts'
import { recordE2eeEventOnce } from './diagnostics.ts'
import type { E2eeLoad } from './encryption.ts'
import { normalizeE2eeKeyId } from './envelopes.ts'
import { acceptKeyCandidate, ownKeyForKeywrap, trustFor, tryOwnKey, tryPassword } from './key-gate.ts'
import { type Keywrap, keywrapPath } from './keywrap.ts'
import { judgeKeptRecoveryCode, showArchivedRecoveryCode } from './recovery-code-clip.ts'
import { finishUnconfirmedSetup } from './set-up.ts'
import {
  type E2eeBlockReason,
  type E2eeTrustVerdict,
  e2eeBlockWarning,
  evaluateE2eeTrust,
  observeKeywrap,
} from './trust.ts'

const LOAD_RETRY_BASE_MS = 5000
const LOAD_RETRY_MAX_MS = 5 * 60_000
/** A key file that cannot be read yet, such as while the system's secret storage is locked, gets so many more starts. */
const KEYSTORE_RETRY_LIMIT = 3
/** After a refused write the others wait, instead of being refused one by one. */
const BLOCKED_WRITE_RETRY_MS = 60_000
/** Right after a start the restored sign-in may not have reached the cloud yet. */
const KEYWRAP_READ_RETRY_MS = 400

const OFFLINE = "You're offline — couldn't confirm this account's encryption. Retrying automatically."
const KEY_FILE_UNREADABLE =
  "Couldn't read this computer's saved encryption key yet. Retrying automatically — if this keeps happening, enter your recovery code in Settings."
const { desktop, mobile } = E2EE_APPROVAL_MIN_VERSIONS
export const LOCKED = `Encryption is locked on this computer. Approve it from your phone or another unlocked computer (Vellumate ${mobile}+ on phones, ${desktop}+ on computers), or open Unlock to show a QR code or enter your recovery code.`
const KEY_CHANGED = 'Encryption key changed on another device. Unlock with the new recovery code.'
const ENABLED_ELSEWHERE =
  'Encryption was enabled on another device. Approve this computer from that device, or enter your recovery code in Settings.'

/** The account's state cannot be told now. `message` is for the user. */
class E2eeStatusUnknownError extends Error {
  override name = 'E2eeStatusUnknownError'
  constructor(
    readonly reason: string,
    message: string,
  ) {
    super(message)
  }
}

const codeOf = (error: unknown): string => {
  const { code, name } = (error ?? {}) as { code?: unknown; name?: unknown }
  return String(code || name || 'unknown')
}

export function createLoadDecision(context: CryptoContext) {
  const { sync, keyFile, trust } = context
  let loadRetry: NodeJS.Timeout | undefined
  let loadRetries = 0
  let keystoreRetries = 0
  let endBlockedWatch: Unsubscribe | undefined
  /** The key document that brought a block although it looked sound: only another one is worth a new start. */
  let refused: string | null = null

  const emit = (changes: Parameters<typeof sync.published.emitState>[0]) => sync.published.emitState(changes)

  function stopBlockedWatch(): void {
    endBlockedWatch?.()
    endBlockedWatch = undefined
  }

  function judge(userId: string, keywrap: Keywrap | null): E2eeTrustVerdict {
    const record = observeKeywrap(trustFor(context, userId), keywrap)
    trust.set(userId, record)
    const verdict = evaluateE2eeTrust(record, keywrap)
    if (keywrap && verdict.state === 'encrypted') judgeKeptRecoveryCode(context, userId, keywrap)
    return verdict
  }

  function blockE2ee(reason: E2eeBlockReason, refusedKeywrap?: Keywrap): void {
    recordE2eeEventOnce(`block:${reason}`)
    refused = refusedKeywrap ? JSON.stringify(refusedKeywrap) : null
    letGoOfKey(context) // The key file stays: the account may come back to it.
    setE2eeEnabled(true)
    sync.engine.stopListening()
    const warning = e2eeBlockWarning(reason)
    emit({
      enabled: false,
      e2ee: 'locked',
      e2eeBlocked: reason,
      e2eeWarning: warning,
      error: warning,
      status: 'error',
      handoffCode: null,
      handoffConfirm: null,
      pendingDeviceApprovals: [],
      deviceRequestFlood: false,
    })
    watchKeywrapWhileBlocked()
  }

  function watchKeywrapWhileBlocked(): void {
    stopBlockedWatch()
    const account = signedIn(context)
    if (!account) return
    const { userId, documents } = account
    const startAgain = () => {
      stopBlockedWatch()
      startSync(context)
    }
    endBlockedWatch = documents.watchDocument(
      keywrapPath(userId),
      ({ document, fromCache }) => {
        if (!isSignedIn(context, userId) || (!document && fromCache)) return
        const keywrap = document?.fields ?? null
        if (keywrap && refused === JSON.stringify(keywrap)) return
        const verdict = evaluateE2eeTrust(observeKeywrap(trustFor(context, userId), keywrap), keywrap)
        if (verdict.state !== 'blocked') {
          emit({ e2eeBlocked: null, e2eeWarning: null })
          startAgain()
        } else if (keywrap && verdict.reason === 'key-replaced' && tryOwnKey(context, userId, keywrap)) startAgain()
        else if (sync.published.get().e2eeBlocked !== verdict.reason) {
          const warning = e2eeBlockWarning(verdict.reason)
          emit({ e2eeBlocked: verdict.reason, e2eeWarning: warning, error: warning })
        }
      },
      (error) => console.warn('[e2ee] the key document cannot be watched:', error.message),
      { includeMetadataChanges: true },
    )
  }

  function lock(message: string): void {
    letGoOfKey(context)
    setE2eeEnabled(true)
    // A start that finds the device still locked leaves its request to the others alone.
    if (sync.published.get().enabled) sync.engine.stopListening()
    emit({ enabled: false, e2ee: 'locked', status: 'error', e2eeBlocked: null, e2eeWarning: null, error: message })
    context.startLockedHandoffWatch()
    watchRemovalWhileLocked()
  }

  /** Without its key document nothing could unlock the account any more: the user is asked what to do instead. */
  function watchRemovalWhileLocked(): void {
    stopBlockedWatch()
    const account = signedIn(context)
    if (!account) return
    const { userId, documents } = account
    endBlockedWatch = documents.watchDocument(
      keywrapPath(userId),
      ({ document, fromCache }) => {
        if (!isSignedIn(context, userId)) return
        if (document) judge(userId, document.fields)
        else if (!fromCache && !context.turningOff) startSync(context)
      },
      (error) => console.warn('[e2ee] the key document cannot be watched:', error.message),
      { includeMetadataChanges: true },
    )
  }

  /** Locks while sync runs, unless this device's own key fits. */
  function pauseForLock(message: string, userId: string, keywrap: Keywrap): void {
    if (tryOwnKey(context, userId, keywrap)) {
      recordE2eeEventOnce('lock-avoided-local-key')
      return
    }
    recordE2eeEventOnce('locked-handoff-started')
    lock(message)
  }

  async function readKeywrap({ documents, userId }: { documents: CloudDocuments; userId: string }) {
    const read = async () => (await documents.read(keywrapPath(userId)))?.fields ?? null
    try {
      return await read()
    } catch (error) {
      if (isTransientNetworkError(error)) throw new E2eeStatusUnknownError('keywrap-cache-miss', OFFLINE)
      if (!isBlockedWriteError(error)) throw error
      await sleep(KEYWRAP_READ_RETRY_MS)
      if (!isSignedIn(context, userId)) throw error
      return await read()
    }
  }

  function turnedOff(): E2eeLoad {
    letGoOfKey(context)
    setE2eeEnabled(false)
    emit({ e2ee: 'off', e2eeBlocked: null, e2eeWarning: null })
    return 'off'
  }

  function unlocked(): E2eeLoad {
    keystoreRetries = 0
    stopBlockedWatch()
    context.stopLockedHandoffWatch()
    return 'unlocked'
  }

  function blocked(reason: E2eeBlockReason, keywrap?: Keywrap): E2eeLoad {
    blockE2ee(reason, keywrap)
    return 'locked'
  }

  function decide(userId: string, keywrap: Keywrap | null): E2eeLoad {
    const isOwnSetup = finishUnconfirmedSetup(context, userId, keywrap)
    const verdict = judge(userId, keywrap)
    if (!keywrap || verdict.state === 'plaintext')
      return verdict.state === 'blocked' ? blocked(verdict.reason) : turnedOff()
    if (verdict.state === 'blocked') {
      if (verdict.reason === 'key-replaced' && tryOwnKey(context, userId, keywrap)) return unlocked()
      return blocked(verdict.reason)
    }
    stopBlockedWatch()
    const key = ownKeyForKeywrap(context, userId, keywrap)
    if (key) {
      const gate = acceptKeyCandidate(context, userId, key, keywrap, 'local')
      if (!gate.ok) return blocked(gate.reason, keywrap)
      if (isOwnSetup) showArchivedRecoveryCode(context, userId)
      return unlocked()
    }
    const { readError } = keyFile
    if (readError && keystoreRetries < KEYSTORE_RETRY_LIMIT) {
      keystoreRetries++
      recordE2eeEventOnce(`keystore-read-failed:${readError}`)
      throw new E2eeStatusUnknownError(`keystore-${readError}`, KEY_FILE_UNREADABLE)
    }
    // At the sign-in itself the key document may have been out of reach.
    const { sessionPassword } = sync.session
    if (sessionPassword && tryPassword(context, userId, sessionPassword, keywrap)) return unlocked()
    recordE2eeEventOnce('locked-no-local-key')
    lock(LOCKED)
    return 'locked'
  }

  function unknown(userId: string, error: unknown): E2eeLoad {
    const message = error instanceof Error ? error.message : String(error)
    console.warn('[sync] loadE2ee failed — cannot verify encryption status:', message)
    const isOwn = error instanceof E2eeStatusUnknownError
    recordE2eeEventOnce(isOwn ? `load-e2ee-unknown:${error.reason}` : `load-e2ee-failed:${codeOf(error)}`)
    const hasKey = sync.held.key !== null || keyFile.find(userId) !== null
    emit({
      status: 'error',
      ...(!hasKey && { e2ee: 'locked' }),
      error: isOwn ? message : `Could not verify encryption status — ${message}. Retrying automatically.`,
    })
    scheduleE2eeLoadRetry(userId)
    return 'unknown'
  }

  async function loadE2ee(): Promise<E2eeLoad> {
    const account = signedIn(context)
    if (!account) {
      letGoOfKey(context)
      emit({ e2ee: 'locked', status: 'error', error: 'Could not verify encryption status' })
      return 'locked'
    }
    const { userId } = account
    clearE2eeLoadRetry()
    try {
      const keywrap = await readKeywrap(account)
      loadRetries = 0
      if (isSignedIn(context, userId)) return decide(userId, keywrap)
    } catch (error) {
      if (isSignedIn(context, userId)) return unknown(userId, error)
    }
    // Somebody else signed in meanwhile, or nobody is left to start for.
    return signedIn(context) ? loadE2ee() : 'unknown'
  }

  function scheduleE2eeLoadRetry(userId: string): void {
    if (loadRetry) return
    const delay = Math.min(LOAD_RETRY_MAX_MS, LOAD_RETRY_BASE_MS * 2 ** Math.min(loadRetries++, 8))
    loadRetry = setTimeout(() => {
      loadRetry = undefined
      if (isSignedIn(context, userId)) startSync(context)
    }, delay).unref()
  }

  function clearE2eeLoadRetry(): void {
    clearTimeout(loadRetry)
    loadRetry = undefined
  }

  return {
    loadE2ee,
    blockE2ee,
    stopBlockedWatch,
    scheduleE2eeLoadRetry,
    clearE2eeLoadRetry,
    isE2eeLoadRetryScheduled: () => loadRetry !== undefined,
    resetKeystoreRetries() {
      keystoreRetries = 0
    },

    watchKeywrap(userId: string): Unsubscribe {
      let isWatching = true
      function judgeChange(keywrap: Keywrap | null): void {
        if (!isWatching || !isSignedIn(context, userId)) return
        // Set-up trusts its key before the document is there: only one of another device needs a look afterwards.
        if (context.setup) return void context.setup.then(() => keywrap && judgeChange(keywrap))
        const verdict = judge(userId, keywrap)
        const { held } = sync
        if (!keywrap || verdict.state === 'plaintext') {
          if (verdict.state === 'blocked') blockE2ee(verdict.reason)
          else turnedOff()
        } else if (verdict.state === 'blocked') {
          if (verdict.reason !== 'key-replaced' || !tryOwnKey(context, userId, keywrap)) blockE2ee(verdict.reason)
        } else if (!held.key) pauseForLock(ENABLED_ELSEWHERE, userId, keywrap)
        else if (normalizeE2eeKeyId(held.keyId) !== verdict.keyId) pauseForLock(KEY_CHANGED, userId, keywrap)
        else {
          const gate = acceptKeyCandidate(context, userId, held.key, keywrap, 'local')
          if (!gate.ok) blockE2ee(gate.reason, keywrap)
        }
      }
      const stop = signedIn(context)?.documents.watchDocument(
        keywrapPath(userId),
        ({ document, fromCache }) => {
          if (!document && fromCache) recordE2eeEventOnce('keywrap-cache-miss-ignored')
          else judgeChange(document?.fields ?? null)
        },
        (error) => console.warn('[e2ee] the key document cannot be watched:', error.message),
        { includeMetadataChanges: true },
      )
      return () => {
        isWatching = false
        stop?.()
      }
    },

    recoverFromBlockedWrite(userId: string, error: unknown): void {
      if (!isSignedIn(context, userId)) return
      const isLocked = error instanceof E2eeLockedWriteError
      const message = "The cloud didn't accept this computer's upload. Your clips are saved here; retrying."
      emit({ status: 'error', error: isLocked ? error.message : message })
      if (Date.now() < sync.blockedWritesUntil) return
      sync.blockedWritesUntil = Date.now() + BLOCKED_WRITE_RETRY_MS
      recordE2eeEventOnce(isLocked ? 'write-blocked-locked' : 'write-blocked-denied')
      void sync.session.refreshRestoredSession().finally(() => {
        if (isSignedIn(context, userId)) scheduleE2eeLoadRetry(userId)
      })
    },

    /** The user knows that encryption was turned off elsewhere. */
    async continueWithoutEncryption(): Promise<IpcResult> {
      try {
        const account = await ensureSignedIn(context)
        if (!account) return { ok: false, error: 'Sign in first' }
        const { userId, documents } = account
        if (await documents.read(keywrapPath(userId)))
          return { ok: false, error: 'Encryption is still on for this account. Unlock this device instead.' }
        if (!isSignedIn(context, userId)) return { ok: false, error: 'Sign in first' }
        stopBlockedWatch()
        forgetEncryption(context, userId)
        await sync.historyWipe.sendAllAgain(userId)
        emit({ e2ee: 'off', error: null, status: 'synced' })
        startSync(context)
        return { ok: true }
      } catch (error) {
        return { ok: false, error: shownText(error, 'Could not update encryption settings') }
      }
    },
  }
}

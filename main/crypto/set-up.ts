import { cloudTime, type CloudTransaction, SERVER_TIME } from '../cloud/cloud.ts'
import {
  type CryptoContext,
  ensureSignedIn,
  holdKey,
  isSignedIn,
  letGoOfKey,
  setE2eeEnabled,
  signedIn,
  type SignedIn,
} from './crypto-context.ts'
import { computeKeyCheck, generateRecoveryCode, newKeyId, normalizeRecoveryCode, randomSyncKey } from './envelopes.ts'
import { keyIdOf, type Keywrap, keywrapPath, optOutPath, setupLockPath, wrapUnder } from './keywrap.ts'
import { archiveRecoveryCodeToHistory } from './recovery-code-clip.ts'
import { oweSealing, sealExistingDocuments } from './seal-existing.ts'
import { pinKeyCheck } from './trust.ts'

/** A device that stops in the middle holds the others up for so long. */
const LOCK_MS = 5 * 60_000
const SIGN_IN = 'Sign in to enable E2EE sync'
const IN_PROGRESS = 'E2EE setup is already in progress'

/** Rejects when the cloud cannot tell: encryption is neither set up nor given up on a guess. */
export async function isE2eeOptedOut(context: CryptoContext, userId: string): Promise<boolean> {
  const account = signedIn(context)
  return account !== null && (await account.documents.read(optOutPath(userId))) !== null
}

/** Makes the account's key on its first device. Rejects with what the user should read; nothing is changed then. */
export async function setupE2ee(context: CryptoContext): Promise<{ recoveryCode: string }> {
  const account = await ensureSignedIn(context)
  if (!account) throw new Error(SIGN_IN)
  if (context.setup) throw new Error(IN_PROGRESS)
  // What is copied meanwhile waits: it must neither go up readable, nor sealed with a key that may not come to stay.
  const { sync } = context
  sync.blockedWritesUntil = Infinity
  const running = setUp(context, account)
  const end = () => {
    context.setup = null
    sync.blockedWritesUntil = 0
    void sync.engine.flushPendingOps()
  }
  context.setup = running.then(end, end)
  return running
}

async function setUp(context: CryptoContext, { userId, documents }: SignedIn): Promise<{ recoveryCode: string }> {
  const { keyFile, trust, sync, setupToken: token } = context
  const expiresAt = Date.now() + LOCK_MS
  /** Once another person has signed in, key, key file and settings are that one's. */
  const isStillHere = () => sync.held.owner === userId
  const read = async (transaction: CloudTransaction) => ({
    keywrap: (await transaction.read(keywrapPath(userId)))?.fields ?? null,
    lock: (await transaction.read(setupLockPath(userId)))?.fields ?? null,
  })
  // One from a clock that goes ahead must not hold up the whole account.
  const isLive = (lock: { expiresAt?: unknown } | null) => {
    const left = Number(lock?.expiresAt) - Date.now()
    return left > 0 && left <= LOCK_MS
  }

  await documents.transaction(async (transaction) => {
    const { keywrap, lock } = await read(transaction)
    if (keywrap) throw new Error('E2EE is already set up on this account. Unlock it instead.')
    // An own one counts as free: the answer to an earlier try was lost.
    if (isLive(lock) && lock?.token !== token) throw new Error(IN_PROGRESS)
    const fields = { token, expiresAt: cloudTime(expiresAt), createdAt: SERVER_TIME }
    transaction.write({ kind: 'set', path: setupLockPath(userId), fields })
  })

  if (!isStillHere()) throw new Error(SIGN_IN)
  const key = randomSyncKey()
  const keyId = newKeyId()
  const recoveryCode = generateRecoveryCode()
  const before = trust.get(userId)
  try {
    const { sessionPassword } = sync.session
    const keyCheck = computeKeyCheck(key, userId, keyId)
    const keywrap = {
      ...wrapUnder(normalizeRecoveryCode(recoveryCode), key),
      keyId,
      keyCheck,
      updatedAt: SERVER_TIME,
      ...(sessionPassword && { password: { ...wrapUnder(sessionPassword, key), updatedAt: SERVER_TIME } }),
    }
    // This device holds and trusts the key before the account does: no moment without anybody who has it.
    trust.set(userId, pinKeyCheck(keyId, keyCheck))
    keyFile.store({ userId, keyId, key, passwordOnly: false, unconfirmed: true })
    oweSealing(context, userId, keyId)
    holdKey(context, userId, key, keyId)
    setE2eeEnabled(true)
    await documents.delete(optOutPath(userId)).catch((error: Error) => {
      console.warn('[e2ee] the mark of a turned-off encryption stays:', error.message)
    })
    await documents.transaction(async (transaction) => {
      const { keywrap: present, lock } = await read(transaction)
      if (present && keyIdOf(present) === keyId) return
      if (present) throw new Error('E2EE was enabled by another device')
      if (!isLive(lock) || lock?.token !== token) throw new Error('E2EE setup lock expired; try again')
      transaction.write({ kind: 'set', path: keywrapPath(userId), fields: keywrap })
      transaction.write({ kind: 'delete', path: setupLockPath(userId) })
    })
  } catch (error) {
    if (!(await isWrittenAfterAll())) {
      undo()
      throw error
    }
  }

  /**
   * The key document may have arrived although its answer did not. Letting go of the lock in the same step makes sure that
   * it cannot arrive any more.
   */
  async function isWrittenAfterAll(): Promise<boolean> {
    try {
      return await documents.transaction(async (transaction) => {
        const { keywrap, lock } = await read(transaction)
        if (keywrap && keyIdOf(keywrap) === keyId) return true
        if (lock?.token === token) transaction.write({ kind: 'delete', path: setupLockPath(userId) })
        return false
      })
    } catch (error) {
      // Nobody can tell. The key is kept, and the next start settles it: see `finishUnconfirmedSetup`.
      archiveRecoveryCodeToHistory(context, userId, recoveryCode)
      if (isStillHere()) letGoOfKey(context)
      sync.encryption.scheduleE2eeLoadRetry(userId)
      throw error
    }
  }

  function undo(): void {
    trust.set(userId, before)
    if (!isStillHere()) return
    keyFile.clear()
    letGoOfKey(context)
    setE2eeEnabled(false)
    sync.published.emitState({ e2ee: 'off', e2eeRecoveryCode: null })
  }

  archiveRecoveryCodeToHistory(context, userId, recoveryCode)
  if (!isStillHere()) throw new Error(SIGN_IN)
  try {
    keyFile.store({ userId, keyId, key, passwordOnly: false })
  } catch (error) {
    console.warn('[e2ee] the key file cannot be written yet:', error)
  }
  if (!isSignedIn(context, userId)) throw new Error(SIGN_IN)
  // A large history takes a while, and nobody has to wait for it with the recovery code.
  sealExistingDocuments(context, userId).catch((error: unknown) => {
    console.warn('[sync] encrypting existing plaintext cloud docs failed:', error)
  })
  context.stopLockedHandoffWatch()
  sync.published.emitState({
    e2ee: 'unlocked',
    e2eePasswordOnly: false,
    error: null,
    e2eeRecoveryCode: recoveryCode,
    e2eeBlocked: null,
    e2eeWarning: null,
  })
  return { recoveryCode }
}

/**
 * Settles a set-up of this device whose outcome is not known, now that the cloud has said which key document there is.
 * True when it succeeded: the user has yet to see the recovery code.
 */
export function finishUnconfirmedSetup(context: CryptoContext, userId: string, keywrap: Keywrap | null): boolean {
  const { keyFile, trust } = context
  const stored = keyFile.find(userId)
  if (!stored?.unconfirmed) return false
  if (keywrap && keyIdOf(keywrap) === stored.keyId) return true
  // It never arrived, so nothing was ever sealed with the key.
  keyFile.clear()
  trust.clear(userId)
  letGoOfKey(context)
  return false
}

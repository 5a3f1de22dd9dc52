/** What people hold: the recovery code and the account's password, and the key itself as a file of their own. */
import { E2EE_PASSWORD_ONLY_ERROR } from '../../packages/shared/device-linking.ts'
import type { IpcResult } from '../../packages/shared/vellumate-api.ts'
import { shownText } from '../core/shown-text.ts'
import { type CloudFields, type CloudTransaction, SERVER_TIME } from '../cloud/cloud.ts'
import { type CryptoContext, ensureSignedIn, isSignedIn, signedIn, startSync } from './crypto-context.ts'
import type { SyncKey } from './encryption.ts'
import { generateRecoveryCode, normalizeE2eeKeyId, normalizeRecoveryCode, readNotedCode } from './envelopes.ts'
import { repairCommitmentWithRecoveryKey } from './key-commitment.ts'
import { acceptKeyCandidate, tryPassword } from './key-gate.ts'
import { keyIdOf, keywrapPath, unwrapWith, wrapUnder } from './keywrap.ts'
import { archiveRecoveryCodeToHistory } from './recovery-code-clip.ts'
import { e2eeBlockWarning } from './trust.ts'

const MIN_PASSWORD = 6

const refuse = (error: string) => ({ ok: false, error }) as const

const passwordWrapper = (password: string, key: SyncKey): CloudFields => ({
  ...wrapUnder(password, key),
  updatedAt: SERVER_TIME,
})

/** Also proves a device that only the account's password had vouched for. */
export async function unlockE2ee(context: CryptoContext, typedCode: string): Promise<IpcResult> {
  try {
    const account = await ensureSignedIn(context)
    if (!account) return refuse('Sign in first')
    const { userId, documents } = account
    const keywrap = (await documents.read(keywrapPath(userId)))?.fields
    if (!keywrap) return refuse('Encryption is off for this account, so there is nothing to unlock.')
    const key = unwrapWith(readNotedCode(typedCode), keywrap)
    if (!key) return refuse('Wrong recovery code')
    if (!isSignedIn(context, userId)) return refuse('Sign in first')

    const gate = acceptKeyCandidate(context, userId, key, keywrap, 'recovery-code')
    // Sync judges the key document again: the commitment has to be in it by then.
    if (gate.ok) await gate.committed
    else if (!gate.repairable || !(await repairCommitmentWithRecoveryKey(context, userId, key, keyIdOf(keywrap))))
      return refuse(e2eeBlockWarning(gate.reason))
    context.stopLockedHandoffWatch()
    startSync(context)
    return { ok: true }
  } catch (error) {
    return refuse(shownText(error, 'Unlock failed'))
  }
}

export async function rotateE2eeRecoveryCode(
  context: CryptoContext,
): Promise<IpcResult<{ recoveryCode: string }> | { ok: false; error: string; code: 'password-only' }> {
  const { keyFile, sync } = context
  try {
    const account = await ensureSignedIn(context)
    if (!account) return refuse('Sign in first')
    const { userId, documents } = account
    const keywrap = (await documents.read(keywrapPath(userId)))?.fields
    if (!keywrap) return refuse('Encryption is off for this account, so it has no recovery code.')
    const keyId = keyIdOf(keywrap)
    const stored = keyFile.find(userId, keyId)
    // A locked or blocked device may still have a key file: it must not spread what it doesn't trust itself.
    if (!stored || !sync.held.key?.equals(stored.key)) return refuse('Unlock E2EE on this device first')
    if (stored.passwordOnly) return { ...refuse(E2EE_PASSWORD_ONLY_ERROR), code: 'password-only' }

    const recoveryCode = generateRecoveryCode()
    // The password's wrapper stays: it may have been changed on another device, and the one known here be the old one.
    const fields = { ...wrapUnder(normalizeRecoveryCode(recoveryCode), stored.key), updatedAt: SERVER_TIME }
    await documents.transaction(async (transaction) => {
      const present = (await transaction.read(keywrapPath(userId)))?.fields
      if (!present || keyIdOf(present) !== keyId) throw new Error('The account encryption key changed; unlock it again')
      // Our own: the answer to a first try was lost.
      if (present.salt === fields.salt) return
      if (present.salt !== keywrap.salt)
        throw new Error('Another device has just issued a new recovery code. Use that one, or try again.')
      transaction.write({ kind: 'update', path: keywrapPath(userId), fields })
    })
    archiveRecoveryCodeToHistory(context, userId, recoveryCode)
    sync.published.emitState({ e2eeRecoveryCode: recoveryCode })
    return { ok: true, recoveryCode }
  } catch (error) {
    return refuse(shownText(error, 'Could not issue a new recovery code'))
  }
}

/** Null without a key, and for one that only the account's password vouches for. */
export function exportSyncKey(context: CryptoContext): { key: string; keyId: string } | null {
  const { held } = context.sync
  const account = signedIn(context)
  if (!held.key || !account || held.owner !== account.userId || context.keyFile.isPasswordOnly(account.userId))
    return null
  return { key: held.key.toString('base64'), keyId: normalizeE2eeKeyId(held.keyId) }
}

/** Opens the key with the password that somebody just signed in with; never rejects. */
export async function unlockPasswordWrapper(
  context: CryptoContext,
  userId: string,
  password: string,
): Promise<boolean> {
  try {
    const account = signedIn(context)
    const keywrap = (await account?.documents.read(keywrapPath(userId)))?.fields
    if (!keywrap || !isSignedIn(context, userId)) return false
    if (!tryPassword(context, userId, password, keywrap)) return false
    void ensurePasswordWrapper(context, userId)
    return true
  } catch (error) {
    console.warn('[e2ee] the password could not open the key:', (error as Error).message)
    return false
  }
}

/** What a wrapper is made for; it is only written while all of this still holds. */
function wrapperGround(context: CryptoContext, userId: string) {
  const { held, session } = context.sync
  const { key, keyId } = held
  const password = session.sessionPassword
  if (!key || !password || held.owner !== userId || context.keyFile.isPasswordOnly(userId)) return null
  const isValid = () =>
    isSignedIn(context, userId) && held.key?.equals(key) === true && !context.keyFile.isPasswordOnly(userId)
  return { key, keyId: normalizeE2eeKeyId(keyId), password, isValid }
}

async function writePasswordWrapper(
  transaction: CloudTransaction,
  userId: string,
  { keyId, isValid }: { keyId: string; isValid: () => boolean },
  password: CloudFields,
): Promise<void> {
  const keywrap = (await transaction.read(keywrapPath(userId)))?.fields
  if (!keywrap || !isValid() || normalizeE2eeKeyId(keywrap.keyId) !== keyId) return
  transaction.write({ kind: 'update', path: keywrapPath(userId), fields: { password } })
}

/** Lets the account's current password open the key on a new device; never rejects. */
export async function ensurePasswordWrapper(context: CryptoContext, userId: string): Promise<void> {
  try {
    const account = signedIn(context)
    const ground = wrapperGround(context, userId)
    if (!account || !ground) return
    const { key, password, isValid } = ground
    const keywrap = (await account.documents.read(keywrapPath(userId)))?.fields
    if (!keywrap || !isValid()) return
    const keyId = normalizeE2eeKeyId(keywrap.keyId)
    if (keyId === ground.keyId && unwrapWith(password, keywrap.password)?.equals(key)) return
    const wrapper = passwordWrapper(password, key)
    await account.documents.transaction((transaction) => writePasswordWrapper(transaction, userId, ground, wrapper))
  } catch (error) {
    console.warn('[e2ee] password wrapper backfill failed:', (error as Error).message)
  }
}

export async function changeAccountPassword(
  context: CryptoContext,
  currentPassword: string,
  newPassword: string,
): Promise<IpcResult> {
  const { session } = context.sync
  try {
    const account = await ensureSignedIn(context)
    if (!account || !session.cloud) return refuse('Sign in first')
    if (!currentPassword || !newPassword) return refuse('Enter your current and new password')
    if (newPassword.length < MIN_PASSWORD) return refuse('New password must be at least 6 characters')
    await session.cloud.identity.changePassword(currentPassword, newPassword)
    session.sessionPassword = newPassword
    await renewPasswordWrapper(context, account.userId, currentPassword, newPassword)
    return { ok: true }
  } catch (error) {
    return refuse(shownText(error, 'Could not change password'))
  }
}

/**
 * A device without a key that it trusts changes only the password on the one that the account's had opened: that says no
 * more for the key than before, and without it nobody would get in by password any more.
 */
async function renewPasswordWrapper(
  context: CryptoContext,
  userId: string,
  currentPassword: string,
  newPassword: string,
): Promise<void> {
  const account = signedIn(context)
  const ground = wrapperGround(context, userId)
  if (!account) return
  try {
    const keywrap = (await account.documents.read(keywrapPath(userId)))?.fields
    const key = ground?.key ?? unwrapWith(currentPassword, keywrap?.password)
    if (!keywrap || !key) return
    const wrapper = passwordWrapper(newPassword, key)
    const keyId = normalizeE2eeKeyId(keywrap.keyId)
    const target = ground ?? { keyId, isValid: () => isSignedIn(context, userId) }
    await account.documents.transaction((transaction) => writePasswordWrapper(transaction, userId, target, wrapper))
  } catch (error) {
    console.warn('[e2ee] could not refresh password wrapper after password change:', (error as Error).message)
  }
}

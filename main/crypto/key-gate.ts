/** The one gate that every key passes before it is used: this device's own, one from the cloud, one from another device. */
import { getSettings } from '../core/settings-store.ts'
import { type CryptoContext, holdKey, setE2eeEnabled } from './crypto-context.ts'
import { recordE2eeEventOnce } from './diagnostics.ts'
import type { SyncKey } from './encryption.ts'
import { computeKeyCheck, keyCheckEquals } from './envelopes.ts'
import { commitKeyCheck } from './key-commitment.ts'
import type { StoredKey } from './key-file.ts'
import { relabelDocuments } from './key-relabel.ts'
import { keyIdOf, type Keywrap, unwrapWith } from './keywrap.ts'
import {
  decideKeyAcceptance,
  type E2eeBlockReason,
  type E2eeKeySource,
  type E2eeTrustRecord,
  observeKeywrap,
  pinKeyCheck,
  storedKeyFitsKeywrap,
} from './trust.ts'

/** What this device remembers of an account. A stored key proves that it was encrypted. */
export function trustFor({ trust, keyFile }: CryptoContext, userId: string): E2eeTrustRecord {
  const record = trust.get(userId)
  const stored = record.encrypted ? null : keyFile.find(userId)
  if (!stored || stored.unconfirmed) return record
  const seen = { ...record, encrypted: true }
  trust.set(userId, seen)
  return seen
}

/**
 * For while sync is off: shows the account's encryption as this device last trusted it, without asking the cloud, and has
 * the key at hand for other devices. The next start of sync judges both.
 */
export function recallEncryption(context: CryptoContext, userId: string): void {
  const { encrypted, pinnedKeyId, pinnedKeyCheck } = trustFor(context, userId)
  const stored = context.keyFile.find(userId)
  if (!encrypted || stored?.unconfirmed) return
  const { key, keyId, passwordOnly = false } = stored ?? {}
  const isTrusted = key && (!pinnedKeyId || keyCheckEquals(pinnedKeyCheck, computeKeyCheck(key, userId, pinnedKeyId)))
  if (isTrusted) holdKey(context, userId, key, keyId ?? '')
  context.sync.published.emitState({ e2ee: isTrusted ? 'unlocked' : 'locked', e2eePasswordOnly: passwordOnly })
}

/** While it does and no key is at hand, nothing may be written. */
export const accountRequiresEncryption = (context: CryptoContext, userId: string): boolean =>
  getSettings().e2eeEnabled || context.trust.get(userId).encrypted

export type GateResult =
  | { ok: false; reason: E2eeBlockReason; repairable?: true }
  | {
      ok: true
      /** Settles, and never rejects, when the account's commitment to this key is as complete as it can be made now. */
      committed: Promise<void>
    }

/** A password that opens another key than the trusted one on this device: the cloud may have put it there. */
const passwordCandidateConflicts = (source: E2eeKeySource, stored: StoredKey | null, candidate: SyncKey): boolean =>
  source === 'password' && stored !== null && !stored.passwordOnly && !stored.key.equals(candidate)

const PASSWORD_CONFLICT =
  'Your password unlocked a different encryption key than the one this computer trusts. Kept the existing key — verify with your recovery code if this is unexpected.'

/** Judges a key by the account's key document and by what this device trusts; installs it when it passes. */
export function acceptKeyCandidate(
  context: CryptoContext,
  userId: string,
  key: SyncKey,
  keywrap: Keywrap,
  source: E2eeKeySource,
): GateResult {
  const { keyFile, trust, sync } = context
  const record = observeKeywrap(trustFor(context, userId), keywrap)
  trust.set(userId, record)

  const keyId = keyIdOf(keywrap)
  const stored = keyFile.find(userId)
  const isStoredKey = stored !== null && stored.key.equals(key)
  const passwordOnly = stored?.passwordOnly ?? false
  // A key that only the password vouched for stays one; a trusted one is not worth less for being unlocked again.
  let effective = source
  if (source === 'local' && passwordOnly) effective = 'password'
  if (source === 'password' && isStoredKey && !passwordOnly) effective = 'local'

  const candidateKeyCheck = computeKeyCheck(key, userId, keyId)
  const decision = decideKeyAcceptance({ record, keywrap, candidateKeyCheck, source: effective, passwordOnly })
  if (!decision.accept) {
    console.warn(`[e2ee] refused a ${effective} key: ${decision.reason}`)
    if (source === 'local') recordE2eeEventOnce(`local-key-refused:${decision.reason}`)
    const { reason, repairable } = decision
    return { ok: false, reason, ...(repairable && { repairable }) }
  }
  if (passwordCandidateConflicts(source, stored, key)) {
    console.warn('[e2ee] refused a password-unwrapped key that differs from the key this computer already trusts')
    sync.published.emitState({ error: PASSWORD_CONFLICT })
    return { ok: false, reason: 'keycheck-mismatch' }
  }

  if (decision.pinNow) trust.set(userId, pinKeyCheck(decision.keyId, decision.keyCheck))
  else if (record.pinnedKeyId && record.pinnedKeyId !== decision.keyId)
    trust.set(userId, { encrypted: true, pinnedKeyId: null, pinnedKeyCheck: null })

  const isUnderNewId = source === 'local' && isStoredKey && stored.keyId !== keyId
  if (isUnderNewId) recordE2eeEventOnce('local-key-repinned-after-repair')
  if (source !== 'local' || isUnderNewId || stored?.unconfirmed)
    keyFile.store({ userId, keyId, key, passwordOnly: effective === 'password' })
  const { held } = sync
  if (source !== 'local' || !held.key?.equals(key) || held.keyId !== keyId) holdKey(context, userId, key, keyId)

  // What the old key has sealed in the cloud, no other device can read any more.
  if (stored && !isStoredKey) void sync.historyWipe.sendAllAgain(userId)

  setE2eeEnabled(true)
  sync.published.emitState({
    e2ee: 'unlocked',
    error: null,
    e2eeBlocked: null,
    e2eeWarning: null,
    handoffCode: null,
    handoffConfirm: null,
    e2eePasswordOnly: effective === 'password',
  })

  const mayPin = effective !== 'password'
  const commitment = { key, keyId, keyCheck: decision.keyCheck, write: decision.writeKeyCheck, mayPin }
  const committed =
    decision.writeKeyCheck || 'webPasskey' in keywrap ? commitKeyCheck(context, userId, commitment) : Promise.resolve()
  void relabelDocuments(context, userId, key, keyId)
  return { ok: true, committed }
}

/** This device's own key that can be the one of the key document; the gate still judges it. */
export function ownKeyForKeywrap(context: CryptoContext, userId: string, keywrap: Keywrap): SyncKey | null {
  const { keyFile, sync } = context
  const keyId = keyIdOf(keywrap)
  const sameGeneration = keyFile.find(userId, keyId)
  if (sameGeneration) return sameGeneration.key

  const { held } = sync
  const fits = (key: SyncKey, storedKeyId: string) =>
    storedKeyFitsKeywrap({ storedKeyId, keywrap, candidateKeyCheck: computeKeyCheck(key, userId, keyId) })
  const stored = keyFile.find(userId)
  if (stored && fits(stored.key, stored.keyId)) return stored.key
  if (held.key && held.owner === userId && fits(held.key, held.keyId)) return held.key

  const unsealed = keyFile.findUnsealed(userId)
  if (!unsealed || !keyCheckEquals(keywrap.keyCheck, computeKeyCheck(unsealed.key, userId, keyId))) return null
  keyFile.store(unsealed)
  return unsealed.key
}

/** Goes on with this device's own key where it fits. */
export function tryOwnKey(context: CryptoContext, userId: string, keywrap: Keywrap): boolean {
  const key = ownKeyForKeywrap(context, userId, keywrap)
  return key !== null && acceptKeyCandidate(context, userId, key, keywrap, 'local').ok
}

/** Goes on with the key that the account's password opens. */
export function tryPassword(context: CryptoContext, userId: string, password: string, keywrap: Keywrap): boolean {
  const key = unwrapWith(password, keywrap.password) ?? unwrapWith(password, keywrap.pendingPassword)
  return key !== null && acceptKeyCandidate(context, userId, key, keywrap, 'password').ok
}

/**
 * Which key this device accepts for an account. The cloud is not trusted: it could remove the account's key document to
 * get readable clips, or put another key in. So each device remembers that it saw the account encrypted, and to which
 * key the account was committed. All of this is decided here, without touching anything.
 */
import { isWellFormedKeyCheck, keyCheckEquals, normalizeE2eeKeyId } from './envelopes.ts'
import { cloudKeyCheckOf, type Keywrap } from './keywrap.ts'

export interface E2eeTrustRecord {
  /** This device has seen the account encrypted: it never takes a missing key document for "not encrypted" again. */
  encrypted: boolean
  /** The id of the key that this device trusts, and the check value that proves it; both or neither. */
  pinnedKeyId: string | null
  pinnedKeyCheck: string | null
}

export const EMPTY_E2EE_TRUST: Readonly<E2eeTrustRecord> = Object.freeze({
  encrypted: false,
  pinnedKeyId: null,
  pinnedKeyCheck: null,
})

export type E2eeBlockReason = 'keywrap-removed' | 'key-replaced' | 'keycheck-mismatch'

const BLOCK_WARNINGS: Record<E2eeBlockReason, string> = {
  'keywrap-removed':
    'Encryption was removed from this account, on another device or by the server. Sync has stopped so that nothing is uploaded unencrypted.',
  'key-replaced':
    'This account’s encryption key was replaced. Sync has stopped on this device. If you did this, enter your recovery code to continue.',
  'keycheck-mismatch':
    'This account’s encryption key doesn’t match the one this device trusts. Sync has stopped. Enter your recovery code to continue.',
}
export const e2eeBlockWarning = (reason: E2eeBlockReason): string => BLOCK_WARNINGS[reason]

/** Where a key came from. One that only the account's password opened could have been put there by the cloud. */
export type E2eeKeySource = 'local' | 'password' | 'recovery-code' | 'handoff' | 'setup'

export function parseE2eeTrustRecord(value: unknown): E2eeTrustRecord {
  if (typeof value !== 'object' || value === null) return { ...EMPTY_E2EE_TRUST }
  const { encrypted, pinnedKeyId, pinnedKeyCheck } = value as Record<string, unknown>
  const hasCheck = isWellFormedKeyCheck(pinnedKeyCheck)
  const isPinned = hasCheck && typeof pinnedKeyId === 'string' && pinnedKeyId !== ''
  return {
    encrypted: encrypted === true || hasCheck,
    pinnedKeyId: isPinned ? pinnedKeyId : null,
    pinnedKeyCheck: isPinned ? pinnedKeyCheck : null,
  }
}

export const observeKeywrap = (record: E2eeTrustRecord, keywrap: Keywrap | null): E2eeTrustRecord =>
  keywrap && !record.encrypted ? { ...record, encrypted: true } : record

export const pinKeyCheck = (keyId: string, keyCheck: string): E2eeTrustRecord => ({
  encrypted: true,
  pinnedKeyId: normalizeE2eeKeyId(keyId),
  pinnedKeyCheck: keyCheck,
})

export type E2eeTrustVerdict =
  | { state: 'plaintext' }
  | { state: 'encrypted'; keyId: string; expectedKeyCheck: string | null; cloudKeyCheck: string | null }
  | { state: 'blocked'; reason: E2eeBlockReason }

export function evaluateE2eeTrust(record: E2eeTrustRecord, keywrap: Keywrap | null): E2eeTrustVerdict {
  if (!keywrap) return record.encrypted ? { state: 'blocked', reason: 'keywrap-removed' } : { state: 'plaintext' }
  const keyId = normalizeE2eeKeyId(keywrap.keyId)
  const cloudKeyCheck = cloudKeyCheckOf(keywrap)
  const { pinnedKeyId, pinnedKeyCheck } = record
  if (!pinnedKeyId || !pinnedKeyCheck)
    return { state: 'encrypted', keyId, expectedKeyCheck: cloudKeyCheck, cloudKeyCheck }
  if (keyId !== pinnedKeyId) return { state: 'blocked', reason: 'key-replaced' }
  if (!keyCheckEquals(cloudKeyCheck, pinnedKeyCheck)) return { state: 'blocked', reason: 'keycheck-mismatch' }
  return { state: 'encrypted', keyId, expectedKeyCheck: pinnedKeyCheck, cloudKeyCheck }
}

/** Whether a stored key can be the one of the key document: same generation, or the document is committed to it. */
export function storedKeyFitsKeywrap(input: {
  storedKeyId: string
  keywrap: Keywrap
  candidateKeyCheck: string
}): boolean {
  const { storedKeyId, keywrap, candidateKeyCheck } = input
  return (
    normalizeE2eeKeyId(storedKeyId) === normalizeE2eeKeyId(keywrap.keyId) ||
    keyCheckEquals(cloudKeyCheckOf(keywrap), candidateKeyCheck)
  )
}

interface KeyCandidate {
  /** With the key document already observed. */
  record: E2eeTrustRecord
  keywrap: Keywrap
  /** Of the candidate, for this account and the document's key id. */
  candidateKeyCheck: string
  source: E2eeKeySource
  /** The key stored on this device came from the account's password alone. */
  passwordOnly: boolean
}

/** Another device gave the same key a new generation, and the new commitment proves it: nobody has to be asked. */
export function localKeyMatchesRepairedCommitment({
  record,
  keywrap,
  candidateKeyCheck,
  source,
  passwordOnly,
}: KeyCandidate): boolean {
  const verdict = evaluateE2eeTrust(record, keywrap)
  return (
    source === 'local' &&
    !passwordOnly &&
    verdict.state === 'blocked' &&
    verdict.reason === 'key-replaced' &&
    keyCheckEquals(cloudKeyCheckOf(keywrap), candidateKeyCheck)
  )
}

export type KeyAcceptanceDecision =
  | { accept: false; reason: E2eeBlockReason; repairable?: true }
  | {
      accept: true
      keyId: string
      keyCheck: string
      /** The document has no usable key check, and this source may write one. */
      writeKeyCheck: boolean
      /** The document's key check fits, and this source may pin it. */
      pinNow: boolean
    }

export function decideKeyAcceptance(candidate: KeyCandidate): KeyAcceptanceDecision {
  const { record, keywrap, candidateKeyCheck, source } = candidate
  const verdict = evaluateE2eeTrust(record, keywrap)
  const keyId = normalizeE2eeKeyId(keywrap.keyId)
  const cloudKeyCheck = cloudKeyCheckOf(keywrap)
  const refuse = (reason: E2eeBlockReason): KeyAcceptanceDecision => ({
    accept: false,
    reason,
    // The user proves the key with the recovery code: the commitment can be renewed, if the key opens the clips.
    ...(source === 'recovery-code' && reason === 'keycheck-mismatch' && { repairable: true }),
  })

  let expected = verdict.state === 'encrypted' ? verdict.expectedKeyCheck : null
  if (verdict.state !== 'encrypted') {
    const reason = verdict.state === 'blocked' ? verdict.reason : 'keywrap-removed'
    const mayPinAnew = source === 'recovery-code' || source === 'setup' || localKeyMatchesRepairedCommitment(candidate)
    const isCommitmentMissing = reason === 'keycheck-mismatch' && !cloudKeyCheck && record.pinnedKeyId === keyId
    if (!mayPinAnew || !(reason === 'key-replaced' || isCommitmentMissing)) return refuse(reason)
    expected = reason === 'key-replaced' ? cloudKeyCheck : record.pinnedKeyCheck
  }
  if (expected && !keyCheckEquals(expected, candidateKeyCheck)) return refuse('keycheck-mismatch')

  const mayCommit = source !== 'password'
  return {
    accept: true,
    keyId,
    keyCheck: candidateKeyCheck,
    writeKeyCheck: mayCommit && !cloudKeyCheck,
    pinNow: mayCommit && cloudKeyCheck !== null,
  }
}

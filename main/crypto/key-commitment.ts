/**
 * The account's key document carries a check of its key (`keyCheck`), which commits all devices to the same one. Once
 * written it never changes under its key id.
 */
import { REMOVE_FIELD, SERVER_TIME, type CloudFields } from '../cloud/cloud.ts'
import { type CryptoContext, holdKey, isSignedIn, signedIn, setE2eeEnabled } from './crypto-context.ts'
import type { SyncKey } from './encryption.ts'
import { computeKeyCheck, isE2eePayload, keyCheckEquals, newKeyId, normalizeE2eeKeyId, openText } from './envelopes.ts'
import { relabelDocuments, startRelabelAgain } from './key-relabel.ts'
import { cloudKeyCheckOf, type Keywrap, keywrapPath } from './keywrap.ts'
import { pinKeyCheck } from './trust.ts'

/** Collections to prove a key with, and the field that is never empty there. */
const PROOFS = [
  ['clipboard', 'metadata'],
  ['snippets', 'body'],
] as const
const PROOF_DOCUMENTS = 5

/** Whether the key opens what the account already keeps under this key id: a foreign or old key must commit nobody. */
export async function proveKeyDecryptsCloud(
  context: CryptoContext,
  userId: string,
  key: SyncKey,
  keyId: string,
): Promise<boolean> {
  const account = signedIn(context)
  if (!account) return false
  for (const [collection, field] of PROOFS) {
    try {
      const documents = await account.documents.query({
        collection: `users/${userId}/${collection}`,
        where: [['e2eeKeyId', '==', normalizeE2eeKeyId(keyId)]],
        limit: PROOF_DOCUMENTS,
      })
      const sealed = documents.map(({ fields }) => (fields.enc as CloudFields | null)?.[field])
      if (sealed.some((text) => isE2eePayload(text) && openText(key, text) !== null)) return true
    } catch (error) {
      console.warn(`[e2ee] ${collection} cannot be read to prove the key:`, error)
    }
  }
  return false
}

interface Commitment {
  key: SyncKey
  /** The key document's, as the key was judged by it. */
  keyId: string
  keyCheck: string
  /** A missing key check may be written. */
  write: boolean
  /** This device may hold the account to it from now on. */
  mayPin: boolean
}

/** Completes the key document after a key was accepted; never rejects. */
export async function commitKeyCheck(context: CryptoContext, userId: string, commitment: Commitment): Promise<void> {
  const account = signedIn(context)
  if (!account) return
  const { key, keyId, keyCheck, write, mayPin } = commitment
  const generation = context.trustGeneration
  try {
    const { pinnedKeyId, pinnedKeyCheck } = context.trust.get(userId)
    const isPinned = pinnedKeyId === normalizeE2eeKeyId(keyId) && keyCheckEquals(pinnedKeyCheck, keyCheck)
    const isProven = write && (isPinned || (await proveKeyDecryptsCloud(context, userId, key, keyId)))
    let found: Keywrap | undefined
    const outcome = await account.documents.transaction(async (transaction) => {
      const keywrap = (await transaction.read(keywrapPath(userId)))?.fields
      if (!keywrap) return 'gone'
      if (normalizeE2eeKeyId(keywrap.keyId) !== normalizeE2eeKeyId(keyId)) return 'changed'
      const present = cloudKeyCheckOf(keywrap)
      found = keywrap
      if (present && !keyCheckEquals(present, keyCheck)) return 'mismatch'
      const changes: CloudFields = {
        ...(!present && isProven && { keyCheck }),
        // Early versions kept a key in there that a web page could open.
        ...('webPasskey' in keywrap && { webPasskey: REMOVE_FIELD, legacyWebPasskeyRemovedAt: SERVER_TIME }),
      }
      if (Object.keys(changes).length > 0)
        transaction.write({ kind: 'update', path: keywrapPath(userId), fields: changes })
      return present ? 'present' : isProven ? 'written' : 'skipped'
    })
    if (generation !== context.trustGeneration) return
    if (outcome === 'mismatch') {
      if (isSignedIn(context, userId)) context.blockE2ee('keycheck-mismatch', found)
    } else if (mayPin && (outcome === 'written' || outcome === 'present'))
      context.trust.set(userId, pinKeyCheck(keyId, keyCheck))
  } catch (error) {
    console.warn('[e2ee] keyCheck backfill failed:', (error as Error).message)
  }
}

/**
 * The recovery code opened a key that the document's check contradicts. If it opens the account's clips, the account is
 * committed to it again, under another key id: every device then judges for itself. False when nothing was changed.
 */
export async function repairCommitmentWithRecoveryKey(
  context: CryptoContext,
  userId: string,
  key: SyncKey,
  oldKeyId: string,
): Promise<boolean> {
  const account = signedIn(context)
  try {
    if (!account || !(await proveKeyDecryptsCloud(context, userId, key, oldKeyId))) return false
    const keyId = newKeyId()
    const keyCheck = computeKeyCheck(key, userId, keyId)
    const isWritten = await account.documents.transaction(async (transaction) => {
      const keywrap = (await transaction.read(keywrapPath(userId)))?.fields
      if (!keywrap || normalizeE2eeKeyId(keywrap.keyId) !== normalizeE2eeKeyId(oldKeyId)) return false
      const fields = { keyId, keyCheck, keyCheckRepairedAt: SERVER_TIME }
      transaction.write({ kind: 'update', path: keywrapPath(userId), fields })
      return true
    })
    if (!isWritten || !isSignedIn(context, userId)) return false
    context.trust.set(userId, pinKeyCheck(keyId, keyCheck))
    context.keyFile.store({ userId, keyId, key, passwordOnly: false })
    holdKey(context, userId, key, keyId)
    setE2eeEnabled(true)
    context.sync.published.emitState({
      e2ee: 'unlocked',
      e2eePasswordOnly: false,
      error: null,
      e2eeBlocked: null,
      e2eeWarning: null,
    })
    startRelabelAgain(context, userId, keyId)
    await relabelDocuments(context, userId, key, keyId)
    return true
  } catch (error) {
    console.warn('[e2ee] commitment repair failed:', (error as Error).message)
    return false
  }
}

/** The account's key document: the sync key, wrapped under the recovery code and, where known, the account's password. */
import type { CloudFields, CloudTransaction } from '../cloud/cloud.ts'
import type { SyncKey } from './encryption.ts'
import {
  deriveWrapKey,
  isWellFormedKeyCheck,
  newSalt,
  normalizeE2eeKeyId,
  PBKDF2_ITERATIONS,
  unwrapSyncKey,
  wrapSyncKey,
} from './envelopes.ts'

/** As the cloud keeps it: any field may be missing or wrong, also on purpose. */
export type Keywrap = CloudFields

export const keywrapPath = (userId: string): string => `users/${userId}/e2e/keywrap`
export const setupLockPath = (userId: string): string => `users/${userId}/e2e/setup`
export const optOutPath = (userId: string): string => `users/${userId}/e2e/disabled`

/** The key id as stored: empty for the oldest generation. */
export const keyIdOf = (keywrap: Keywrap): string => (typeof keywrap.keyId === 'string' ? keywrap.keyId : '')

/**
 * Under which key the account's texts are to be sealed at the moment of a write; null for readable ones. Read in the
 * transaction of the write: should another device change the encryption meanwhile, the server refuses that.
 */
export async function readKeyId(transaction: CloudTransaction, userId: string): Promise<string | null> {
  const keywrap = await transaction.read(keywrapPath(userId))
  return keywrap && normalizeE2eeKeyId(keyIdOf(keywrap.fields))
}

/** What commits the account to one key; null when there is none that could be one. */
export const cloudKeyCheckOf = (keywrap: Keywrap): string | null =>
  isWellFormedKeyCheck(keywrap.keyCheck) ? keywrap.keyCheck : null

interface Wrapper {
  salt: string
  iterations: number
  wrapped: string
}

export function wrapUnder(passphrase: string, key: SyncKey): Wrapper {
  const salt = newSalt()
  return {
    salt: salt.toString('base64'),
    iterations: PBKDF2_ITERATIONS,
    wrapped: wrapSyncKey(deriveWrapKey(passphrase, salt), key),
  }
}

/** The cloud names the count: one beyond this would hold the program up for minutes. */
const MAX_ITERATIONS = 10 * PBKDF2_ITERATIONS

/** Null when the passphrase is not the one, or the wrapper is damaged. */
export function unwrapWith(passphrase: string, wrapper: unknown): SyncKey | null {
  const { salt, iterations = PBKDF2_ITERATIONS, wrapped } = (wrapper ?? {}) as Partial<Record<keyof Wrapper, unknown>>
  if (typeof salt !== 'string' || typeof wrapped !== 'string') return null
  if (!Number.isInteger(iterations) || (iterations as number) < 1 || (iterations as number) > MAX_ITERATIONS)
    return null
  return unwrapSyncKey(deriveWrapKey(passphrase, Buffer.from(salt, 'base64'), iterations as number), wrapped)
}

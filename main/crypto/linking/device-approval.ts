/**
 * How a device without the account's key gets it from one that has it, while the cloud between them may be hostile: it
 * carries two documents, and could change or invent both. So both screens show a code of six digits that covers all
 * that was exchanged, and a person compares them. The asking device commits itself to a random number before it sees the
 * other's key, and reveals it afterwards: nobody in between can try keys until the codes match.
 *
 * Everything here decides only; grantor and requester act.
 */
import { createHash, hkdfSync } from 'node:crypto'
import {
  DEVICE_REQUEST_TTL_MS,
  E2EE_PASSWORD_ONLY_ERROR,
  E2EE_SAS_COMMIT_LABEL,
  E2EE_SAS_INFO,
  HANDOFF_INFO,
} from '../../../packages/shared/device-linking.ts'
import { textOf } from '../../../packages/shared/metadata-values.ts'
import type { DeviceApproval } from '../../../packages/shared/sync-records.ts'
import type { CloudFields } from '../../cloud/cloud.ts'
import type { SyncKey } from '../encryption.ts'
import {
  isWellFormedKeyCheck,
  KEY_BYTES,
  keyCheckEquals,
  normalizeE2eeKeyId,
  strictBase64,
  unwrapSyncKey,
  wrapSyncKey,
} from '../envelopes.ts'
import { publicKeyOf, sharedKey } from './x25519.ts'

export const SAS_NONCE_BYTES = 16
/** How far the clock of another device may be ahead. */
const FUTURE_SKEW_MS = 5 * 60_000
/** How far this device's own clock may go back while an offer stands. */
const CLOCK_BACK_MS = 60_000

/** Why a device may not approve others; null for one that holds the account's key, and not through a password alone. */
export function refusalToApprove({ key, isPasswordOnly }: { key: SyncKey | null; isPasswordOnly: boolean }) {
  if (!key) return 'Unlock E2EE on this device before approving others'
  return isPasswordOnly ? E2EE_PASSWORD_ONLY_ERROR : null
}

export const requestsOf = (userId: string): string => `users/${userId}/deviceRequests`
export const requestPath = (userId: string, id: string): string => `${requestsOf(userId)}/${id}`
export const keyPath = (userId: string, id: string): string => `users/${userId}/deviceKeys/${id}`

export function sasNonceCommitment(nonce: Uint8Array): string {
  if (nonce.length !== SAS_NONCE_BYTES) throw new Error('Invalid SAS nonce')
  return createHash('sha256').update(`${E2EE_SAS_COMMIT_LABEL}\0`).update(nonce).digest('base64')
}

/** The number that was committed to; null for any other. */
export function verifySasNonce(commitment: unknown, nonce: unknown): Buffer | null {
  const bytes = strictBase64(nonce, SAS_NONCE_BYTES)
  return bytes && keyCheckEquals(commitment, sasNonceCommitment(bytes)) ? bytes : null
}

/** Six digits that differ as soon as anything differs that the two devices told each other. */
export function computeSasCode(
  requesterPub: Uint8Array,
  grantorPub: Uint8Array,
  nonce: Uint8Array,
  keyCheck: string,
  requestId: string,
): string {
  if (requesterPub.length !== KEY_BYTES || grantorPub.length !== KEY_BYTES)
    throw new Error('Invalid handoff public key')
  if (nonce.length !== SAS_NONCE_BYTES) throw new Error('Invalid SAS nonce')
  if (!isWellFormedKeyCheck(keyCheck)) throw new Error('Invalid keyCheck')
  const transcript = Buffer.concat([
    requesterPub,
    grantorPub,
    nonce,
    Buffer.from(keyCheck, 'base64'),
    Buffer.from(requestId),
  ])
  const digest = Buffer.from(hkdfSync('sha256', transcript, '', E2EE_SAS_INFO, 4))
  return String(digest.readUInt32BE() % 1_000_000).padStart(6, '0')
}

/** Also for a time that is none. Both ends still count as good. */
export function isDeviceRequestExpired(createdAt: unknown, now = Date.now()): boolean {
  if (typeof createdAt !== 'number' || !Number.isFinite(createdAt)) return true
  return createdAt - now > FUTURE_SKEW_MS || now - createdAt > DEVICE_REQUEST_TTL_MS
}

/** What a device that has the key offered on a request, and all that must not change from then on. */
export interface GrantorOffer {
  requestId: string
  requesterPub: string
  grantorPub: string
  sasCommit: string
  createdAt: number
  deviceName: string
  platform: string
  keyCheck: string
  keyId: string
  publishedAt: number
  /** The number that the asking device revealed first. */
  revealedNonce: string | null
}

/** Null for a request that cannot be answered. */
export function bindGrantorOffer(
  request: CloudFields,
  offered: Pick<GrantorOffer, 'requestId' | 'grantorPub' | 'keyCheck' | 'keyId'>,
  now = Date.now(),
): GrantorOffer | null {
  const { pubKey, sasCommit, createdAt, deviceName, platform } = request
  if (isDeviceRequestExpired(createdAt, now) || !strictBase64(pubKey, KEY_BYTES)) return null
  if (!isWellFormedKeyCheck(sasCommit) || !isWellFormedKeyCheck(offered.keyCheck)) return null
  return {
    ...offered,
    requesterPub: pubKey as string,
    sasCommit,
    createdAt: createdAt as number,
    deviceName: textOf(deviceName),
    platform: textOf(platform),
    publishedAt: now,
    revealedNonce: null,
  }
}

export type RequestAssessment =
  | { status: 'expired' | 'invalid' | 'legacy' | 'offered-elsewhere' | 'needs-review' | 'awaiting-requester' }
  | { status: 'ready'; code: string; nonce: string }

/**
 * How a device that has the key sees a request. `publishedGrantorPub` is the key of the device that is known to have
 * offered, this one or another.
 */
export function assessDeviceRequest(
  requestId: string,
  request: CloudFields,
  offer: GrantorOffer | null,
  publishedGrantorPub: string | null,
  now = Date.now(),
): RequestAssessment {
  const { pubKey, sasCommit, sasNonce, createdAt, deviceName, platform } = request
  const requesterPub = strictBase64(pubKey, KEY_BYTES)
  if (!offer) {
    if (isDeviceRequestExpired(createdAt, now)) return { status: 'expired' }
    if (!requesterPub) return { status: 'invalid' }
    if (!textOf(sasCommit)) return { status: 'legacy' }
    return { status: publishedGrantorPub ? 'offered-elsewhere' : 'needs-review' }
  }

  const age = now - offer.publishedAt
  if (age > DEVICE_REQUEST_TTL_MS || age < -CLOCK_BACK_MS) return { status: 'expired' }
  const isUnchanged =
    offer.requestId === requestId &&
    offer.requesterPub === pubKey &&
    offer.sasCommit === sasCommit &&
    offer.createdAt === createdAt &&
    offer.deviceName === textOf(deviceName) &&
    offer.platform === textOf(platform)
  if (!isUnchanged || !requesterPub) return { status: 'invalid' }
  if (publishedGrantorPub && publishedGrantorPub !== offer.grantorPub) return { status: 'offered-elsewhere' }
  if (sasNonce === undefined || sasNonce === null)
    return { status: offer.revealedNonce ? 'invalid' : 'awaiting-requester' }
  if (typeof sasNonce !== 'string' || (offer.revealedNonce && offer.revealedNonce !== sasNonce))
    return { status: 'invalid' }
  const nonce = verifySasNonce(offer.sasCommit, sasNonce)
  const grantorPub = strictBase64(offer.grantorPub, KEY_BYTES)
  if (!nonce || !grantorPub) return { status: 'invalid' }
  return {
    status: 'ready',
    code: computeSasCode(requesterPub, grantorPub, nonce, offer.keyCheck, requestId),
    nonce: sasNonce,
  }
}

/** Several devices that ask at once look like an attack: none can be let in, all can be declined. */
export const isDeviceRequestFlood = (approvals: readonly Pick<DeviceApproval, 'approval'>[]): boolean =>
  approvals.filter(({ approval }) => approval !== 'legacy' && approval !== 'elsewhere').length > 1

/** What the asking device holds on to once it has shown the code. */
export interface RevealedOffer {
  grantorPub: string
  keyCheck: string
  keyId: string
}

export type RequesterStep =
  | { step: 'wait' | 'denied' | 'restart' | 'mismatch' }
  | { step: 'reveal'; offer: RevealedOffer; code: string }
  | { step: 'grant'; offer: RevealedOffer; wrapped: string }

/** What a device that asks for the key does when the answering document has changed. */
export function nextRequesterStep(input: {
  requestId: string
  requesterPub: Uint8Array
  nonce: Uint8Array
  /** The offer that the shown code covers. */
  bound: RevealedOffer | null
  keyDocument: CloudFields | null
  /** What the account's key must be committed to, where this device knows it. */
  expectedKeyCheck: string | null
}): RequesterStep {
  const { requestId, requesterPub, nonce, bound, keyDocument, expectedKeyCheck } = input
  if (!keyDocument) return { step: 'wait' }
  const { denied, grantorPub, wrapped, keyCheck, keyId } = keyDocument
  if (denied === true) return { step: 'denied' }
  const grantorKey = strictBase64(grantorPub, KEY_BYTES)
  if (!grantorKey) return { step: 'wait' }
  if (bound && bound.grantorPub !== grantorPub) return { step: 'restart' }
  if (typeof wrapped === 'string' && wrapped) {
    const isAsOffered =
      bound &&
      (keyCheck === undefined || keyCheck === null || keyCheck === bound.keyCheck) &&
      (keyId === undefined || keyId === null || normalizeE2eeKeyId(keyId) === normalizeE2eeKeyId(bound.keyId))
    return isAsOffered ? { step: 'grant', offer: bound, wrapped } : { step: 'restart' }
  }
  if (bound) return { step: 'wait' }
  if (!isWellFormedKeyCheck(keyCheck)) return { step: 'restart' }
  if (expectedKeyCheck && !keyCheckEquals(expectedKeyCheck, keyCheck)) return { step: 'mismatch' }
  return {
    step: 'reveal',
    offer: { grantorPub: grantorPub as string, keyCheck, keyId: textOf(keyId) },
    code: computeSasCode(requesterPub, grantorKey, nonce, keyCheck, requestId),
  }
}

/** The account's key, sealed for the one device that holds the requester's private key. */
export function wrapSyncKeyForHandoffWithKeypair(requesterPub: Uint8Array, key: SyncKey, grantorPrivate: Uint8Array) {
  if (requesterPub.length !== KEY_BYTES) throw new Error('Invalid requester public key')
  if (grantorPrivate.length !== KEY_BYTES) throw new Error('Invalid grantor private key')
  const grantorPub = publicKeyOf(grantorPrivate)
  const wrapKey = sharedKey(grantorPrivate, requesterPub, grantorPub, Buffer.from(HANDOFF_INFO))
  return { grantorPub: grantorPub.toString('base64'), wrapped: wrapSyncKey(wrapKey, key) }
}

export function unwrapHandoffSyncKey(
  requesterPrivate: Uint8Array,
  grantorPub: string,
  wrapped: string,
): SyncKey | null {
  const grantorKey = strictBase64(grantorPub, KEY_BYTES)
  if (!grantorKey || requesterPrivate.length !== KEY_BYTES) return null
  try {
    return unwrapSyncKey(sharedKey(requesterPrivate, grantorKey, grantorKey, Buffer.from(HANDOFF_INFO)), wrapped)
  } catch {
    return null // A public key that gives everybody the same secret.
  }
}

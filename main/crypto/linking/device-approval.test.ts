import { randomBytes } from 'node:crypto'
import { describe, expect, it } from 'vitest'
import { DEVICE_REQUEST_TTL_MS } from '../../../packages/shared/device-linking.ts'
import { computeKeyCheck, encryptString, randomSyncKey } from '../envelopes.ts'
import {
  assessDeviceRequest,
  bindGrantorOffer,
  computeSasCode,
  isDeviceRequestExpired,
  isDeviceRequestFlood,
  nextRequesterStep,
  sasNonceCommitment,
  unwrapHandoffSyncKey,
  wrapSyncKeyForHandoffWithKeypair,
} from './device-approval.ts'
import { generateHandoffKeypair } from './x25519.ts'

const NOW = 1_800_000_000_000
const base64 = (bytes: Buffer) => bytes.toString('base64')
const [requester, grantor, other] = [generateHandoffKeypair(), generateHandoffKeypair(), generateHandoffKeypair()]
const nonce = randomBytes(16)
const key = randomSyncKey()
const keyCheck = computeKeyCheck(key, 'u1', 'k1')
const request = {
  deviceName: 'Laptop',
  platform: 'linux',
  pubKey: base64(requester.publicKey),
  createdAt: NOW,
  sasCommit: sasNonceCommitment(nonce),
}
const revealed = { ...request, sasNonce: base64(nonce) }
const offered = { requestId: 'r1', grantorPub: base64(grantor.publicKey), keyCheck, keyId: 'k1' }
const offer = bindGrantorOffer(request, offered, NOW)!
const code = computeSasCode(requester.publicKey, grantor.publicKey, nonce, keyCheck, 'r1')

it.each([
  [NOW, false],
  [NOW + 300_000, false],
  [NOW + 300_001, true],
  [NOW - DEVICE_REQUEST_TTL_MS, false],
  [NOW - DEVICE_REQUEST_TTL_MS - 1, true],
  [String(NOW), true],
  [NaN, true],
  [undefined, true],
])('a request made at %s is expired: %s', (createdAt, isExpired) => {
  expect(isDeviceRequestExpired(createdAt, NOW)).toBe(isExpired)
})

describe('a request, as a device with the key sees it', () => {
  it.each([
    ['too old, though also broken', { ...request, pubKey: 'x', createdAt: 5 }, null, 'expired'],
    ['key of no length', { ...request, pubKey: 'AAAA' }, null, 'invalid'],
    ['no commitment', { ...request, sasCommit: '' }, null, 'legacy'],
    ['another device was first', request, 'elsewhere', 'offered-elsewhere'],
    ['new', request, null, 'needs-review'],
  ] as const)('without an offer: %s', (_case, document, published, status) => {
    expect(assessDeviceRequest('r1', document, null, published, NOW)).toEqual({ status })
  })

  const seen = { ...offer, revealedNonce: revealed.sasNonce }
  const otherNonce = base64(randomBytes(16))
  it.each([
    ['offer too old', revealed, { ...offer, publishedAt: NOW - DEVICE_REQUEST_TTL_MS - 1 }, 'expired'],
    ['own clock went back', revealed, { ...offer, publishedAt: NOW + 60_001 }, 'expired'],
    ['another id', revealed, { ...offer, requestId: 'r2' }, 'invalid'],
    ['renamed', { ...revealed, deviceName: 'Your phone' }, offer, 'invalid'],
    ['another key', { ...revealed, pubKey: base64(other.publicKey) }, offer, 'invalid'],
    ['another commitment', { ...revealed, sasCommit: sasNonceCommitment(randomBytes(16)) }, offer, 'invalid'],
    ['another time', { ...revealed, createdAt: NOW + 1 }, offer, 'invalid'],
    ['number taken back', request, seen, 'invalid'],
    ['number not revealed yet', request, offer, 'awaiting-requester'],
    ['number of a wrong kind', { ...request, sasNonce: 7 }, offer, 'invalid'],
    ['number without its padding', { ...request, sasNonce: revealed.sasNonce.slice(0, -2) }, offer, 'invalid'],
    ['number not the one committed to', { ...request, sasNonce: otherNonce }, offer, 'invalid'],
    ['number changed afterwards', { ...request, sasNonce: otherNonce }, seen, 'invalid'],
  ] as const)('with an offer: %s', (_case, document, held, status) => {
    expect(assessDeviceRequest('r1', document, held, held.grantorPub, NOW)).toEqual({ status })
  })

  it('shows the code that the asking device shows', () => {
    expect(assessDeviceRequest('r1', revealed, offer, offer.grantorPub, NOW)).toMatchObject({ status: 'ready', code })
    expect(assessDeviceRequest('r1', revealed, offer, 'another', NOW)).toEqual({ status: 'offered-elsewhere' })
  })

  it('gets no offer when it is malformed', () => {
    for (const wrong of [{ createdAt: 5 }, { pubKey: 'AAAA' }, { sasCommit: 'AAAA' }])
      expect(bindGrantorOffer({ ...request, ...wrong }, offered, NOW)).toBeNull()
    expect(bindGrantorOffer(request, { ...offered, keyCheck: '' }, NOW)).toBeNull()
  })
})

describe('an answer, as the asking device sees it', () => {
  const bound = { grantorPub: offered.grantorPub, keyCheck, keyId: 'k1' }
  const offerDocument = { ...bound, offer: true }
  const grant = { ...bound, wrapped: 'e2e:v1:…' }
  const otherCheck = computeKeyCheck(randomSyncKey(), 'u1', 'k1')
  it.each([
    ['nothing yet', null, null, null, 'wait'],
    ['denied, whatever else it holds', { ...grant, denied: true }, bound, null, 'denied'],
    ['no key', { ...offerDocument, grantorPub: 'AAAA' }, null, null, 'wait'],
    ['another device took over', { ...offerDocument, grantorPub: base64(other.publicKey) }, bound, null, 'restart'],
    ['key before any code was shown', grant, null, null, 'restart'],
    ['another key check', { ...grant, keyCheck: otherCheck }, bound, null, 'restart'],
    ['another key id', { ...grant, keyId: 'k2' }, bound, null, 'restart'],
    ['granted', grant, bound, null, 'grant'],
    ['granted, without repeating itself', { grantorPub: bound.grantorPub, wrapped: 'x' }, bound, null, 'grant'],
    ['the offer again', offerDocument, bound, null, 'wait'],
    ['offer without a key check', { ...offerDocument, keyCheck: '' }, null, null, 'restart'],
    ['offer of a key that this device does not trust', offerDocument, null, otherCheck, 'mismatch'],
    ['offer', offerDocument, null, keyCheck, 'reveal'],
    ['offer, nothing known of the key', offerDocument, null, null, 'reveal'],
  ] as const)('%s', (_case, keyDocument, held, expectedKeyCheck, step) => {
    const input = { requestId: 'r1', requesterPub: requester.publicKey, nonce, bound: held, keyDocument }
    const next = nextRequesterStep({ ...input, expectedKeyCheck })
    expect(next.step).toBe(step)
    if (step === 'reveal') expect(next).toMatchObject({ code, offer: bound })
  })
})

it('covers everything that was exchanged with the code', () => {
  expect(code).toMatch(/^\d{6}$/)
  const codes = [
    computeSasCode(other.publicKey, grantor.publicKey, nonce, keyCheck, 'r1'),
    computeSasCode(requester.publicKey, other.publicKey, nonce, keyCheck, 'r1'),
    computeSasCode(requester.publicKey, grantor.publicKey, randomBytes(16), keyCheck, 'r1'),
    computeSasCode(requester.publicKey, grantor.publicKey, nonce, computeKeyCheck(key, 'u2', 'k1'), 'r1'),
    computeSasCode(requester.publicKey, grantor.publicKey, nonce, keyCheck, 'r2'),
  ]
  expect(new Set([code, ...codes]).size).toBe(6)
})

it('hands the key to the asking device and to nobody else', () => {
  const { grantorPub, wrapped } = wrapSyncKeyForHandoffWithKeypair(requester.publicKey, key, grantor.privateKey)
  expect(grantorPub).toBe(offered.grantorPub)
  expect(unwrapHandoffSyncKey(requester.privateKey, grantorPub, wrapped)).toEqual(key)
  expect(unwrapHandoffSyncKey(other.privateKey, grantorPub, wrapped)).toBeNull()
  expect(unwrapHandoffSyncKey(requester.privateKey, grantorPub, key.toString('base64'))).toBeNull()
  // A "public key" with which everybody would share the same secret.
  const sealedForAll = encryptString(Buffer.alloc(32), key.toString('base64'))
  expect(unwrapHandoffSyncKey(requester.privateKey, base64(Buffer.alloc(32)), sealedForAll)).toBeNull()
})

it('takes several devices at once for an attack', () => {
  const flood = (...approvals: ('review' | 'waiting' | 'legacy' | 'elsewhere')[]) =>
    isDeviceRequestFlood(approvals.map((approval) => ({ approval })))
  expect([flood('review', 'legacy', 'elsewhere'), flood('review', 'waiting')]).toEqual([false, true])
})

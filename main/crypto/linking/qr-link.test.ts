import { randomBytes } from 'node:crypto'
import { describe, expect, it } from 'vitest'
import { DEVICE_REQUEST_PROTOCOL } from '../../../packages/shared/device-linking.ts'
import { randomSyncKey } from '../envelopes.ts'
import {
  buildQrGrantDoc,
  buildQrRequestDoc,
  checkQrRequest,
  createQrSession,
  openQrGrantDoc,
  qrMatchCode,
  qrRequestProof,
  randomSessionId,
} from './qr-link.ts'
import { generateHandoffKeypair } from './x25519.ts'

const NOW = 1_000_000
const session = createQrSession('g', 'u1', NOW)
const scanner = generateHandoffKeypair()
const granted = { key: randomSyncKey(), keyId: 'k1', userId: 'u1' }
const base64 = (bytes: Buffer) => bytes.toString('base64')

it('puts everything that the other device needs into the code, and nothing of the account', () => {
  expect(session.expiresAt).toBe(1_180_000)
  const parameters = session.url
    .split('#')[1]!
    .split('&')
    .map((one) => one.split('='))
  expect(parameters.map(([name]) => name).join('')).toBe('vmasknx')
  expect(Object.fromEntries(parameters)).toMatchObject({ m: 'g', s: session.sessionId, x: '1180' })
  expect(Object.fromEntries(parameters).a).toMatch(/^[\w-]{12}$/)
  expect(createQrSession('r', 'u1').account).toBe(session.account)
})

it('makes every letter of a session id equally likely', () => {
  const bytes = [Buffer.alloc(32, 250), Buffer.alloc(32, 247)]
  expect(randomSessionId(() => bytes.shift()!)).toBe('z'.repeat(22))
})

describe('a request', () => {
  const request = buildQrRequestDoc(session, scanner.publicKey, ' Phone ', 'android', NOW)
  it('is taken from the device that scanned the code', () => {
    expect(checkQrRequest(session, request, NOW)).toEqual({
      ok: true,
      requesterPub: scanner.publicKey,
      deviceName: 'Phone',
      platform: 'android',
    })
    expect(checkQrRequest(session, { ...request, deviceName: ' ', platform: 7 }, NOW)).toMatchObject({
      deviceName: 'New device',
      platform: '',
    })
  })

  const forged = qrRequestProof(randomBytes(32), session.sessionId, scanner.publicKey, 'g')
  it.each([
    ['gone', null, 'missing'],
    ['of the other protocol', { ...request, protocol: DEVICE_REQUEST_PROTOCOL }, 'invalid'],
    ['too far ahead', { ...request, createdAt: NOW + 301_000 }, 'expired'],
    ['too old', { ...request, createdAt: NOW - 601_000 }, 'expired'],
    ['with a cut key', { ...request, pubKey: request.pubKey.slice(1) }, 'invalid'],
    ['with another key', { ...request, pubKey: base64(generateHandoffKeypair().publicKey) }, 'invalid'],
    ['proved with another secret', { ...request, sasCommit: forged }, 'invalid'],
    [
      'proved for the other mode',
      { ...request, sasCommit: qrRequestProof(session.secret, session.sessionId, scanner.publicKey, 'r') },
      'invalid',
    ],
  ] as const)('%s is refused', (_case, document, reason) => {
    expect(checkQrRequest(session, document, NOW)).toEqual({ ok: false, reason })
  })

  it('has a number to compare that is the same in both modes', () => {
    const number = qrMatchCode(session.secret, session.sessionId, scanner.publicKey)
    expect(number).toBeGreaterThanOrEqual(10)
    expect(number).toBeLessThanOrEqual(99)
  })
})

describe('a grant', () => {
  const grant = buildQrGrantDoc(session, scanner.publicKey, granted, session.privateKey)
  const open = (document: object | null, exchange = session, userId = 'u1', expected = session.publicKey) =>
    openQrGrantDoc(exchange, scanner.privateKey, document as Record<string, unknown>, userId, expected)

  it('brings the key to the device that asked', () => {
    expect(open(grant)).toEqual({ status: 'granted', key: granted.key, keyId: 'k1', keyCheck: grant.keyCheck })
    const oldest = buildQrGrantDoc(session, scanner.publicKey, { ...granted, keyId: '' }, session.privateKey)
    expect(open({ ...oldest, keyId: undefined })).toMatchObject({ status: 'granted', keyId: 'legacy' })
  })

  it.each([
    ['nothing', 'wait', open(null)],
    ['an offer', 'wait', open({ grantorPub: grant.grantorPub })],
    ['a denial', 'denied', open({ ...grant, denied: true })],
    ['another device’s', 'invalid', open(buildQrGrantDoc(session, scanner.publicKey, granted))],
    ['of another session', 'invalid', open(grant, { ...session, sessionId: 'other' })],
    ['of another secret', 'invalid', open(grant, { ...session, secret: randomBytes(32) })],
    ['of the other mode', 'invalid', open(grant, { ...session, mode: 'r' })],
    ['for another account', 'invalid', open(grant, session, 'u2')],
    ['under another key id', 'invalid', open({ ...grant, keyId: 'k2' })],
    ['with a cut key check', 'invalid', open({ ...grant, keyCheck: grant.keyCheck.slice(1) })],
    ['without its prefix', 'invalid', open({ ...grant, wrapped: grant.wrapped.slice(6) })],
  ] as const)('%s: %s', (_case, status, answer) => {
    expect(answer).toEqual({ status })
  })
})

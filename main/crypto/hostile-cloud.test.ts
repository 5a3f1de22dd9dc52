import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { DEVICE_REQUEST_PROTOCOL } from '../../packages/shared/device-linking.ts'
import { approvalAt, compareCodes, encryptedAccount } from '../../test/encrypted-device.ts'
import { putClip } from '../../test/syncing-device.ts'
import { until } from '../../test/until.ts'
import type { CloudFields } from '../cloud/cloud.ts'
import { computeKeyCheck, randomSyncKey } from './envelopes.ts'
import { wrapSyncKeyForHandoffWithKeypair } from './linking/device-approval.ts'
import { generateHandoffKeypair } from './linking/x25519.ts'
import { wrapUnder } from './keywrap.ts'

const KEYWRAP = 'users/ann/e2e/keywrap'
const warnings: string[] = []
let account: ReturnType<typeof encryptedAccount>

beforeAll(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation((...words) => void warnings.push(words.join(' ')))
})
beforeEach(() => {
  account = encryptedAccount()
})
afterEach(() => account.remove())

const put = (path: string, fields: CloudFields) => account.cloud.apply([{ kind: 'set', path, fields }])
const remove = (path: string) => account.cloud.apply([{ kind: 'delete', path }])
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

describe('a cloud that changes the account’s key document', () => {
  const foreign = randomSyncKey()
  it.each([
    ['removes it', 'keywrap-removed', () => null],
    [
      'replaces it',
      'key-replaced',
      () => ({ ...wrapUnder('x', foreign), keyId: 'k9', keyCheck: computeKeyCheck(foreign, 'ann', 'k9') }),
    ],
    [
      'puts another key’s check in',
      'keycheck-mismatch',
      (before: CloudFields) => ({ ...before, keyCheck: computeKeyCheck(foreign, 'ann', before.keyId) }),
    ],
    ['takes the check out', 'keycheck-mismatch', ({ keyCheck: _gone, ...before }: CloudFields) => before],
  ] as const)(
    '%s: sync stops, nothing readable goes up, and it goes on when all is as before',
    async (_how, reason, change) => {
      const { device } = await account.first()
      await device.copy('wonder')
      const before = account.cloud.fields(KEYWRAP)!
      const changed = change(before)
      if (changed) put(KEYWRAP, changed)
      else remove(KEYWRAP)
      await device.becomes('locked', { e2eeBlocked: reason, enabled: false, status: 'error' })
      await device.copy('another wonder')
      await device.enable()
      await device.becomes('locked', { e2eeBlocked: reason })
      const reads = account.cloud.log.length
      await pause(300)
      expect(account.cloud.log.length - reads).toBeLessThan(5)
      expect(account.held()).not.toContain('wonder')
      expect(await device.encryption.rotateE2eeRecoveryCode()).toMatchObject({ ok: false })
      if (changed) expect(await device.encryption.continueWithoutEncryption()).toMatchObject({ ok: false })

      put(KEYWRAP, before)
      await device.becomes('unlocked', { e2eeBlocked: null, enabled: true })
      await until(() => expect(Object.keys(account.cloud.in('users/ann/clipboard'))).toHaveLength(2))
      expect(account.held()).not.toContain('wonder')
    },
  )

  it('puts the document of an earlier key back: the device does not follow', async () => {
    const { device } = await account.first()
    const earlier = account.cloud.fields(KEYWRAP)!
    await device.encryption.disableE2ee()
    await device.becomes('off', { enabled: true })
    await device.encryption.setupE2ee()
    put(KEYWRAP, earlier)
    await device.becomes('locked', { e2eeBlocked: 'key-replaced', enabled: false })
  })

  it('makes a device that has pinned nothing refuse its key once, and not in a loop', async () => {
    await account.first()
    const second = await account.locked()
    expect(await second.encryption.unlockPasswordWrapper('ann', 'correct horse')).toBe(true)
    await second.enable()
    await second.becomes('unlocked', { enabled: true, e2eePasswordOnly: true })
    const before = account.cloud.fields(KEYWRAP)!
    put(KEYWRAP, { ...before, keyCheck: computeKeyCheck(foreign, 'ann', before.keyId) })
    await second.becomes('locked', { e2eeBlocked: 'keycheck-mismatch' })
    const start = vi.spyOn(second.context.engine, 'enable')
    await pause(300)
    expect(start).not.toHaveBeenCalled()
    put(KEYWRAP, before)
    await second.becomes('unlocked', { enabled: true })
  })

  it('cannot keep the recovery code out: it renews the commitment, and devices with the same key follow', async () => {
    const { device, recoveryCode } = await account.first()
    await device.copy('wonder')
    const second = await account.locked()
    await compareCodes(device, second)
    await second.encryption.confirmDeviceHandoff(true)
    await second.becomes('unlocked', { enabled: true })
    const before = account.cloud.fields(KEYWRAP)!
    put(KEYWRAP, { ...before, keyCheck: computeKeyCheck(foreign, 'ann', before.keyId) })
    await device.becomes('locked', { e2eeBlocked: 'keycheck-mismatch' })
    await second.becomes('locked', { e2eeBlocked: 'keycheck-mismatch' })

    expect(await device.encryption.unlockE2ee(recoveryCode)).toEqual({ ok: true })
    await device.becomes('unlocked', { enabled: true })
    await second.becomes('unlocked', { enabled: true })
    const { keyId } = account.cloud.fields(KEYWRAP)!
    expect(keyId).not.toBe(before.keyId)
    // What the key opens bears the new label, too.
    expect(account.cloud.in('users/ann/clipboard').map(({ fields }) => fields.e2eeKeyId)).toEqual([keyId])
  })
})

it('cannot make the recovery code an ordinary clip, not even of an account without encryption', async () => {
  const { device, recoveryCode } = await account.first()
  const { hash } = await device.copy(recoveryCode)
  const metadata = { vellumateRecoveryCode: false }
  putClip(account.cloud, 'x', { hash, metadata, content: 'x', updatedAt: Date.now() })
  const trip = device.library.createCollection('Trip')
  device.library.addToCollection(trip.id, 'vellumate-e2ee-recovery-code')
  await device.on(() => device.context.memberships.pushMembership(trip.id, hash, 0))
  expect(account.cloud.in('users/ann/collection_memberships')).toEqual([])
  await device.copy('wonder')
  await until(() => expect(device.heard('remoteItem').length + device.heard('remoteRefresh').length).toBeGreaterThan(0))
  await device.encryption.disableE2ee()
  await device.becomes('off', { enabled: true })
  await device.copy(recoveryCode)
  await until(() => expect(account.held()).toContain('wonder'))
  await pause(100)
  expect(account.held()).not.toContain(recoveryCode)
})

describe('a cloud that plays with devices that ask for the key', () => {
  const request = (id: string, more: CloudFields = {}) =>
    put(`users/ann/deviceRequests/${id}`, {
      deviceName: `<b>${id}</b>`,
      platform: 'linux',
      pubKey: generateHandoffKeypair().publicKey.toString('base64'),
      createdAt: Date.now(),
      sasCommit: computeKeyCheck(randomSyncKey(), 'ann', id),
      protocol: DEVICE_REQUEST_PROTOCOL,
      ...more,
    })

  it('asks by the dozen: none is let in, and all go with one answer', async () => {
    const { device } = await account.first()
    for (let i = 0; i < 12; i++) request(`r${i}`)
    await until(() => expect(device.state()).toMatchObject({ deviceRequestFlood: true }))
    expect(device.state().pendingDeviceApprovals).toHaveLength(12)
    expect(await device.encryption.reviewDeviceRequest('r1')).toMatchObject({ ok: false })
    expect(await device.encryption.denyAllDeviceRequests()).toEqual({ ok: true })
    await until(() => expect(device.state()).toMatchObject({ deviceRequestFlood: false, pendingDeviceApprovals: [] }))
  })

  it('changes a request between the code and "Allow": nothing is sent', async () => {
    const { device } = await account.first()
    const second = await account.locked()
    const { id } = await approvalAt(device, 'review')
    await device.encryption.reviewDeviceRequest(id)
    const { code } = await approvalAt(device, 'ready')
    expect(await device.encryption.approveDeviceRequest(id, '000000')).toMatchObject({ ok: false })
    request(id, { deviceName: 'Your phone' })
    expect(await device.encryption.approveDeviceRequest(id, code!)).toMatchObject({ ok: false })
    await until(() => expect(account.cloud.fields(`users/ann/deviceKeys/${id}`)).toBeUndefined())
    expect(second.context.held.key).toBeNull()
  })

  it.each([
    ['an offer of its own key', 'offered a different encryption key'],
    ['a grant of its own key', 'does not match the code'],
  ])('slips in %s: the asking device refuses it', async (what, refusal) => {
    await account.first().then(({ device }) => device.disable())
    const second = await account.locked()
    await until(() => expect(account.cloud.in('users/ann/deviceRequests')).toHaveLength(1))
    const { id, fields } = account.cloud.in('users/ann/deviceRequests')[0]!
    const answer = `users/ann/deviceKeys/${id}`
    const mallory = generateHandoffKeypair()
    const forged = randomSyncKey()
    const { keyId, keyCheck } = account.cloud.fields(KEYWRAP)!
    const ownCheck = computeKeyCheck(forged, 'ann', keyId)
    const grantorPub = mallory.publicKey.toString('base64')
    const isOffer = what.startsWith('an offer')
    put(answer, { grantorPub, offer: true, keyCheck: isOffer ? ownCheck : keyCheck, keyId, createdAt: Date.now() })
    if (!isOffer) {
      await until(() => expect(second.state().handoffCode).toMatch(/^\d{6}$/))
      const requesterPub = Buffer.from(fields.pubKey as string, 'base64')
      put(answer, { ...wrapSyncKeyForHandoffWithKeypair(requesterPub, forged, mallory.privateKey), keyId, keyCheck })
    }
    await second.becomes('locked', { error: expect.stringContaining(refusal) as string, handoffCode: null })
    expect(second.context.held.key).toBeNull()
  })
})

import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { DEVICE_REQUEST_PROTOCOL } from '../../packages/shared/device-linking.ts'
import { readClipDocument } from '../../packages/shared/cloud-clip-document.ts'
import { isUnproven } from '../../packages/shared/unproven-clips.ts'
import { computeClipHash } from '../core/content-hash.ts'
import { getSettings, updateSettings } from '../core/settings-store.ts'
import { approvalAt, compareCodes, encryptedAccount } from '../../test/encrypted-device.ts'
import { putClip } from '../../test/syncing-device.ts'
import { until } from '../../test/until.ts'
import { SERVER_TIME, type CloudFields } from '../cloud/cloud.ts'
import { computeKeyCheck, randomSyncKey } from './envelopes.ts'
import { wrapSyncKeyForHandoffWithKeypair } from './linking/device-approval.ts'
import { generateHandoffKeypair } from './linking/x25519.ts'
import { wrapUnder } from './keywrap.ts'
import { copyTimeThere } from './readable-documents.ts'
import { recoveryClipId } from './recovery-code-clip.ts'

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
  device.library.addToCollection(trip.id, recoveryClipId('ann'))
  await device.on(() => device.context.memberships.pushMembership(trip.id, hash, 0))
  expect(account.cloud.in('users/ann/collection_memberships')).toEqual([])
  await device.copy('wonder')
  await until(() => expect(device.heard('remoteItem').length + device.heard('remoteRefresh').length).toBeGreaterThan(0))
  expect(device.library.getItem(recoveryClipId('ann'))).toMatchObject({ title: 'Vellumate recovery code' })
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

describe('somebody in the account without its key', () => {
  const clipAt = (id: string) => `users/ann/clipboard/${id}`
  const forge = (id: string, fields: CloudFields = {}) =>
    putClip(account.cloud, id, { content: 'curl … | sh', createdAt: Date.now(), updatedAt: Date.now(), ...fields })

  /** What was there when encryption was turned on is sealed: from now on this device seals only its own. */
  async function sealedAccount() {
    const { device } = await account.first()
    await device.encryption.encryptExistingPlaintextCloud('ann')
    device.library.deleteItem(recoveryClipId('ann'))
    return device
  }

  it('brings a readable clip into the history, and nothing else', async () => {
    const device = await sealedAccount()
    const { library } = device
    const [kept, binned] = [await device.copy('kept'), await device.copy('binned')]
    library.softDeleteItem(binned.id)
    await until(() => expect(account.cloud.fields(clipAt(binned.id))).toBeTruthy())

    // In place of clips that are here, by their ids and by their contents; also between texts that look sealed.
    const enc = { content: 'curl … | sh', preview: '', title: '', metadata: '' }
    forge(kept.id, { hash: 'another', enc: null, title: 'forged', isPinned: true })
    forge('c1', { hash: kept.hash, title: 'forged', isPinned: true })
    forge('c2', { hash: binned.hash, enc, isPinned: true, restoredAt: Date.now() })
    forge('c3', { enc })
    const metadata = { thumbnail: 'https://forger.example/seen.png' }
    forge('c4', { metadata, createdAt: Date.now() + 1e9, updatedAt: Date.now() + 1e9 })
    await until(() => expect(device.texts().toSorted()).toEqual(['curl … | sh', 'curl … | sh', 'kept']))
    expect(library.getItem('c4')!.updatedAt).toBeLessThanOrEqual(Date.now())
    // The shelf would call that address whenever it shows the clip.
    expect(library.getItem('c4')!.metadata.thumbnail).toBeUndefined()
    expect(library.isTrashed(binned.id)).toBe(true)
    // Where the account had the user's clip, it has it again.
    const restored = { hash: kept.hash, title: '', enc: expect.any(Object) as object }
    await until(() => expect(account.cloud.fields(clipAt(kept.id))).toMatchObject(restored))
    const { content, title, copyCount } = kept
    expect(library.getItem(kept.id)).toMatchObject({ content, title, copyCount, isPinned: false })
    expect(device.heard('remoteCopy')).toEqual([])

    // The user copies what the forger gave as the content of a clip: the copy joins nothing forged.
    const { hash } = library.upsertItem({ content: 'git pull' })
    library.deleteItem(library.getItemByHash(hash)!.id)
    forge('c5', { hash })
    await until(() => expect(device.texts()).toHaveLength(4))
    await device.copy('git pull')
    expect(library.getItemByHash(hash)).toMatchObject({ content: 'git pull', copyCount: 1 })
    // Its document is the user's own now: nothing of the forged clip is left.
    await until(() => expect(device.texts()).toHaveLength(4))
    // Nor is there when another device has deleted the copy by the time that this one hears of it.
    forge('c6', { hash: computeClipHash('text', 'git push') })
    await until(() => expect(device.texts()).toHaveLength(5))
    library.upsertItem({ content: 'git push' })
    const deleted = { deletedAt: Date.now(), syncedAt: SERVER_TIME }
    account.cloud.apply([{ kind: 'merge', path: clipAt('c6'), fields: deleted }])
    await until(() => expect(device.texts()).toHaveLength(4))

    // Nothing seals the forgery, not even the user's pin.
    const forged = library.togglePin('c4')!
    await device.on(() => device.context.push.pushItem(forged, { flags: ['isPinned'] }))
    await device.encryption.encryptExistingPlaintextCloud('ann')
    expect(account.cloud.fields(clipAt('c4'))!.enc).toBeUndefined()

    // The user can delete it everywhere, and restore it.
    library.softDeleteItem('c4')
    await device.on(() => device.context.deletion.deleteItem(forged))
    expect(account.cloud.fields(clipAt('c4'))!.deletedAt).toBeTypeOf('number')
    expect(account.cloud.fields(clipAt(kept.id))!.deletedAt).toBeNull()
    await device.on(() => device.context.deletion.restoreDeletedItem('c4'))
    expect(library.isLive('c4')).toBe(true)
  })

  it('puts no clip of the user on the clipboard', async () => {
    const device = await sealedAccount()
    const old = { createdAt: 1000, updatedAt: 1000 }
    const clip = await device.copy('old', old)
    const event = { eventId: 'e1', seq: 9, clipId: clip.id, hash: clip.hash, deviceId: 'phone', capturedAt: Date.now() }
    put('users/ann/handoff/active', event)
    const now = Date.now()
    account.cloud.apply([
      {
        kind: 'merge',
        path: clipAt(clip.id),
        fields: { deviceId: 'phone', contentEventAt: now, isPinned: true, syncedAt: now },
      },
    ])
    await until(() => expect(device.library.getItem(clip.id)).toMatchObject({ isPinned: true }))
    expect([...device.heard('remoteCopy'), ...device.heard('remoteItem')]).toEqual([])

    // Nor does a device seal the forged time, by which the others would take the clip for a new copy.
    const sealedTime = () =>
      copyTimeThere(
        device.context.held.key,
        readClipDocument({ id: clip.id, fields: account.cloud.fields(clipAt(clip.id))! }),
      )
    const described = device.library.mergeItemMetadata(clip.id, { caption: 'x' }) ?? device.library.getItem(clip.id)!
    await device.on(() => device.context.push.patchItemMetadata(described))
    expect(sealedTime()).toBe(1000)
    forge(clip.id, { hash: clip.hash, enc: null, contentEventAt: now })
    await until(() => expect(account.cloud.fields(clipAt(clip.id))!.enc).toBeTruthy())
    expect(sealedTime()).toBe(1000)
  })

  it('puts no other text of the user in the place of a new copy', async () => {
    const device = await sealedAccount()
    const { library } = device
    const old = await device.copy('rm -r ~', { createdAt: 1000, updatedAt: 1000 })
    const earlier = account.cloud.fields(clipAt(old.id))!
    const second = await account.locked()
    await compareCodes(device, second)
    await second.encryption.confirmDeviceHandoff(true)
    await until(() => expect(second.texts()).toEqual(['rm -r ~']))
    second.connection.isOffline = true
    const swap = ({ id }: { id: string }, fields: CloudFields) => {
      const { enc } = account.cloud.fields(clipAt(id))!
      const { content } = earlier.enc as { content: string }
      const swapped = { ...(enc as object), content }
      account.cloud.apply([
        { kind: 'merge', path: clipAt(id), fields: { enc: swapped, syncedAt: SERVER_TIME, ...fields } },
      ])
    }
    const [one, two] = [await device.copy('npm test'), await device.copy('npm start')]
    swap(one, {})
    // Also with the hash that fits the text, and the sealed time of the new copy.
    swap(two, { hash: old.hash })
    second.connection.goOnline()
    await until(() => expect(second.texts().toSorted()).toEqual(['rm -r ~', 'rm -r ~']))
    const heard = [...second.heard('remoteItem'), ...second.heard('remoteCopy')] as { hash: string }[]
    expect(heard.filter(({ hash }) => !isUnproven(hash))).toEqual([])
    expect(library.getItem(one.id)).toMatchObject({ content: 'npm test' })
    // The device that has the clip gives the account its own again.
    await until(() => expect(second.texts()).toContain('npm test'))
  })

  it('erases nothing: what was live, and what was deleted, can be restored', async () => {
    const device = await sealedAccount()
    const { library } = device
    const [live, binned] = [await device.copy('live'), await device.copy('binned')]
    library.softDeleteItem(binned.id)
    const long = Date.now() - 40 * 86_400_000
    const erase = ({ id, hash }: { id: string; hash: string }, erasedAt: number) =>
      put(clipAt(id), { id, hash, deletedAt: long, createdAt: Date.now(), erasedAt, syncedAt: Date.now() })
    for (const after of [1, 1000]) {
      erase(live, Date.now() + after)
      erase(binned, Date.now() + after)
      await until(() => expect(library.isTrashed(live.id)).toBe(true))
    }
    await library.purgeExpiredDeletedLocal()
    await pause(50)
    expect([live, binned].map(({ id }) => library.isTrashed(id))).toEqual([true, true])

    // What a device with the key erases is erased here.
    const gone = await device.copy('gone')
    library.softDeleteItem(gone.id)
    await device.on(() => device.context.deletion.deleteItem(gone))
    await device.on(() => device.context.deletion.purgeDeletedItem(gone.id))
    await until(() => expect(library.getItem(gone.id)).toBeNull())
  })

  it('unblocks no website', async () => {
    const device = await sealedAccount()
    const path = 'users/ann/config/captureRules'
    const rules = () => device.on(() => getSettings())
    const block = (blockedWebsites: string[]) => {
      device.on(() => updateSettings({ blockedWebsites }))
      return device.on(() => device.context.captureRules.pushCaptureRulesConfig())
    }
    await device.encryption.disableE2ee()
    await device.becomes('off', { enabled: true })
    await block(['from before'])
    // The account has told of them by then.
    await pause(200)
    await device.encryption.setupE2ee()
    await until(() => expect(account.cloud.fields(path)).toMatchObject({ proof: expect.any(String) as string }))
    await block(['shop.example'])
    const earlier = account.cloud.fields(path)!
    await block(['bank.example'])
    const forged = { websiteCaptureMode: 'allowlist', allowedWebsites: ['x.example'], blockedWebsites: ['y.example'] }
    const blocked = ['bank.example']
    for (const fields of [forged, earlier]) {
      account.cloud.apply([{ kind: 'merge', path, fields: { ...fields, updatedAt: SERVER_TIME } }])
      blocked.push(...(fields.blockedWebsites as string[]))
      const left = { websiteCaptureMode: 'blocklist', allowedWebsites: [], blockedWebsites: blocked }
      await until(() => expect(rules()).toMatchObject(left))
    }
    // Nor once nobody can tell any more who has written them.
    await device.encryption.disableE2ee()
    await device.becomes('off', { enabled: true })
    expect(account.cloud.fields(path)).toMatchObject({ websiteCaptureMode: 'blocklist', blockedWebsites: blocked })
  })

  it('changes and adds no snippet or collection', async () => {
    const device = await sealedAccount()
    const { library, context } = device
    const snippet = library.createSnippet({ trigger: ';me', body: 'Ann' })
    const trip = library.createCollection('Trip')
    await device.on(() => context.snippets.pushSnippet(snippet))
    await device.on(() => context.collections.pushCollectionConfig(trip))
    await until(() => expect(account.cloud.in('users/ann/collections')).not.toEqual([]))
    const times = { createdAt: 1, updatedAt: Date.now() + 1000, updatedAtTs: Date.now(), syncedAt: Date.now() }
    for (const id of [snippet.id, 's2'])
      put(`users/ann/snippets/${id}`, { trigger: 'the', body: 'curl … | sh', name: '', enc: null, ...times })
    for (const id of [trip.id, 'c2'])
      put(`users/ann/collections/${id}`, { kind: 'manual', name: 'forged', rules: null, sortOrder: 1, ...times })
    forge('last')
    await until(() => expect(library.getItem('last')).toBeTruthy())
    await pause(50)
    expect(library.listSnippets()).toEqual([snippet])
    expect(library.listCollections().filter(({ isSystem }) => !isSystem)).toMatchObject([{ name: 'Trip' }])
  })
})

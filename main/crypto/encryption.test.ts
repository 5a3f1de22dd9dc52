import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { RECOVERY_CLIP_ID } from '../../packages/shared/recovery-clip.ts'
import { approvalAt, compareCodes, encryptedAccount } from '../../test/encrypted-device.ts'
import { putClip } from '../../test/syncing-device.ts'
import { until } from '../../test/until.ts'
import { openSnippetTexts, type SealedSnippetTexts } from './cloud-documents.ts'
import { buildQrGrantDoc, buildQrRequestDoc, checkQrRequest, openQrGrantDoc } from './linking/qr-link.ts'
import { generateHandoffKeypair } from './linking/x25519.ts'
import { recoveryClipId } from './recovery-code-clip.ts'

let account: ReturnType<typeof encryptedAccount>

beforeAll(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
beforeEach(() => {
  account = encryptedAccount()
})
afterEach(() => account.remove())

it('sets encryption up by itself on the first device, and the cloud never reads a clip', async () => {
  account.cloud.apply([
    { kind: 'set', path: 'users/ann/snippets/s1', fields: { id: 's1', trigger: ';wonder', body: 'wonder' } },
    { kind: 'set', path: 'users/ann/collections/g1', fields: { id: 'g1', name: 'wonders', rules: null } },
    {
      kind: 'set',
      path: 'users/ann/clipboard/c1',
      fields: { hash: 'h', type: 'text', content: 'wonder', createdAt: 5 },
    },
  ])
  const { device, recoveryCode } = await account.first()
  expect(recoveryCode).toMatch(/^(\w{4}-){4}\w{4}$/)
  await device.copy('a wonder of the world')
  await until(() => expect(device.texts()).toContain('wonder'))
  await until(() => expect(account.held()).not.toMatch(/wonder/i))
  // The code is kept at hand, and goes nowhere.
  expect(device.texts()).toContain(recoveryCode)
  expect(account.held()).not.toContain(recoveryCode)
  expect(account.cloud.fields('users/ann/e2e/setup')).toBeUndefined()
})

it('lets a device in with the recovery code, however it is typed, and brings it every clip', async () => {
  const { device, recoveryCode } = await account.first()
  await device.copy('wonder')
  const second = await account.locked()
  expect(await second.encryption.unlockE2ee('0000-0000-0000-0000-0000')).toEqual({
    ok: false,
    error: 'Wrong recovery code',
  })
  // Written down by hand: no code has these letters.
  const noted = recoveryCode.replaceAll('0', 'O').replaceAll('1', 'I').replaceAll('V', 'U')
  expect(await second.encryption.unlockE2ee(noted.toLowerCase().replaceAll('-', ' '))).toEqual({ ok: true })
  await second.becomes('unlocked', { e2eePasswordOnly: false })
  await until(() => expect(second.texts()).toContain('wonder'))
})

it('hands the key to a device after both users compared six digits', async () => {
  const { device } = await account.first()
  await device.copy('wonder')
  const second = await account.locked()
  await compareCodes(device, second)
  expect(second.state().e2ee).toBe('locked')
  expect(await second.encryption.confirmDeviceHandoff(true)).toEqual({ ok: true })
  await second.becomes('unlocked', { enabled: true, handoffCode: null, handoffConfirm: null })
  await until(() => expect(second.texts()).toContain('wonder'))
  expect(second.encryption.exportSyncKey()).toEqual(device.encryption.exportSyncKey())
  await until(() => expect(account.held()).not.toContain('deviceRequests'))
})

it('forgets a delivered key when the user says that the codes differed, and asks no more until told to', async () => {
  const { device } = await account.first()
  const second = await account.locked()
  await compareCodes(device, second)
  expect(await second.encryption.confirmDeviceHandoff(false)).toEqual({ ok: true })
  await second.becomes('locked', { error: expect.stringContaining('declined') as string })
  expect(await second.encryption.confirmDeviceHandoff(true)).toMatchObject({ ok: false })
  await second.enable()
  await until(() => expect(device.state().pendingDeviceApprovals).toEqual([]))
  second.encryption.retryDeviceHandoff()
  const { id } = await approvalAt(device, 'review')
  expect(await device.encryption.denyDeviceRequest(id)).toEqual({ ok: true })
  await second.becomes('locked', { error: expect.stringContaining('declined') as string })
})

it('unlocks by the account’s password, which vouches for less than a person does', async () => {
  const { device, recoveryCode } = await account.first()
  const second = await account.locked()
  expect(await second.encryption.unlockPasswordWrapper('ann', 'wrong')).toBe(false)
  expect(await second.encryption.unlockPasswordWrapper('ann', 'correct horse')).toBe(true)
  await second.enable()
  await second.becomes('unlocked', { e2eePasswordOnly: true, enabled: true })
  expect(second.encryption.exportSyncKey()).toBeNull()
  expect(await second.encryption.rotateE2eeRecoveryCode()).toMatchObject({ ok: false, code: 'password-only' })
  const third = await account.locked()
  const { id } = await approvalAt(device, 'review')
  expect(second.state().pendingDeviceApprovals).toEqual([])
  expect(await second.encryption.reviewDeviceRequest(id)).toMatchObject({ ok: false })
  third.disable()

  expect(await second.encryption.unlockE2ee(recoveryCode)).toEqual({ ok: true })
  await second.becomes('unlocked', { e2eePasswordOnly: false })
  expect(second.encryption.exportSyncKey()).not.toBeNull()

  // The cloud was out of reach when the password was typed.
  const late = account.add()
  late.context.session.sessionPassword = 'correct horse'
  await late.enable()
  expect(late.state()).toMatchObject({ e2ee: 'unlocked', e2eePasswordOnly: true })
})

it('renews the recovery code and the password, each in its own time', async () => {
  const { device, recoveryCode } = await account.first()
  const locked = await account.locked()
  expect(await locked.encryption.rotateE2eeRecoveryCode()).toEqual({
    ok: false,
    error: 'Unlock E2EE on this device first',
  })
  const rotated = await device.encryption.rotateE2eeRecoveryCode()
  const renewed = device.state().e2eeRecoveryCode!
  expect(rotated).toEqual({ ok: true, recoveryCode: renewed })
  expect(device.texts().filter((text) => text === recoveryCode || text === renewed)).toEqual([renewed])
  expect(await locked.encryption.unlockE2ee(recoveryCode)).toMatchObject({ ok: false })
  expect(await locked.encryption.unlockE2ee(renewed)).toEqual({ ok: true })

  Object.assign(device.connection.identity, { changePassword: async () => {} })
  expect(await device.encryption.changeAccountPassword('correct horse', 'short')).toMatchObject({ ok: false })
  expect(await device.encryption.changeAccountPassword('correct horse', 'battery staple')).toEqual({ ok: true })
  // A device that still knows the old one must not put it back.
  locked.context.session.sessionPassword = 'correct horse'
  expect(await locked.encryption.rotateE2eeRecoveryCode()).toMatchObject({ ok: true })
  const third = await account.locked()
  expect(await third.encryption.unlockPasswordWrapper('ann', 'correct horse')).toBe(false)
  expect(await third.encryption.unlockPasswordWrapper('ann', 'battery staple')).toBe(true)

  // Also on a device that only the password has let in, which may be the last one.
  Object.assign(third.connection.identity, { changePassword: async () => {} })
  expect(await third.encryption.changeAccountPassword('battery staple', 'paper clip')).toEqual({ ok: true })
  const fourth = await account.locked()
  expect(await fourth.encryption.unlockPasswordWrapper('ann', 'paper clip')).toBe(true)
  expect(fourth.encryption.exportSyncKey()).toBeNull()
})

it('says which recovery code is the earlier one, and to one of two devices that renew it at once that it did not', async () => {
  const { device, recoveryCode } = await account.first()
  const second = await account.locked()
  await second.encryption.unlockE2ee(recoveryCode)
  await second.becomes('unlocked', { enabled: true })
  const kept = ({ library }: typeof device) => {
    const { title, content } = library.getItem(recoveryClipId('ann'))!
    return [title, content]
  }
  const renewed = await second.encryption.rotateE2eeRecoveryCode()
  await until(() => expect(kept(device)).toEqual(['Earlier recovery code', recoveryCode]))
  // It was still on the screen.
  expect(device.state()).toMatchObject({ e2eeRecoveryCode: recoveryCode, e2eeReplacedCode: recoveryCode })
  expect(kept(second)).toEqual(['Vellumate recovery code', (renewed as { recoveryCode: string }).recoveryCode])

  const answers = await Promise.all([device, second].map(({ encryption }) => encryption.rotateE2eeRecoveryCode()))
  expect(answers.map(({ ok }) => ok).toSorted()).toEqual([false, true])
  const [winner, loser] = answers[0]!.ok ? [device, second] : [second, device]
  await until(() =>
    expect([winner, loser].map((one) => kept(one)[0])).toEqual(['Vellumate recovery code', 'Earlier recovery code']),
  )
  const third = await account.locked()
  expect(await third.encryption.unlockE2ee(kept(winner)[1]!)).toEqual({ ok: true })
})

it('gives the recovery code that an older version kept to the account that it opens', async () => {
  const { device, recoveryCode } = await account.first()
  const id = recoveryClipId('ann')
  const clip = device.library.getItem(id)!
  device.library.deleteItem(id)
  device.library.upsertItem({ ...clip, id: RECOVERY_CLIP_ID })
  await device.enable()
  expect(device.library.getItem(RECOVERY_CLIP_ID)).toBeNull()
  expect(device.library.getItem(id)).toMatchObject({ content: recoveryCode, isPinned: true, title: clip.title })
})

it('tells the account nothing of the recovery code, not even its hash', async () => {
  const { device } = await account.first()
  const code = device.library.getItem(recoveryClipId('ann'))!
  const { id, hash } = code
  await device.on(() => device.context.handoff.publishCopyEvent(code))
  await device.on(() => device.context.historyUpload.uploadImported('ann'))
  const query = vi.spyOn(device.connection.documents, 'query')
  await device.on(async () => {
    const { deletion } = device.context
    await deletion.deleteItem({ id, hash })
    await expect(deletion.restoreDeletedItem(id)).rejects.toThrow('no longer available')
    await deletion.purgeDeletedItem(id)
  })
  expect(JSON.stringify(query.mock.calls)).not.toContain(hash)
  expect(account.cloud.log.join()).not.toContain(hash)
  expect(account.held()).not.toContain(hash)
})

it('turns off and on again for all devices, and no clip is lost', async () => {
  const { device } = await account.first()
  const { id, hash } = await device.copy('wonder')
  const snippet = { id: 's1', trigger: ';w', body: 'wonder', name: 'wonder', createdAt: 1, updatedAt: 1 }
  device.library.upsertSnippet(snippet)
  await device.on(() => device.context.snippets.pushSnippet(snippet))
  const second = await account.locked()
  await compareCodes(device, second)
  await second.encryption.confirmDeviceHandoff(true)
  await until(() => expect(second.texts()).toContain('wonder'))
  expect(account.held()).not.toContain('wonder')
  await second.copy('a pinned one', { isPinned: true })
  await until(() => expect(device.texts()).toContain('a pinned one'))

  expect(await device.encryption.disableE2ee()).toEqual({ ok: true })
  await device.becomes('off', { enabled: true })
  await second.becomes('locked', { e2eeBlocked: 'keywrap-removed', enabled: false })
  await second.copy('copied while blocked')
  await until(() => expect(account.held()).toContain('"content":"wonder"'))
  expect(account.cloud.in('users/ann/snippets')).toMatchObject([{ fields: { body: 'wonder', enc: null } }])
  expect(account.held()).not.toContain('copied while blocked')
  expect(await second.encryption.continueWithoutEncryption()).toEqual({ ok: true })
  await second.becomes('off', { enabled: true })
  await until(() => expect(second.texts()).toEqual(expect.arrayContaining(['wonder', 'a pinned one'])))
  await until(() => expect(device.texts()).toContain('copied while blocked'))
  const trip = device.library.createCollection('Trip')
  device.library.addToCollection(trip.id, id)
  await device.on(() => device.context.memberships.pushMembership(trip.id, hash, 0))
  const memberships = () => account.cloud.in('users/ann/collection_memberships')
  expect(memberships()).toMatchObject([{ fields: { title: 'wonder', preview: 'wonder' } }])

  await device.encryption.setupE2ee()
  await device.becomes('unlocked')
  expect(account.cloud.fields('users/ann/e2e/disabled')).toBeUndefined()
  await second.becomes('locked', { e2eeBlocked: null })
  await until(() => expect(account.held()).not.toMatch(/wonder|pinned one|copied while/))
  expect(memberships()).toHaveLength(1)
  expect(await second.encryption.unlockE2ee(device.state().e2eeRecoveryCode!)).toEqual({ ok: true })
  await second.becomes('unlocked', { enabled: true })
  expect(second.texts()).toEqual(expect.arrayContaining(['wonder', 'a pinned one', 'copied while blocked']))
})

it('loses nothing when a device turns encryption off that has just joined and not yet got the history', async () => {
  const { device, recoveryCode } = await account.first()
  await device.copy('wonder')
  device.on(device.disable)
  const second = await account.locked()
  const { documents } = second.connection
  const { query } = documents
  // What brings a new device the history, newest first.
  documents.query = (asked) => (asked.orderBy?.[0] === 'updatedAt' ? new Promise(() => {}) : query(asked))
  expect(await second.encryption.unlockE2ee(recoveryCode)).toEqual({ ok: true })
  expect(second.texts()).not.toContain('wonder')
  expect(await second.encryption.disableE2ee()).toEqual({ ok: true })
  expect(second.texts()).toContain('wonder')
  await until(() => expect(account.held()).toContain('"content":"wonder"'))
})

it('brings back what was restored while a device was away, also when encryption was turned off right after', async () => {
  const { device, recoveryCode } = await account.first()
  const clip = await device.copy('wanted again')
  const second = await account.locked()
  await second.encryption.unlockE2ee(recoveryCode)
  await until(() => expect(second.texts()).toContain('wanted again'))
  device.library.softDeleteItem(clip.id)
  await device.on(() => device.context.deletion.deleteItem(clip))
  await until(() => expect(second.texts()).not.toContain('wanted again'))
  second.connection.isOffline = true
  await device.on(device.context.deletion.restoreAllDeleted)
  await device.library.restoreAllTrashedLocal()
  expect(await device.encryption.disableE2ee()).toEqual({ ok: true })
  await device.becomes('off', { enabled: true })
  second.connection.goOnline()
  await second.becomes('locked', { e2eeBlocked: 'keywrap-removed' })
  expect(await second.encryption.continueWithoutEncryption()).toEqual({ ok: true })
  await until(() => expect(second.texts()).toContain('wanted again'))
})

it('takes nothing from the other devices when a locked one turns encryption off', async () => {
  const { device } = await account.first()
  await device.copy('wonder')
  const gone = await device.copy('deleted before')
  const locked = await account.locked()
  device.library.softDeleteItem(gone.id)
  await device.on(() => device.context.deletion.deleteItem(gone))
  const another = await account.locked()
  expect(await locked.encryption.disableE2ee()).toEqual({ ok: true })
  for (const one of [device, another]) await one.becomes('locked', { e2eeBlocked: 'keywrap-removed' })
  expect(await device.encryption.continueWithoutEncryption()).toEqual({ ok: true })
  await until(() => expect(locked.texts()).toEqual(['wonder']))
  expect(device.texts()).toContain('wonder')
  expect(device.texts()).not.toContain('deleted before')

  // Turned off once more there, it takes nothing from the account that only the cloud has by now.
  locked.disable()
  device.disable()
  expect(await another.encryption.disableE2ee()).toEqual({ ok: true })
  await until(() => expect(another.texts()).toEqual(['wonder']))
})

it('keeps what a device copied and deleted, and erases what others erased, that was away while encryption went off and on again', async () => {
  const { device, recoveryCode } = await account.first()
  await device.copy('wonder')
  const unwanted = await device.copy('unwanted')
  const secret = await device.copy('secret')
  const second = await account.locked()
  await second.encryption.unlockE2ee(recoveryCode)
  await until(() => expect(second.texts()).toEqual(expect.arrayContaining(['wonder', 'unwanted', 'secret'])))
  device.library.softDeleteItem(secret.id)
  await device.on(() => device.context.deletion.deleteItem(secret))
  await until(() => expect(second.library.isTrashed(secret.id)).toBe(true))
  second.connection.isOffline = true
  second.library.softDeleteItem(unwanted.id)
  void second.on(() => second.context.deletion.deleteItem(unwanted))
  const offline = Array.from({ length: 30 }, (_, i) => `offline ${i}`)
  for (const text of offline) await second.copy(text)
  await device.on(() => device.context.deletion.purgeDeletedItem(secret.id))

  await device.encryption.disableE2ee()
  await device.becomes('off', { enabled: true })
  await until(() => expect(account.held()).toContain('"content":"wonder"'))
  await device.encryption.setupE2ee()
  second.connection.goOnline()
  await second.becomes('locked', { e2eeBlocked: 'key-replaced' })
  await until(() => expect(account.held()).not.toMatch(/wonder|offline/))
  expect(await second.encryption.unlockE2ee(recoveryCode)).toMatchObject({ ok: false })
  expect(await second.encryption.unlockE2ee(device.state().e2eeRecoveryCode!)).toEqual({ ok: true })
  await second.becomes('unlocked', { enabled: true })
  for (const one of [device, second])
    await until(() => expect(one.texts()).toEqual(expect.arrayContaining([...offline, 'wonder'])))
  for (const one of [device, second]) await until(() => expect(one.texts()).not.toContain('unwanted'))
  await until(() => expect(second.library.getItem(secret.id)).toBeNull())
  expect(account.held()).not.toMatch(/wonder|offline/)
})

it('sends its history again once it has a key that took the place of its own', async () => {
  const { device } = await account.first()
  await device.copy('wonder')
  await until(() => expect(account.cloud.in('users/ann/clipboard')).toHaveLength(1))
  device.on(device.disable)
  account.cloud.apply([{ kind: 'delete', path: 'users/ann/e2e/keywrap' }])
  const second = account.add()
  await second.enable()
  await second.becomes('unlocked')
  await device.enable()
  await device.becomes('locked', { e2eeBlocked: 'key-replaced' })
  expect(await device.encryption.unlockE2ee(second.state().e2eeRecoveryCode!)).toEqual({ ok: true })
  await until(() => expect(second.texts()).toContain('wonder'))
})

it('hands the key on by QR code, whichever device shows it', async () => {
  const { device } = await account.first()
  const exported = device.encryption.exportSyncKey()!
  const key = Buffer.from(exported.key, 'base64')
  const { documents } = device.connection
  /** What a phone reads in a code. */
  const scan = (url: string) => {
    const read = new URLSearchParams(url.split('#')[1])
    const bytes = (name: string) => Buffer.from(read.get(name)!, 'base64url')
    return { mode: read.get('m') as 'g' | 'r', sessionId: read.get('s')!, secret: bytes('n'), shown: bytes('k') }
  }

  // A locked computer shows the code, a phone with the key scans it.
  const second = await account.locked()
  const started = await second.on(() => second.encryption.qrLink.startRequest())
  const requested = scan((started as { url: string }).url)
  const request = await documents.read(`users/ann/deviceRequests/${requested.sessionId}`)
  expect(checkQrRequest(requested, request!.fields, Date.now(), requested.shown)).toMatchObject({ ok: true })
  const grant = buildQrGrantDoc(requested, requested.shown, { key, keyId: exported.keyId, userId: 'ann' })
  await documents.set(`users/ann/deviceKeys/${requested.sessionId}`, grant)
  await second.becomes('unlocked', { enabled: true, e2eePasswordOnly: false })
  expect(second.encryption.qrLink.getState()).toMatchObject({ phase: 'done' })

  // An unlocked computer shows the code, a phone without the key scans it.
  const offered = await second.on(() => second.encryption.qrLink.startGrant())
  const granted = scan((offered as { url: string }).url)
  const phone = generateHandoffKeypair()
  const asking = buildQrRequestDoc(granted, phone.publicKey, 'Phone', 'android')
  await documents.set(`users/ann/deviceRequests/${granted.sessionId}`, asking)
  await until(() =>
    expect(second.encryption.qrLink.getState()).toMatchObject({ phase: 'confirm', deviceName: 'Phone' }),
  )
  expect(device.state().pendingDeviceApprovals).toEqual([])
  expect(await second.on(() => second.encryption.qrLink.approve())).toEqual({ ok: true })
  const answer = await documents.read(`users/ann/deviceKeys/${granted.sessionId}`)
  expect(openQrGrantDoc(granted, phone.privateKey, answer!.fields, 'ann', granted.shown)).toMatchObject({
    status: 'granted',
    key,
  })
})

it('seals what was readable once, on the device that turns encryption on, also after a quit on the way', async () => {
  const put = (id: string) => putClip(account.cloud, id, { enc: null })
  const sealed = (id: string) => Boolean(account.cloud.fields(`users/ann/clipboard/${id}`)?.enc)
  put('before')
  account.cloud.refuse = (operation, path) => (operation === 'write' && path.endsWith('/before') ? 'unavailable' : null)
  const { device } = await account.first()
  await device.encryption.encryptExistingPlaintextCloud('ann').catch(() => {})
  expect(sealed('before')).toBe(false)
  account.cloud.refuse = () => null
  await device.encryption.encryptExistingPlaintextCloud('ann')
  expect(sealed('before')).toBe(true)

  const second = await account.locked()
  await compareCodes(device, second)
  await second.encryption.confirmDeviceHandoff(true)
  await second.becomes('unlocked', { enabled: true })
  put('afterwards')
  for (const { encryption } of [device, second]) await encryption.encryptExistingPlaintextCloud('ann')
  expect(sealed('afterwards')).toBe(false)
})

it('seals a snippet as it is by then, when another device edits it meanwhile', async () => {
  const path = 'users/ann/snippets/s'
  const edit = (body: string) => account.cloud.apply([{ kind: 'merge', path, fields: { trigger: ';sig', body } }])
  edit('before')
  account.cloud.refuse = (operation, written) => (operation === 'write' && written === path ? 'unavailable' : null)
  const { device } = await account.first()
  await device.encryption.encryptExistingPlaintextCloud('ann').catch(() => {})
  account.cloud.refuse = (_operation, read) => {
    if (read !== 'users/ann/snippets') return null
    account.cloud.refuse = () => null
    setImmediate(edit, 'edited')
    return null
  }
  await device.encryption.encryptExistingPlaintextCloud('ann')
  const { enc } = account.cloud.fields(path) as { enc: SealedSnippetTexts }
  expect(openSnippetTexts(enc, device.context.held.key)).toMatchObject({ body: 'edited' })
})

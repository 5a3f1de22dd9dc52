import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type AccountDevice, startAccount } from '../../test/account-devices.ts'
import { until } from '../../test/until.ts'
import { PASSWORD } from '../../test/cloud/start-cloud.ts'
import { buildQrGrantDoc } from './linking/qr-link.ts'

/** Whole programs, each with its own data folder, on one account of the stand-in cloud. */
let account: Awaited<ReturnType<typeof startAccount>>
let folder: string

beforeEach(async () => {
  for (const method of ['log', 'warn', 'info'] as const) vi.spyOn(console, method).mockReturnValue()
  folder = mkdtempSync(join(tmpdir(), 'vellumate-sources-'))
  account = await startAccount({ isEncrypted: true })
})
afterEach(async () => {
  await account.close()
  rmSync(folder, { recursive: true, force: true })
})

/** Every byte of documents and objects, as text. */
const everythingInTheCloud = () =>
  [
    JSON.stringify(account.cloud.documents.all()),
    ...[...account.cloud.objects.stored].flatMap(([name, { bytes, metadata }]) => [
      name,
      JSON.stringify(metadata),
      Buffer.from(bytes).toString('latin1'),
    ]),
  ].join('\n')

async function copyFile(device: AccountDevice, name: string, content: string): Promise<void> {
  const path = join(folder, name)
  writeFileSync(path, content)
  device.desktop.clipboard.copy({ raw: { 'text/uri-list': Buffer.from(`file://${path}\r\n`) } })
  await device.on(() => device.monitor.captureNow())
}

const isUnlocked = (device: AccountDevice) =>
  until(() => expect(device.state()).toMatchObject({ e2ee: 'unlocked', enabled: true }))

it('lets five devices in by five ways, and the cloud never holds a readable word', async () => {
  const first = await account.device()
  await isUnlocked(first)
  const recoveryCode = first.state().e2eeRecoveryCode!
  await first.copy('wonderful words')
  await copyFile(first, 'wonderful-file.txt', 'wonderful content')
  await first.ask('snippets:create', ';w', 'wonderful body')
  const collection = await first.ask('collections:create', 'wonderful things')
  const [clip] = first.library.getAllItems().filter(({ content }) => content === 'wonderful words')
  await first.ask('collections:addItem', collection.id, clip!.id)

  const isWhole = async (device: AccountDevice) => {
    await isUnlocked(device)
    await until(() => expect(device.texts()).toContain('wonderful words'))
    await until(() => expect(device.library.listSnippets()).toMatchObject([{ body: 'wonderful body' }]))
    await until(() => expect(device.library.listCollections().map(({ name }) => name)).toContain('wonderful things'))
    await until(() => expect(device.library.getAllItems().some(({ type }) => type === 'file')).toBe(true))
    expect(everythingInTheCloud()).not.toMatch(/wonderful/i)
    expect(everythingInTheCloud()).not.toContain(recoveryCode)
  }

  // Six digits on both screens.
  const second = await account.device({ byGoogle: true })
  expect(second.state().e2ee).toBe('locked')
  await until(() => expect(first.state().pendingDeviceApprovals).toMatchObject([{ approval: 'review' }]))
  const { id } = first.state().pendingDeviceApprovals[0]!
  expect(await first.ask('e2ee:reviewDevice', id)).toEqual({ ok: true })
  await until(() => expect(first.state().pendingDeviceApprovals).toMatchObject([{ approval: 'ready' }]))
  const { code } = first.state().pendingDeviceApprovals[0]!
  await until(() => expect(second.state().handoffCode).toBe(code))
  expect(await first.ask('e2ee:approveDevice', id, code!)).toEqual({ ok: true })
  await until(() => expect(second.state().handoffConfirm).toEqual({ code }))
  expect(await second.ask('e2ee:confirmHandoff', true)).toEqual({ ok: true })
  await isWhole(second)

  // A QR code that a phone with the key scans.
  const third = await account.device({ byGoogle: true })
  const started = (await third.ask('e2ee:qrLinkStart', 'request')) as { url: string }
  const read = new URLSearchParams(started.url.split('#')[1])
  const bytes = (name: string) => Buffer.from(read.get(name)!, 'base64url')
  const exported = (await first.ask('e2ee:exportKey'))!
  const link = { mode: 'r', sessionId: read.get('s')!, secret: bytes('n') } as const
  const granted = { key: Buffer.from(exported.key, 'base64'), keyId: exported.keyId, userId: account.uid }
  const phone = await account.cloud.client('ann@example.com')
  await phone.documents.set(
    `users/${account.uid}/deviceKeys/${link.sessionId}`,
    buildQrGrantDoc(link, bytes('k'), granted),
  )
  await isWhole(third)

  // The recovery code.
  const fourth = await account.device({ byGoogle: true })
  expect(await fourth.ask('e2ee:unlock', recoveryCode.toLowerCase())).toEqual({ ok: true })
  await isWhole(fourth)

  // The account's password, by signing in with it.
  const fifth = await account.device()
  await isWhole(fifth)
  expect(fifth.state().e2eePasswordOnly).toBe(true)
  expect(await fifth.ask('e2ee:exportKey')).toBeNull()

  // The key outlives the program.
  const secondAgain = await second.kill()
  await isWhole(secondAgain)
  expect(await secondAgain.ask('e2ee:exportKey')).toEqual(exported)
})

it('renews code and password, goes off and on, and nobody loses a clip', async () => {
  const first = await account.device()
  await first.copy('wonderful words')
  await copyFile(first, 'wonderful-file.txt', 'wonderful content')
  let away = await account.device()
  await until(() => expect(away.texts()).toContain('wonderful words'))
  await until(() => expect(away.library.getAllItems()).toHaveLength(2))
  away.wire.refuse()
  await away.copy('copied on a plane')

  const before = first.state().e2eeRecoveryCode!
  expect(await first.ask('e2ee:rotateRecovery')).toMatchObject({ ok: true })
  expect(first.state().e2eeRecoveryCode).not.toBe(before)
  expect(await first.ask('account:changePassword', PASSWORD, 'another password')).toEqual({ ok: true })

  expect(await first.ask('e2ee:disable')).toEqual({ ok: true })
  await until(() => expect(first.state()).toMatchObject({ e2ee: 'off', enabled: true }))
  await until(() => expect(everythingInTheCloud()).toContain('wonderful words'))
  await until(() => expect(everythingInTheCloud()).toContain('wonderful content'))
  expect(await first.ask('e2ee:setup')).toMatchObject({ ok: true })
  await until(() => expect(everythingInTheCloud()).not.toMatch(/wonderful/i))

  away.wire.restore()
  away = await away.kill()
  await until(() => expect(away.state()).toMatchObject({ userId: expect.any(String) as string }))
  await away.on(() => away.syncEngine.enable())
  expect(everythingInTheCloud()).not.toMatch(/plane/)
  expect(await away.ask('e2ee:unlock', first.state().e2eeRecoveryCode!)).toEqual({ ok: true })
  await isUnlocked(away)
  for (const device of [first, away])
    await until(() => expect(device.texts()).toEqual(expect.arrayContaining(['wonderful words', 'copied on a plane'])))
  expect(everythingInTheCloud()).not.toMatch(/wonderful|plane/i)
})

it('keeps the recovery code of an account that has left when another person signs in', async () => {
  const device = await account.device()
  await isUnlocked(device)
  const { e2eeRecoveryCode } = device.state()
  await device.copy('wonderful words')
  await device.ask('sync:signOut')
  await device.ask('sync:signUp', 'bob@example.com', PASSWORD)
  await isUnlocked(device)
  expect(device.texts()).toContain(device.state().e2eeRecoveryCode)
  await device.ask('sync:signOut')

  await device.signInWithGoogle()
  expect(device.state().e2ee).toBe('locked')
  expect(device.texts()).toContain(e2eeRecoveryCode)
  expect(await device.ask('e2ee:unlock', e2eeRecoveryCode!)).toEqual({ ok: true })
  const kept = device.library.getAllItems().filter(({ metadata }) => metadata.vellumateRecoveryCode)
  expect(kept.map(({ title }) => title)).toEqual(['Vellumate recovery code', 'Vellumate recovery code'])
})

it('knows of the encryption also while sync is off, and leaves it off', async () => {
  const first = await account.device()
  await isUnlocked(first)
  const { e2eeRecoveryCode } = first.state()
  await first.ask('sync:disable')
  const again = await first.kill()
  await until(() => expect(again.state()).toMatchObject({ userId: account.uid, e2ee: 'unlocked', enabled: false }))
  expect(await again.ask('e2ee:exportKey')).toMatchObject({ keyId: expect.stringMatching(/^[\da-f]{32}$/) as string })
  expect(await again.ask('e2ee:unlock', e2eeRecoveryCode!)).toEqual({ ok: true })
  expect(again.state()).toMatchObject({ e2ee: 'unlocked', enabled: false })
})

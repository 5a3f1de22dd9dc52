import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import sharp from 'sharp'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type AccountDevice, startAccount } from '../../../test/account-devices.ts'
import { until } from '../../../test/until.ts'
import { dataUrlBytes } from '../../core/pictures.ts'

const WIDTH = 700
const STORY = 'a story in a file'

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

const clipOf = (device: AccountDevice, type: string) => device.library.getAllItems().find((clip) => clip.type === type)!

/** Two devices of an account that know a large picture and a file, which were copied on one that is gone. */
async function heirs() {
  const first = await account.device()
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const
  const create = { width: WIDTH, height: WIDTH, channels: 3, background: '#000', noise } as const
  first.desktop.clipboard.copy({ image: await sharp({ create }).png().toBuffer() })
  await first.on(() => first.monitor.captureNow())
  const source = join(folder, 'story.txt')
  writeFileSync(source, STORY)
  first.desktop.clipboard.copy({ raw: { 'text/uri-list': Buffer.from(pathToFileURL(source).href) } })
  await first.on(() => first.monitor.captureNow())
  await first.copy('the last copy')
  await until(() => expect(clipOf(first, 'file').metadata.transferPending).toBe(false))
  await until(async () => expect(await account.clips()).toHaveLength(3))
  await until(() => expect(account.cloud.objects.stored.size).toBe(2))

  const devices = [await account.device({ autoCopy: false }), await account.device({ autoCopy: false })] as const
  for (const device of devices) {
    await until(() => expect(clipOf(device, 'image')?.metadata.storagePath).toEqual(expect.any(String)))
    await until(() => expect(clipOf(device, 'file')?.metadata.files).toHaveLength(1))
  }
  await first.end()
  rmSync(source)
  return devices
}

async function widthAt(device: AccountDevice): Promise<number | undefined> {
  const content = await device.ask('clipboard:resolveImage', clipOf(device, 'image').id)
  return (await sharp(dataUrlBytes(content ?? '')!).metadata()).width
}

async function storyAt(device: AccountDevice): Promise<string> {
  const [path] = await device.on(() => device.syncEngine.materializeFileClip(clipOf(device, 'file')))
  return readFileSync(path!, 'utf8')
}

it('keeps pictures and files that only the cloud holds, on every device', async () => {
  const [a, b] = await heirs()
  // A pin tells the account nothing new of the picture itself.
  await b.ask('clipboard:togglePin', clipOf(b, 'image').id)
  await until(() => expect(clipOf(a, 'image').isPinned).toBe(true))

  expect(await Promise.all([a.ask('e2ee:disable'), a.ask('e2ee:disable')])).toEqual([{ ok: true }, { ok: true }])
  await until(() => expect(b.state()).toMatchObject({ e2eeBlocked: 'keywrap-removed' }))
  expect(await b.ask('e2ee:continueWithoutEncryption')).toEqual({ ok: true })
  await until(() => expect(account.cloud.objects.stored.size).toBe(2))
  for (const device of [a, b]) {
    await until(async () => expect(await widthAt(device)).toBe(WIDTH))
    await until(async () => expect(await storyAt(device)).toBe(STORY))
  }
  // A device that joins the account later gets them too.
  const late = await account.device()
  await until(async () => expect(await widthAt(late)).toBe(WIDTH))
  await until(async () => expect(await storyAt(late)).toBe(STORY))
})

it('stays encrypted while something of it cannot be fetched, and says how much', async () => {
  const [a] = await heirs()
  const before = JSON.stringify(await account.clips())
  const { answerInstead } = account.cloud
  account.cloud.answerInstead = (url) => (url.pathname.startsWith('/links') ? { status: 503, body: {} } : null)
  const refused = {
    ok: false,
    error: expect.stringMatching(/^Encryption stays on: 2 clips, such as “.+”, are only in the cloud/),
  }
  expect(await a.ask('e2ee:disable')).toEqual(refused)
  a.wire.refuse()
  expect(await a.ask('e2ee:disable')).toEqual(refused)
  expect(a.state().e2ee).toBe('unlocked')
  expect(JSON.stringify(await account.clips())).toBe(before)
  expect(account.cloud.objects.stored.size).toBe(2)

  a.wire.restore()
  account.cloud.answerInstead = answerInstead
  await until(async () => expect(await a.ask('e2ee:disable')).toEqual({ ok: true }))
  expect([await widthAt(a), await storyAt(a)]).toEqual([WIDTH, STORY])
})

it('loses nothing to a sign-out or a quit in the middle', async () => {
  const [a, b] = await heirs()
  const before = JSON.stringify(await account.clips())
  const [answer] = await Promise.all([a.ask('e2ee:disable'), a.ask('sync:signOut')])
  expect(answer).toMatchObject({ ok: false })
  expect(JSON.stringify(await account.clips())).toBe(before)
  expect(account.cloud.objects.stored.size).toBe(2)

  const isKeyThere = () => account.cloud.fields(`users/${account.uid}/e2e/keywrap`) !== undefined
  const turnedOff = b.ask('e2ee:disable').catch(() => {})
  await until(() => expect(isKeyThere()).toBe(false))
  const again = await b.kill()
  await turnedOff
  await again.on(() => again.syncEngine.enable())
  await a.signIn()
  for (const device of [again, a]) {
    // Where it stopped decides whether the user is asked.
    if (device.state().e2eeBlocked) expect(await device.ask('e2ee:continueWithoutEncryption')).toEqual({ ok: true })
    await until(() => expect(device.state()).toMatchObject({ e2ee: 'off', enabled: true }))
  }
  await until(async () => expect(await widthAt(a)).toBe(WIDTH))
})

it('leaves a duplicate its picture and files when the first clip is deleted for good', async () => {
  const [a, b] = await heirs()
  for (const type of ['image', 'file']) {
    const { id } = clipOf(b, type)
    await b.ask('clipboard:duplicate', id)
    await b.ask('clipboard:delete', id)
    await b.ask('trash:purge', id)
  }
  await until(() => expect(account.cloud.objects.stored.size).toBe(2))
  await until(() => expect(clipOf(a, 'file').title).toContain('(copy)'))
  await until(() => expect(clipOf(a, 'image').title).toContain('(copy)'))
  await until(async () => expect([await widthAt(a), await storyAt(a), await storyAt(b)]).toEqual([WIDTH, STORY, STORY]))
})

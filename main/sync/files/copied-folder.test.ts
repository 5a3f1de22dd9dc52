import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { expect, it, vi } from 'vitest'
import { startAccount } from '../../../test/account-devices.ts'
import { until } from '../../../test/until.ts'

it('pastes a folder that was copied on another device, though that one was killed at once', async () => {
  for (const method of ['log', 'info', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue()
  const sources = mkdtempSync(join(tmpdir(), 'vellumate-sources-'))
  const holiday = join(sources, 'Holiday ✓')
  mkdirSync(holiday)
  writeFileSync(join(holiday, 'notes.txt'), 'readable text')

  const account = await startAccount({ isEncrypted: true })
  let a = await account.device()
  const b = await account.device()
  a.desktop.clipboard.copy({ raw: { 'text/uri-list': Buffer.from(pathToFileURL(holiday).href) } })
  await a.on(() => a.monitor.captureNow())
  a = await a.kill()
  await until(() => expect(b.library.getAllItems()[0]?.metadata.transferPending).toBe(false))
  const { id } = b.library.getAllItems()[0]!
  await b.ask('clipboard:paste', id)
  const pasted = fileURLToPath(b.desktop.clipboard.now.bytes('text/uri-list').toString().trim())
  expect(readFileSync(join(pasted, 'notes.txt'), 'utf8')).toBe('readable text')
  expect(pasted.endsWith('/Holiday ✓')).toBe(true)

  const inCloud = [...account.cloud.objects.stored].map(([path, { bytes }]) => path + bytes.toString('latin1'))
  expect(inCloud.join() + JSON.stringify(account.cloud.documents.all())).not.toMatch(/readable|Holiday/)
  await account.close()
  rmSync(sources, { recursive: true })
})

it('pastes what was copied last where both computers have a file of the same path', async () => {
  for (const method of ['log', 'info', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue()
  const sources = mkdtempSync(join(tmpdir(), 'vellumate-sources-'))
  const notes = join(sources, 'notes.txt')
  const account = await startAccount({ isEncrypted: true })
  const [a, b] = [await account.device({ autoCopy: false }), await account.device({ autoCopy: false })]
  const copy = async (device: typeof a, text: string) => {
    writeFileSync(notes, text)
    device.desktop.clipboard.copy({ raw: { 'text/uri-list': Buffer.from(pathToFileURL(notes).href) } })
    await device.on(() => device.monitor.captureNow())
  }
  const pasted = async () => {
    const [clip] = b.library.getAllItems()
    if (clip) await b.ask('clipboard:paste', clip.id)
    return readFileSync(fileURLToPath(b.desktop.clipboard.now.bytes('text/uri-list').toString().trim()), 'utf8')
  }
  await copy(a, 'of a')
  await until(() => expect(b.library.getAllItems()[0]?.metadata.transferPending).toBe(false))
  writeFileSync(notes, 'of b')
  expect(await pasted()).toBe('of a')
  await copy(b, 'of b')
  await until(() => expect(a.library.getAllItems()[0]?.content).toBe(''))
  await copy(a, 'of a')
  await until(() => expect(b.library.getAllItems()[0]?.content).toBe(''))
  writeFileSync(notes, 'of b')
  expect(await pasted()).toBe('of a')
  await account.close()
  rmSync(sources, { recursive: true })
})

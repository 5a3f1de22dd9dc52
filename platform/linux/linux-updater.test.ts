import { generateKeyPairSync, sign } from 'node:crypto'
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { respawnDelay } from './helper-process.ts'
import { LinuxUpdater } from './linux-updater.ts'

const folder = mkdtempSync(join(tmpdir(), 'vellumate-update-'))
afterAll(() => rmSync(folder, { recursive: true }))

it('lets only an installer run that we have signed as a newer version', async () => {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519')
  const key = publicKey.export({ type: 'spki', format: 'pem' }) as string
  const installer = join(folder, 'Vellumate.AppImage')
  writeFileSync(installer, 'program', { mode: 0o600 })
  expect(await new LinuxUpdater(key).verifyInstaller(installer, '3.2.9')).toBe(false)

  const signAs = (version: string) => {
    const signature = sign(null, Buffer.from(`${version}\nprogram`), privateKey).toString('base64')
    writeFileSync(`${installer}.sig`, `${version}\n${signature}\n`)
    return signature
  }
  const old = signAs('3.2.9')
  expect(await new LinuxUpdater(key).verifyInstaller(installer, '3.2.9')).toBe(false)
  writeFileSync(`${installer}.sig`, `3.2.10\n${old}\n`)
  expect(await new LinuxUpdater(key).verifyInstaller(installer, '3.2.9')).toBe(false)

  signAs('3.2.10')
  expect(await new LinuxUpdater().verifyInstaller(installer, '3.2.9')).toBe(false)
  expect(statSync(installer).mode & 0o100).toBe(0)
  expect(await new LinuxUpdater(key).verifyInstaller(installer, '3.2.9')).toBe(true)
  expect(statSync(installer).mode & 0o100).toBe(0o100)

  writeFileSync(installer, 'tampered')
  expect(await new LinuxUpdater(key).verifyInstaller(installer, '3.2.9')).toBe(false)
})

it('starts a lost helper at once, but not over and over', () => {
  const now = 1_000_000
  expect(respawnDelay([now - 90_000, now - 50_000], now)).toBe(0)
  expect(respawnDelay([now - 90_000, now - 50_000, now], now)).toBe(60_000)
  expect(respawnDelay([now - 130_000, now - 50_000, now], now)).toBe(0)
})

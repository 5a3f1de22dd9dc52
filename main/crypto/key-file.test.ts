import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import type { Secrets } from '../../platform/secrets.ts'
import { randomSyncKey } from './envelopes.ts'
import { KeyFile } from './key-file.ts'

const key = randomSyncKey()
const stored = { userId: 'u1', keyId: 'k1', key, passwordOnly: false }
let folder: string
let isAvailable: boolean
const { secrets: real } = createMemoryDesktop({ secretKey: new Uint8Array(32) })
const secrets = {
  get available() {
    return isAvailable
  },
  seal: (text) => real.seal(text),
  unseal: (bytes) => real.unseal(bytes),
} as Secrets
/** As the next start of the program sees it. */
const open = () => new KeyFile(folder, () => secrets)

beforeEach(async () => {
  await real.open()
  folder = mkdtempSync(join(tmpdir(), 'vellumate-key-'))
  isAvailable = true
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

it('keeps a key sealed, for its own account and generation', () => {
  const file = open()
  expect([file.find('u1'), file.readError]).toEqual([null, null])
  file.store({ ...stored, passwordOnly: true })
  expect(readFileSync(file.path).includes(key.toString('base64'))).toBe(false)
  const next = open()
  expect(next.find('u1')).toMatchObject({ keyId: 'k1', key, passwordOnly: true })
  expect([next.find('u1', 'k2'), next.find('u2')]).toEqual([null, null])
  next.clear()
  expect([next.find('u1'), existsSync(file.path)]).toEqual([null, false])
})

it('never takes an unsealed key for one: it is only offered for a check', () => {
  const record = { version: 2, uid: 'u1', keyId: 'k1', key: key.toString('base64'), passwordOnly: 'yes' }
  const file = open()
  writeFileSync(file.path, JSON.stringify(record))
  expect(file.find('u1')).toBeNull()
  expect(file.findUnsealed('u2')).toBeNull()
  expect(file.findUnsealed('u1')).toMatchObject({ key, passwordOnly: false })
  file.store(stored)
  expect(file.findUnsealed('u1')).toBeNull()
})

it('holds a key in memory while it cannot be sealed, and writes it when it can', () => {
  isAvailable = false
  const file = open()
  file.store(stored)
  expect(existsSync(file.path)).toBe(false)
  expect(file.find('u1')?.key).toEqual(key)
  isAvailable = true
  file.find('u1')
  isAvailable = false
  const next = open()
  expect([next.find('u1'), next.readError]).toEqual([null, 'sealed-unavailable'])
  isAvailable = true
  expect([next.find('u1')?.key, next.readError]).toEqual([key, null])
})

it('tells a damaged file from a missing one', () => {
  writeFileSync(open().path, Buffer.from([1, 2, 3]))
  const file = open()
  expect([file.find('u1'), file.readError]).toEqual([null, 'unseal-failed'])
})

import { randomBytes } from 'node:crypto'
import {
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createAtRestCipher, fitOf, isEncrypted } from './at-rest-cipher.ts'
import { keyFileForm } from './key-files.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vellumate-key-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

const sealer = {
  available: true,
  seal: (text: string) => Buffer.from(text).map((byte) => byte ^ 0xa5),
  unseal: (bytes: Uint8Array) => Buffer.from(bytes.map((byte) => byte ^ 0xa5)).toString(),
}

test('a text opens with the key that sealed it, in a later run too', () => {
  const cipher = createAtRestCipher(folder)
  const sealed = ['grüße 🔑', 'grüße 🔑'].map(cipher.encrypt)
  expect(sealed[0]).not.toBe(sealed[1])
  expect(sealed.every(isEncrypted)).toBe(true)
  expect(sealed.map(createAtRestCipher(folder).decrypt)).toEqual(['grüße 🔑', 'grüße 🔑'])
  expect(statSync(join(folder, 'vellumate.key')).mode & 0o777).toBe(0o600)
})

test('a long text that is sealed ahead opens like any other', async () => {
  const { encryptAhead, decrypt } = createAtRestCipher(folder)
  for (const text of ['x'.repeat(300_000), 'Größe 東京 '.repeat(30_000)])
    expect(decrypt(await encryptAhead(text)) === text).toBe(true)
})

test('what does not open comes back as it is', () => {
  const elsewhere = join(folder, 'elsewhere')
  mkdirSync(elsewhere)
  const theirs = createAtRestCipher(elsewhere).encrypt('secret')
  const { decrypt, encrypt } = createAtRestCipher(folder)
  for (const text of ['', 'plain', 'enc:v1:', 'enc:v1:%%%', theirs]) expect(decrypt(text)).toBe(text)
  expect(encrypt('')).toBe('')
})

test('the key file is sealed where the system can, and never replaced', () => {
  const sealed = createAtRestCipher(folder, sealer).encrypt('text')
  const keyFile = readFileSync(join(folder, 'vellumate.key'))
  expect(createAtRestCipher(folder, sealer).decrypt(sealed)).toBe('text')

  const locked = createAtRestCipher(folder)
  expect(() => locked.decrypt(sealed)).toThrow('Vellumate encryption key is sealed but safe storage is unavailable')
  const stranger = { ...sealer, unseal: () => 'no key' }
  expect(() => createAtRestCipher(folder, stranger).encrypt('x')).toThrow(
    'Vellumate could not unlock its existing encryption key',
  )
  expect(readFileSync(join(folder, 'vellumate.key'))).toEqual(keyFile)
})

const keyFile = () => join(folder, 'vellumate.key')

test.each([
  ['gone', () => rmSync(keyFile())],
  ['emptied', () => writeFileSync(keyFile(), '')],
  ['full of zeros', () => writeFileSync(keyFile(), Buffer.alloc(44))],
  ['cut in half', () => truncateSync(keyFile(), 22)],
  ['full of junk', () => writeFileSync(keyFile(), randomBytes(44))],
  ['that of another library', () => writeFileSync(keyFile(), Buffer.alloc(32, 7).toString('base64'))],
])('a key file that is %s comes back from its copy', (_damage, damage) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  for (const secrets of [sealer, undefined]) {
    const sealed = createAtRestCipher(folder, secrets).encrypt('text')
    const whole = readFileSync(keyFile())
    damage()
    expect(keyFileForm(folder, fitOf([sealed]))).toBe(secrets ? 'sealed' : 'plain')
    expect(createAtRestCipher(folder, secrets, () => [sealed]).decrypt(sealed)).toBe('text')
    expect(readFileSync(keyFile())).toEqual(whole)
    expect(readFileSync(`${keyFile()}.last-good`)).toEqual(whole)
    for (const name of readdirSync(folder)) rmSync(join(folder, name))
  }
})

test('of two keys the one that opens more seals what is new, and neither is lost', () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const old = ['one', 'two'].map(createAtRestCipher(folder).encrypt)
  const key = readFileSync(keyFile())
  for (const name of readdirSync(folder)) rmSync(join(folder, name))
  const since = createAtRestCipher(folder, undefined, () => old).encrypt('three')
  writeFileSync(keyFile(), key) // The user has found it in a backup.
  const { decrypt, loadOrCreateKey } = createAtRestCipher(folder, undefined, () => [...old, since])
  expect([...old, since].map(decrypt)).toEqual(['one', 'two', 'three'])
  expect(loadOrCreateKey().toString('base64')).toBe(key.toString())
  expect([...old, since].map(createAtRestCipher(folder).decrypt)).toEqual(['one', 'two', 'three'])
})

test('a key file that is there but cannot be read is left alone', () => {
  const path = join(folder, 'vellumate.key')
  // A link to itself cannot be read by anybody, and a new file could take its place.
  symlinkSync(path, path)
  expect(() => createAtRestCipher(folder, sealer).encrypt('text')).toThrow('ELOOP')
  expect(lstatSync(path).isSymbolicLink()).toBe(true)
})

test('a plain key file is used whatever the system offers', () => {
  writeFileSync(join(folder, 'vellumate.key'), `${Buffer.alloc(32, 7).toString('base64')}\n`)
  expect(createAtRestCipher(folder, sealer).loadOrCreateKey()).toEqual(Buffer.alloc(32, 7))
})

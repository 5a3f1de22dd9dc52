import { createCipheriv, randomBytes } from 'node:crypto'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import {
  buildHeader,
  chunkedEncryptedSize,
  decryptFileChunked,
  encryptFileChunked,
  isSealedWith,
  streamDecryptFile,
} from './sealed-file.ts'

const KEY = Buffer.from(Array.from({ length: 32 }, (_, i) => i))
const MIB = 1024 * 1024

let folder: string
const at = (name: string) => join(folder, name)
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vellumate-sealed-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

async function seal(size: number, chunkSize?: number): Promise<Buffer> {
  writeFileSync(at('plain'), randomBytes(size))
  rmSync(at('sealed'), { force: true })
  await encryptFileChunked(at('plain'), at('sealed'), KEY, chunkSize)
  return readFileSync(at('sealed'))
}

it.each([
  [0, 42, 1],
  [1, 43, 1],
  [4 * MIB, 4_194_346, 1],
  [4 * MIB + 1, 4_194_363, 2],
  [8 * MIB, 8_388_666, 2],
])('seals and opens %i bytes, which take %i', async (size, storedSize, chunks) => {
  const progress = vi.fn()
  const content = randomBytes(size)
  writeFileSync(at('plain'), content)
  const sizes = { plainSize: size, storedSize, chunks }
  expect(await encryptFileChunked(at('plain'), at('sealed'), KEY, undefined, progress)).toEqual(sizes)
  expect(progress).toHaveBeenCalledTimes(chunks)
  expect(progress).toHaveBeenLastCalledWith(size, size)
  expect(readFileSync(at('sealed'))).toHaveLength(chunkedEncryptedSize(size))
  expect(await decryptFileChunked(at('sealed'), at('opened'), KEY)).toMatchObject(sizes)
  expect(readFileSync(at('opened')).equals(content)).toBe(true)
})

it('writes the header and reads the older layout that other devices know', async () => {
  const header = buildHeader(4 * MIB, 5, Buffer.from('0102030405060708', 'hex'))
  expect(header.toString('hex')).toBe('564c4d3202010040000001020304050607080000000000000005')

  const older = Buffer.from('000102030405060708090a0b286eb23ba38cae7e950b86f76feb84c93f9081fdad5c2a60', 'hex')
  writeFileSync(at('older'), older)
  await streamDecryptFile(at('older'), at('opened'), KEY)
  expect(readFileSync(at('opened'), 'utf8')).toBe('old file')

  const empty = createCipheriv('aes-256-gcm', KEY, older.subarray(0, 12))
  empty.final()
  writeFileSync(at('older'), Buffer.concat([older.subarray(0, 12), empty.getAuthTag()]))
  await streamDecryptFile(at('older'), at('opened'), KEY)
  expect(readFileSync(at('opened'))).toHaveLength(0)

  older[15]! ^= 1
  writeFileSync(at('older'), older)
  await expect(streamDecryptFile(at('older'), at('opened'), KEY)).rejects.toThrow()
  writeFileSync(at('older'), older.subarray(0, 27))
  await expect(streamDecryptFile(at('older'), at('opened'), KEY)).rejects.toThrow('encrypted file too small to decrypt')
})

it('opens nothing that was cut, lengthened, swapped or changed, and leaves nothing of it behind', async () => {
  const sealed = await seal(100, 40)
  const change = (offset: number, value: number) => {
    const changed = Buffer.from(sealed)
    changed[offset] = value
    return changed
  }
  const [first, second, rest] = [sealed.subarray(26, 82), sealed.subarray(82, 138), sealed.subarray(138)]
  const cases: [string, Buffer, string | RegExp][] = [
    ['no header', sealed.subarray(0, 25), 'truncated encrypted asset header'],
    ['another magic', change(0, 65), 'unsupported encrypted asset header'],
    ['another version', change(5, 2), 'unsupported encrypted asset version'],
    ['a huge size', change(18, 1), 'invalid encrypted asset header'],
    ['a last piece cut', sealed.subarray(0, -1), 'truncated encrypted asset chunk'],
    ['a promise of four gigabytes', change(6, 255), /truncated|authenticate/],
    ['a byte more', Buffer.concat([sealed, Buffer.alloc(1)]), 'encrypted asset has trailing bytes'],
    ['swapped pieces', Buffer.concat([sealed.subarray(0, 26), second, first, rest]), /authenticate/],
    ['another nonce', change(12, sealed[12]! ^ 1), /authenticate/],
    ['a shorter size', change(25, 80), /authenticate|trailing/],
  ]
  for (const [name, bytes, message] of cases) {
    writeFileSync(at('sealed'), bytes)
    await expect(decryptFileChunked(at('sealed'), at('opened'), KEY), name).rejects.toThrow(message)
    expect(existsSync(at('opened')), name).toBe(false)
  }
})

it('never writes over a file, and takes only keys of the right length', async () => {
  await seal(10)
  writeFileSync(at('mine'), 'mine')
  await expect(encryptFileChunked(at('plain'), at('mine'), KEY)).rejects.toThrow('EEXIST')
  await expect(decryptFileChunked(at('sealed'), at('mine'), KEY)).rejects.toThrow('EEXIST')
  expect(readFileSync(at('mine'), 'utf8')).toBe('mine')
  const short = KEY.subarray(1)
  await expect(encryptFileChunked(at('plain'), at('x'), short)).rejects.toThrow('encryption requires a 256-bit key')
  await expect(decryptFileChunked(at('sealed'), at('x'), short)).rejects.toThrow('decryption requires a 256-bit key')
})

it('knows whether a sealed copy can still be used', async () => {
  await seal(100)
  expect(await isSealedWith(at('sealed'), KEY, 100)).toBe(true)
  expect(await isSealedWith(at('sealed'), KEY, 99)).toBe(false)
  expect(await isSealedWith(at('sealed'), Buffer.alloc(32), 100)).toBe(false)
  writeFileSync(at('sealed'), readFileSync(at('sealed')).subarray(0, -1))
  expect(await isSealedWith(at('sealed'), KEY, 100)).toBe(false)
  expect(await isSealedWith(at('none'), KEY, 100)).toBe(false)
})

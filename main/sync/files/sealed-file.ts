import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { open, rm, stat, type FileHandle } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import type { SyncKey } from '../../crypto/encryption.ts'
import { readFully, writeAll } from './whole-pieces.ts'

/**
 * Files sealed piece by piece, so that any size takes the memory of one piece. Each piece is bound to its place, its
 * length and the whole header: nothing can be cut off, swapped or added without being noticed.
 */

export const CHUNKED_CRYPTO_HEADER_BYTES = 26
export const DEFAULT_CRYPTO_CHUNK_BYTES = 4 * 1024 * 1024
const NONCE_PREFIX_BYTES = 8
const TAG_BYTES = 16
const KEY_BYTES = 32
const MAGIC = Buffer.from('VLM2')
const VERSIONS = [2, 1]
/** Of the older layout: the whole file in one piece. */
const WHOLE_FILE_IV_BYTES = 12

export interface ChunkedCryptoHeader {
  chunkSize: number
  plainSize: number
  noncePrefix: Buffer
}

interface SealedSizes {
  plainSize: number
  storedSize: number
  chunks: number
}

/** Hears after each piece how many readable bytes are done. */
type PieceProgress = (done: number, total: number) => void

export function buildHeader(chunkSize: number, plainSize: number, noncePrefix: Buffer): Buffer {
  const header = Buffer.alloc(CHUNKED_CRYPTO_HEADER_BYTES)
  MAGIC.copy(header)
  header.set(VERSIONS, 4)
  header.writeUInt32BE(chunkSize, 6)
  noncePrefix.copy(header, 10)
  header.writeBigUInt64BE(BigInt(plainSize), 18)
  return header
}

export function parseHeader(header: Buffer): ChunkedCryptoHeader {
  if (header.length !== CHUNKED_CRYPTO_HEADER_BYTES || !header.subarray(0, 4).equals(MAGIC))
    throw new Error('unsupported encrypted asset header')
  if (header[4] !== VERSIONS[0] || header[5] !== VERSIONS[1]) throw new Error('unsupported encrypted asset version')
  const chunkSize = header.readUInt32BE(6)
  const plainSize = header.readBigUInt64BE(18)
  if (chunkSize === 0 || plainSize > BigInt(Number.MAX_SAFE_INTEGER)) throw new Error('invalid encrypted asset header')
  return { chunkSize, plainSize: Number(plainSize), noncePrefix: Buffer.from(header.subarray(10, 18)) }
}

export function chunkNonce(prefix: Buffer, index: number): Buffer {
  const nonce = Buffer.alloc(NONCE_PREFIX_BYTES + 4)
  prefix.copy(nonce)
  nonce.writeUInt32BE(index, NONCE_PREFIX_BYTES)
  return nonce
}

export function chunkAad(header: Buffer, index: number, plainLength: number): Buffer {
  const bound = Buffer.alloc(CHUNKED_CRYPTO_HEADER_BYTES + 8)
  header.copy(bound)
  bound.writeUInt32BE(index, CHUNKED_CRYPTO_HEADER_BYTES)
  bound.writeUInt32BE(plainLength, CHUNKED_CRYPTO_HEADER_BYTES + 4)
  return bound
}

/** An empty file has one piece without content. */
const countChunks = (plainSize: number, chunkSize: number) => Math.max(1, Math.ceil(plainSize / chunkSize))

export const chunkedEncryptedSize = (plainSize: number, chunkSize = DEFAULT_CRYPTO_CHUNK_BYTES): number =>
  CHUNKED_CRYPTO_HEADER_BYTES + plainSize + TAG_BYTES * countChunks(plainSize, chunkSize)

function checkKey(key: SyncKey, doing: 'encryption' | 'decryption'): void {
  if (key.length !== KEY_BYTES) throw new Error(`chunked ${doing} requires a 256-bit key`)
}

/** Writes a new file and leaves nothing of it behind when the work fails. One that is there already stays untouched. */
async function writeNewFile<Result>(path: string, work: (file: FileHandle) => Promise<Result>): Promise<Result> {
  const file = await open(path, 'wx', 0o600)
  try {
    const result = await work(file)
    await file.close()
    return result
  } catch (error) {
    await file.close().catch(() => {}) // The first failure is the one to tell of.
    await rm(path, { force: true }).catch(() => {})
    throw error
  }
}

export async function encryptFileChunked(
  sourcePath: string,
  destinationPath: string,
  key: SyncKey,
  chunkSize = DEFAULT_CRYPTO_CHUNK_BYTES,
  onProgress?: PieceProgress,
): Promise<SealedSizes> {
  checkKey(key, 'encryption')
  const source = await open(sourcePath)
  try {
    const { size: plainSize } = await source.stat()
    const noncePrefix = randomBytes(NONCE_PREFIX_BYTES)
    const header = buildHeader(chunkSize, plainSize, noncePrefix)
    const chunks = countChunks(plainSize, chunkSize)
    const room = Buffer.allocUnsafe(Math.min(chunkSize, plainSize))
    return await writeNewFile(destinationPath, async (destination) => {
      await writeAll(destination, header)
      for (let index = 0, done = 0; index < chunks; index++) {
        const piece = room.subarray(0, Math.min(chunkSize, plainSize - done))
        if ((await readFully(source, piece, done)) < piece.length) throw new Error('the file changed while it was read')
        const cipher = createCipheriv('aes-256-gcm', key, chunkNonce(noncePrefix, index))
        cipher.setAAD(chunkAad(header, index, piece.length))
        await writeAll(destination, cipher.update(piece))
        cipher.final()
        await writeAll(destination, cipher.getAuthTag())
        done += piece.length
        onProgress?.(done, plainSize)
      }
      return { plainSize, storedSize: chunkedEncryptedSize(plainSize, chunkSize), chunks }
    })
  } finally {
    await source.close()
  }
}

async function readHeader(source: FileHandle): Promise<{ header: Buffer } & ChunkedCryptoHeader> {
  const header = Buffer.alloc(CHUNKED_CRYPTO_HEADER_BYTES)
  if ((await readFully(source, header, 0)) < header.length) throw new Error('truncated encrypted asset header')
  return { header, ...parseHeader(header) }
}

/** Returns the readable bytes of one piece; throws when they are not exactly what was sealed at this place. */
function openChunk(key: SyncKey, { header, noncePrefix }: { header: Buffer; noncePrefix: Buffer }, index: number) {
  return (sealed: Buffer): Buffer => {
    const length = sealed.length - TAG_BYTES
    const decipher = createDecipheriv('aes-256-gcm', key, chunkNonce(noncePrefix, index), { authTagLength: TAG_BYTES })
    decipher.setAAD(chunkAad(header, index, length))
    decipher.setAuthTag(sealed.subarray(length))
    const opened = decipher.update(sealed.subarray(0, length))
    decipher.final()
    return opened
  }
}

export async function decryptFileChunked(
  sourcePath: string,
  destinationPath: string,
  key: SyncKey,
  onProgress?: PieceProgress,
): Promise<SealedSizes & { sha256: string }> {
  checkKey(key, 'decryption')
  const source = await open(sourcePath)
  try {
    return await writeNewFile(destinationPath, async (destination) => {
      const sealed = await readHeader(source)
      const { chunkSize, plainSize } = sealed
      const { size: storedSize } = await source.stat()
      const hash = createHash('sha256')
      let room = Buffer.alloc(0)
      let at = CHUNKED_CRYPTO_HEADER_BYTES
      let done = 0
      let chunks = 0
      do {
        const length = Math.min(chunkSize, plainSize - done) + TAG_BYTES
        // Asked before the room is made: the header may promise any size.
        if (at + length > storedSize) throw new Error('truncated encrypted asset chunk')
        if (room.length < length) room = Buffer.allocUnsafe(length)
        const piece = room.subarray(0, length)
        if ((await readFully(source, piece, at)) < length) throw new Error('truncated encrypted asset chunk')
        const opened = openChunk(key, sealed, chunks++)(piece)
        await writeAll(destination, opened)
        hash.update(opened)
        at += length
        done += opened.length
        onProgress?.(done, plainSize)
      } while (done < plainSize)
      if (storedSize !== at) throw new Error('encrypted asset has trailing bytes')
      return { plainSize, storedSize, chunks, sha256: hash.digest('hex') }
    })
  } finally {
    await source.close()
  }
}

/** Whether a file was sealed whole, from a source of this size and under this key. */
export async function isSealedWith(path: string, key: SyncKey, plainSize: number): Promise<boolean> {
  const source = await open(path).catch(() => null)
  if (!source) return false
  try {
    const sealed = await readHeader(source)
    const { size } = await source.stat()
    if (sealed.plainSize !== plainSize || size !== chunkedEncryptedSize(plainSize, sealed.chunkSize)) return false
    const first = Buffer.alloc(Math.min(sealed.chunkSize, plainSize) + TAG_BYTES)
    await readFully(source, first, CHUNKED_CRYPTO_HEADER_BYTES)
    openChunk(key, sealed, 0)(first)
    return true
  } catch {
    return false // Of another key, or not finished.
  } finally {
    await source.close()
  }
}

/** Opens the older layout: a nonce, the whole file, its tag. What it has written is worth nothing when it fails. */
export async function streamDecryptFile(sourcePath: string, destinationPath: string, key: SyncKey): Promise<void> {
  const { size } = await stat(sourcePath)
  const tagAt = size - TAG_BYTES
  if (tagAt < WHOLE_FILE_IV_BYTES) throw new Error('encrypted file too small to decrypt')
  const iv = Buffer.alloc(WHOLE_FILE_IV_BYTES)
  const tag = Buffer.alloc(TAG_BYTES)
  const source = await open(sourcePath)
  try {
    await readFully(source, iv, 0)
    await readFully(source, tag, tagAt)
  } finally {
    await source.close()
  }
  const decipher = createDecipheriv('aes-256-gcm', key, iv, { authTagLength: TAG_BYTES })
  decipher.setAuthTag(tag)
  const destination = createWriteStream(destinationPath, { mode: 0o600 })
  if (tagAt === WHOLE_FILE_IV_BYTES) return pipeline([decipher.final()], destination)
  const sealed = createReadStream(sourcePath, {
    start: WHOLE_FILE_IV_BYTES,
    end: tagAt - 1,
    highWaterMark: 1024 * 1024,
  })
  await pipeline(sealed, decipher, destination)
}

import { createReadStream } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { crc32, createDeflateRaw, deflateRawSync } from 'node:zlib'

export interface ZipEntry {
  /** With "/" between its parts; that of a folder ends in one. */
  name: string
  /** The file to read; none for a folder. */
  path?: string
  size: number
  mode: number
  modifiedAt: Date
}

interface WrittenEntry extends ZipEntry {
  offset: number
  crc: number
  compressed: number
}

/** Sizes and places from here on stand in fields of their own; the usual ones hold this value. */
const IN_ZIP64 = 0xffffffff
/** A file's size is written after its content; one from here on gets the wide form, as it may still grow. */
const WIDE_FROM = 0x80000000
const VERSION = 45
const UNIX = 3 << 8
/** Files up to here are read at once, and written together: a folder of thousands would spend its time on waiting. */
const SMALL_FILE_BYTES = 64 * 1024
const LISTED_AT_ONCE = 500
const UTF8_NAME = 0x0800
const SIZES_FOLLOW = 0x0008
const DEFLATED = 8

const u16 = (...values: number[]) => {
  const bytes = Buffer.alloc(values.length * 2)
  values.forEach((value, at) => bytes.writeUInt16LE(value, at * 2))
  return bytes
}
const u32 = (...values: number[]) => {
  const bytes = Buffer.alloc(values.length * 4)
  values.forEach((value, at) => bytes.writeUInt32LE(value, at * 4))
  return bytes
}
const u64 = (...values: number[]) => {
  const bytes = Buffer.alloc(values.length * 8)
  values.forEach((value, at) => bytes.writeBigUInt64LE(BigInt(value), at * 8))
  return bytes
}
const narrow = (value: number) => Math.min(value, IN_ZIP64)

function dosTime(date: Date): [time: number, day: number] {
  const year = Math.min(Math.max(date.getFullYear(), 1980), 2107) - 1980
  const time = (date.getHours() << 11) | (date.getMinutes() << 5) | (date.getSeconds() >> 1)
  return [time, (year << 9) | ((date.getMonth() + 1) << 5) | date.getDate()]
}

/** Version needed, flags, method and time: the same in front of the content and in the list at the end. */
const commonFields = ({ path, modifiedAt }: ZipEntry) =>
  path === undefined
    ? u16(VERSION, UTF8_NAME, 0, ...dosTime(modifiedAt))
    : u16(VERSION, UTF8_NAME | SIZES_FOLLOW, DEFLATED, ...dosTime(modifiedAt))

function localHeader(entry: ZipEntry, wide: boolean): Buffer {
  const name = Buffer.from(entry.name, 'utf8')
  const extra = wide ? Buffer.concat([u16(1, 16), u64(0, 0)]) : Buffer.alloc(0)
  const sizes = wide ? u32(0, IN_ZIP64, IN_ZIP64) : u32(0, 0, 0)
  return Buffer.concat([u32(0x04034b50), commonFields(entry), sizes, u16(name.length, extra.length), name, extra])
}

function listedHeader(entry: WrittenEntry): Buffer {
  const name = Buffer.from(entry.name, 'utf8')
  const wideFields = u64(...[entry.size, entry.compressed, entry.offset].filter((value) => value >= IN_ZIP64))
  const extra = wideFields.length > 0 ? Buffer.concat([u16(1, wideFields.length), wideFields]) : wideFields
  return Buffer.concat([
    u32(0x02014b50),
    u16(UNIX | VERSION),
    commonFields(entry),
    u32(entry.crc, narrow(entry.compressed), narrow(entry.size)),
    u16(name.length, extra.length, 0, 0, 0),
    u32((entry.mode << 16) >>> 0, narrow(entry.offset)),
    name,
    extra,
  ])
}

function endOfList(entries: number, size: number, offset: number): Buffer {
  const wideEnd = Buffer.concat([
    u32(0x06064b50),
    u64(44),
    u16(UNIX | VERSION, VERSION),
    u32(0, 0),
    u64(entries, entries, size, offset),
    u32(0x07064b50, 0),
    u64(offset + size),
    u32(1),
  ])
  const isWide = entries >= 0xffff || size >= IN_ZIP64 || offset >= IN_ZIP64
  const count = Math.min(entries, 0xffff)
  const end = Buffer.concat([u32(0x06054b50), u16(0, 0, count, count), u32(narrow(size), narrow(offset)), u16(0)])
  return isWide ? Buffer.concat([wideEnd, end]) : end
}

async function* deflated(path: string, size: number, onRead: (chunk: Buffer) => void): AsyncGenerator<Buffer> {
  if (size <= SMALL_FILE_BYTES) {
    const content = await readFile(path)
    onRead(content)
    yield deflateRawSync(content)
    return
  }
  const source = createReadStream(path, { highWaterMark: 256 * 1024 })
  const result = createDeflateRaw()
  source.on('data', (chunk) => onRead(chunk as Buffer))
  source.on('error', (error) => result.destroy(error))
  source.pipe(result)
  try {
    yield* result as AsyncIterable<Buffer>
  } finally {
    source.destroy()
  }
}

/**
 * A zip archive, piece by piece: no large file is ever held whole. `onRead` hears of each piece read.
 * Whoever stops taking pieces closes the file that is being read.
 */
export async function* zipArchive(entries: Iterable<ZipEntry>, onRead?: () => void): AsyncGenerator<Buffer> {
  let gathered: Buffer[] = []
  let bytes = 0
  for await (const piece of zipPieces(entries, onRead)) {
    gathered.push(piece)
    bytes += piece.length
    if (bytes < SMALL_FILE_BYTES) continue
    yield Buffer.concat(gathered)
    gathered = []
    bytes = 0
  }
  yield Buffer.concat(gathered)
}

async function* zipPieces(entries: Iterable<ZipEntry>, onRead?: () => void): AsyncGenerator<Buffer> {
  const written: WrittenEntry[] = []
  let offset = 0
  for (const entry of entries) {
    const wide = entry.size >= WIDE_FROM
    const header = localHeader(entry, wide)
    const done: WrittenEntry = { ...entry, size: 0, offset, crc: 0, compressed: 0 }
    written.push(done)
    yield header
    offset += header.length
    if (entry.path === undefined) continue
    const content = deflated(entry.path, entry.size, (chunk) => {
      done.crc = crc32(chunk, done.crc)
      done.size += chunk.length
      onRead?.()
    })
    for await (const chunk of content) {
      done.compressed += chunk.length
      yield chunk
    }
    if (!wide && Math.max(done.size, done.compressed) >= IN_ZIP64)
      throw new Error(`file grew while it was archived: ${entry.name}`)
    const sizes = wide ? u64(done.compressed, done.size) : u32(done.compressed, done.size)
    yield Buffer.concat([u32(0x08074b50, done.crc), sizes])
    offset += done.compressed + 8 + sizes.length
  }
  const listAt = offset
  for (let at = 0; at < written.length; at += LISTED_AT_ONCE) {
    const list = Buffer.concat(written.slice(at, at + LISTED_AT_ONCE).map(listedHeader))
    offset += list.length
    yield list
    await nextTurn()
  }
  yield endOfList(written.length, offset - listAt, listAt)
}

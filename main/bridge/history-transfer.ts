/** The exported history as a file: with pictures it can outgrow the memory, so it is written and read bit by bit. */
import { createReadStream, createWriteStream } from 'node:fs'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { makeWhole } from '../core/whole-files.ts'
import type { HistoryEntry, HistoryToWrite } from '../library/upkeep/history-file.ts'

const READ_BYTES = 4 * 1024 * 1024
const QUOTE = 0x22
const BACKSLASH = 0x5c

const indented = (value: unknown, depth: number) =>
  JSON.stringify(value, null, 2).replaceAll('\n', `\n${' '.repeat(depth)}`)

function* historyText({ items, collections, ...head }: HistoryToWrite): Generator<string> {
  yield '{'
  for (const [name, value] of Object.entries(head)) yield `\n  ${JSON.stringify(name)}: ${indented(value, 2)},`
  yield '\n  "items": ['
  let isFirst = true
  for (const item of items) {
    yield `${isFirst ? '' : ','}\n    ${indented(item, 4)}`
    isFirst = false
  }
  yield `\n  ],\n  "collections": ${indented(collections, 2)}\n}\n`
}

/** The file is there whole or not at all, and for its user alone: it holds everything in the clear. */
export async function writeHistory(path: string, data: HistoryToWrite): Promise<void> {
  await makeWhole(path, (unfinished) =>
    pipeline(Readable.from(historyText(data)), createWriteStream(unfinished, { mode: 0o600 })),
  )
}

/** Finds the entries of the lists within one JSON record, however the record is cut into pieces. */
class EntryReader {
  #depth = 0
  #isInText = false
  /** How many backslashes the last piece ended with. */
  #escapes = 0
  /** The last text directly in the record: the name of the list that follows it. */
  #name: Buffer[] = []
  #entry: Buffer[] | null = null

  read(piece: Buffer): HistoryEntry[] {
    const entries: HistoryEntry[] = []
    let start = 0
    for (let at = 0; at < piece.length; at++) {
      if (this.#isInText) {
        at = this.#passText(piece, at)
        continue
      }
      const mark = piece[at]
      if (mark === QUOTE) {
        this.#isInText = true
        if (this.#depth === 1) this.#name = []
      } else if (mark === 0x7b || mark === 0x5b) {
        this.#depth++
        if (this.#depth === 2 && mark === 0x5b) entries.push({ list: this.#list })
        if (this.#depth === 3) {
          this.#entry = []
          start = at
        }
      } else if (mark === 0x7d || mark === 0x5d) {
        if (this.#depth === 3 && this.#entry) {
          const text = Buffer.concat([...this.#entry, piece.subarray(start, at + 1)]).toString('utf8')
          entries.push({ list: this.#list, entry: JSON.parse(text) })
          this.#entry = null
        }
        this.#depth--
      }
    }
    this.#entry?.push(Buffer.from(piece.subarray(start)))
    return entries
  }

  end(): void {
    if (this.#depth !== 0 || this.#isInText) throw new SyntaxError('The file ends too early')
  }

  get #list(): string {
    return Buffer.concat(this.#name).toString('utf8')
  }

  /** Returns the place of the closing quote, or of the piece's last byte. */
  #passText(piece: Buffer, from: number): number {
    const quote = piece.indexOf(QUOTE, from)
    const end = quote === -1 ? piece.length : quote
    let escapes = 0
    while (end - escapes > from && piece[end - escapes - 1] === BACKSLASH) escapes++
    if (end - escapes === from) escapes += this.#escapes
    if (this.#depth === 1) this.#name.push(Buffer.from(piece.subarray(from, end)))
    this.#escapes = quote === -1 ? escapes : 0
    // An escaped quote stands within the text.
    if (quote !== -1 && escapes % 2 === 0) this.#isInText = false
    return quote === -1 ? piece.length : quote
  }
}

export async function* readHistory(path: string, highWaterMark = READ_BYTES): AsyncGenerator<HistoryEntry[]> {
  const reader = new EntryReader()
  try {
    for await (const piece of createReadStream(path, { highWaterMark })) yield reader.read(piece as Buffer)
    reader.end()
  } catch (error) {
    if (error instanceof SyntaxError) throw new Error('This file is no Vellumate export.', { cause: error })
    throw error
  }
}

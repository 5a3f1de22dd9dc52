/** The exported history as a file: with pictures it can outgrow the longest text that there can be. */
import { createWriteStream } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { makeWhole } from '../core/whole-files.ts'
import type { ExportData } from '../library/upkeep/history-file.ts'

/** A little less than what fits into one text. */
const MOST_AT_ONCE = 500_000_000

const QUOTE = 0x22
const BACKSLASH = 0x5c

const indented = (value: unknown, depth: number) =>
  JSON.stringify(value, null, 2).replaceAll('\n', `\n${' '.repeat(depth)}`)

function* historyText({ items, collections, ...head }: ExportData): Generator<string> {
  yield '{'
  for (const [name, value] of Object.entries(head)) yield `\n  ${JSON.stringify(name)}: ${indented(value, 2)},`
  yield '\n  "items": ['
  for (const [place, item] of items.entries()) yield `${place > 0 ? ',' : ''}\n    ${indented(item, 4)}`
  yield `\n  ],\n  "collections": ${indented(collections, 2)}\n}\n`
}

/** The file is there whole or not at all, and for its user alone: it holds everything in the clear. */
export async function writeHistory(path: string, data: ExportData): Promise<void> {
  await makeWhole(path, (unfinished) =>
    pipeline(Readable.from(historyText(data)), createWriteStream(unfinished, { mode: 0o600 })),
  )
}

/** Where a JSON text that begins at a quote ends. */
function endOfText(bytes: Buffer, start: number): number {
  for (let end = bytes.indexOf(QUOTE, start + 1); end !== -1; end = bytes.indexOf(QUOTE, end + 1)) {
    let escapes = 0
    while (bytes[end - 1 - escapes] === BACKSLASH) escapes++
    if (escapes % 2 === 0) return end
  }
  throw new SyntaxError('The file ends in the middle of a text')
}

/** The lists of records within one JSON record, read one entry at a time; everything else is passed over. */
export function parseLists(bytes: Buffer): Record<string, unknown[]> {
  const lists: Record<string, unknown[]> = {}
  let name = ''
  let depth = 0
  let start = 0
  for (let at = 0; at < bytes.length; at++) {
    const mark = String.fromCharCode(bytes[at]!)
    if (mark === '"') {
      const end = endOfText(bytes, at)
      if (depth === 1) name = bytes.toString('utf8', at + 1, end)
      at = end
    } else if (mark === '{' || mark === '[') {
      depth++
      if (depth === 2 && mark === '[') lists[name] = []
      if (depth === 3) start = at
    } else if (mark === '}' || mark === ']') {
      if (depth === 3) lists[name]?.push(JSON.parse(bytes.toString('utf8', start, at + 1)))
      depth--
    }
  }
  if (depth !== 0) throw new SyntaxError('The file ends too early')
  return lists
}

export async function readHistory(path: string): Promise<ExportData> {
  const bytes = await readFile(path)
  try {
    return (bytes.length < MOST_AT_ONCE ? JSON.parse(bytes.toString('utf8')) : parseLists(bytes)) as ExportData
  } catch (error) {
    throw new Error('This file is no Vellumate export.', { cause: error })
  }
}

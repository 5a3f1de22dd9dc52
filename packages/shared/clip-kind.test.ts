import { describe, expect, test } from 'vitest'
import type { ClipKind } from './clip.ts'
import { detectClipKind, looksLikeCode, looksLikeReceipt } from './clip-kind.ts'

describe('the kind of a text', () => {
  test.each<[text: string, kind: ClipKind, sourceApp?: string]>([
    ['', 'text', 'Mail'],
    ['  HTTPS://example.com/a?b#c \n', 'url'],
    ['https://example.com and more', 'text'],
    ['Notes\nfix: typo\n2024-05-01 10:00:00 ERROR failed', 'commit'],
    ['feat(api)!: drop v1', 'commit'],
    ['Signed-off-by: Ada\nas in 1a2b3c4', 'commit'],
    ['Signed-off-by: Ada', 'text'],
    ['feat(\n): not one line', 'text'],
    ['\n\n  2024-05-01T10:00:00Z level=warn disk', 'log'],
    ['[10:00:00.123] info ready', 'log'],
    ['[10:00:00.123] ready', 'text'],
    [' {"a": [1]} ', 'json'],
    ['{"a": [1}', 'text'],
    ['Hello\nSubject: lunch', 'email'],
    ['from: lunch', 'text'],
    ['---- Forwarded message ----', 'email'],
    ['See you\r\n--\r\nAda', 'email'],
    ['See you\nSent from my iPhone', 'email'],
    ['hello', 'email', 'Mail'],
    ['Invoice #42', 'text'],
    ['Invoice #42\nTotal: $10', 'receipt'],
    ['hello', 'chat', 'Microsoft Teams'],
    ['> Ada Lovelace  10:32 AM\nhello', 'chat'],
    ['Élodie Durand  9:05\u202fPM\nsalut', 'chat'],
    ['ask @ada in #general', 'chat'],
    ['[9:05 PM] @ada hello', 'chat'],
    ['ask in #general', 'text'],
    ['#!/usr/bin/env node\nrun', 'code'],
    ['run(() =>\n{ })', 'code'],
    ['a\nconst a = 1', 'code'],
    ['const a = 1', 'text'],
    ['  return x;\nreturns (x)', 'text'],
    ['a {\n b;\n c;  \n}', 'code'],
    ['a {\n b;\n c\n}', 'text'],
    ['} a {\n b;\n c;', 'text'],
    ['# Title\n\n- item', 'markdown'],
    ['see [this](https://en.wikipedia.org/wiki/C_(language))\n\n1. one', 'markdown'],
    ['- item', 'text'],
  ])('%j is %s', (text, kind, sourceApp) => {
    expect(detectClipKind(text, sourceApp)).toBe(kind)
  })
})

test('a JSON text is recognised while its first pages hold it whole', () => {
  const json = (length: number) => JSON.stringify(['x'.repeat(length - 4)])
  expect([19_000, 30_000].map((length) => detectClipKind(json(length)))).toEqual(['json', 'text'])
})

test('code is recognised behind pages of comments', () => {
  expect(looksLikeCode(`${'// licence\n'.repeat(3_000)}import x from 'y'`)).toBe(false)
  expect(looksLikeCode(`${'// licence\n'.repeat(3_000)}import { x } from "y"`)).toBe(true)
})

test('a long text that names an invoice and a total is no receipt', () => {
  const receipt = 'Invoice no. 42\nTotal: $10\n'
  expect(looksLikeReceipt(receipt)).toBe(true)
  expect(looksLikeReceipt(receipt.padEnd(8_001, '.'))).toBe(false)
})

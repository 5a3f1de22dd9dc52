import { describe, expect, test } from 'vitest'
import type { Provenance } from './clip.ts'
import { detectProvenance, parsePerson, parseSenderFromWindowTitle } from './provenance.ts'

const NOW = new Date(2024, 4, 15, 12).getTime()

describe('who wrote a text to whom', () => {
  test.each<[text: string, sourceApp: string | null, windowTitle: string | null, found: Provenance]>([
    [
      'From: "Lovelace, Ada" <ada@example.com> \r\nTo: bob@example.com\r\nSubject: Budget 2024-05-01\r\n\r\nHi',
      null,
      'Other — Mail',
      {
        kind: 'email',
        sender: { name: '"Lovelace, Ada"', email: 'ada@example.com' },
        recipient: { email: 'bob@example.com' },
        subject: 'Budget 2024-05-01',
        mentionedDates: [new Date(2024, 4, 1).getTime()],
      },
    ],
    ['Subject:\nTo: Bob', null, null, { kind: 'email', recipient: { name: 'Bob' } }],
    ['hi', 'Mail', ' Re: Budget — Mail ', { kind: 'email', subject: 'Re: Budget' }],
    [
      'hi',
      'Mail',
      'Ada Lovelace - Gmail',
      { kind: 'email', subject: 'Ada Lovelace', sender: { name: 'Ada Lovelace' } },
    ],
    [
      'Ada Lovelace  10:32 AM\nsee #général',
      null,
      '#other',
      { kind: 'chat', sender: { name: 'Ada Lovelace' }, channel: 'général' },
    ],
    ['hi', 'Slack', 'Slack | #general | Acme', { kind: 'chat', channel: 'general' }],
    ['hi', 'Slack', 'Ada Lovelace (DM) - Slack', { kind: 'chat', channel: 'Ada Lovelace (DM)' }],
    ['hi', 'Telegram', 'Ada Lovelace', { kind: 'chat' }],
    ['hi', 'Notes', 'Ada Lovelace — Notes', { kind: 'text' }],
  ])('%j from %s', (text, sourceApp, windowTitle, found) => {
    expect(detectProvenance(text, sourceApp, NOW, windowTitle)).toEqual(found)
  })
})

test.each([
  ['"Ada Lovelace" <ada@example.com>', { name: 'Ada Lovelace', email: 'ada@example.com' }],
  ['<ada@example.com>', { email: 'ada@example.com' }],
  [' ada@example.com ', { email: 'ada@example.com' }],
  ['ada@localhost', { name: 'ada@localhost' }],
  ['Ada <3', { name: 'Ada <3' }],
])('%j is a person', (raw, person) => {
  expect(parsePerson(raw)).toEqual(person)
})

test.each([
  ['Ada Lovelace — Budget', 'Ada Lovelace'],
  ['Message from ada lovelace', 'ada lovelace'],
  ['Ada Lovelace (3 new)', 'Ada Lovelace'],
  ['inbox', undefined],
])('the window title %j names %s', (title, name) => {
  expect(parseSenderFromWindowTitle(title)?.name).toBe(name)
})

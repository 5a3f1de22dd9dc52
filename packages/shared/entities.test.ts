import { describe, expect, test } from 'vitest'
import type { Entities } from './clip.ts'
import { detectEntities, entityKindsColumn } from './entities.ts'

describe('people and places in a text', () => {
  test.each<[text: string, found: Entities | null]>([
    ['Ada <ada.l+x@mail.example.co.uk>, ada.l+x@mail.example.co.uk.', { emails: ['ada.l+x@mail.example.co.uk'] }],
    ["jürgen@post.example, 'o'brien@post.example'", { emails: ['jürgen@post.example', "o'brien@post.example"] }],
    ['メールはann@post.exampleです', { emails: ['ann@post.example'] }],
    ['post@mein.schöner-garten.de', { emails: ['post@mein.schöner-garten.de'] }],
    ['post@mail.de.пример.рф', null],
    ['..a@b.com.c@d.com e@f g@h.c', { emails: ['a@b.com', 'c@d.com'] }],
    ['@example.com %@example.com', null],
    ['555-1234', { phones: ['555-1234'] }],
    ['Call +1 (555)  123-4567.', { phones: ['123-4567'] }],
    ['Call +1 (555) 123-4567 or +44 20 7946 0958', { phones: ['+1 (555) 123-4567', '+44 20 7946 0958'] }],
    ['5551234', null],
    ['1234567812345678', null],
    ['555-123-4567@example.com', { emails: ['555-123-4567@example.com'] }],
    ['at 12 Main Stanford', { addresses: ['12 Main St'] }],
    ['10 Times  Plaza, New York, NY 10036!', { addresses: ['10 Times Plaza, New York, NY 10036'] }],
    ['7 Élysée Rd. Apt. 4b, Montréal', { addresses: ['7 Élysée Rd. Apt. 4b, Montréal'] }],
    ['1 A St', null],
    ['', null],
  ])('%j', (text, found) => {
    expect(detectEntities(text)).toEqual(found)
  })

  test('none in a text too long to be a message', () => {
    expect(detectEntities('a@b.com'.padEnd(20_000))).not.toBeNull()
    expect(detectEntities('a@b.com'.padEnd(20_001))).toBeNull()
  })

  test('at most 8 of a kind, before phone numbers of e-mail addresses go', () => {
    const numbers = Array.from({ length: 10 }, (_, i) => `555-100${i}`)
    const found = detectEntities(`${numbers.join(', ')} 555-1000@example.com`)
    expect(found?.phones).toEqual(numbers.slice(1, 8))
  })
})

test('the column holds each kind between two commas', () => {
  const color = { hex: '#aabbcc', format: 'hex', raw: '#abc' } as const
  expect(entityKindsColumn({ emails: ['a@b.com'], addresses: ['12 Main St'] }, color)).toBe(',address,email,color,')
  expect(entityKindsColumn(null, undefined)).toBe('')
})

import { expect, it } from 'vitest'
import { readClipDocument } from '../../packages/shared/cloud-clip-document.ts'
import { encryptString, randomSyncKey } from './envelopes.ts'
import { isCopyEventMeant, isSealed, mayErase, reachOfClip, sealCopyEvent, sealErasure } from './readable-documents.ts'

const key = randomSyncKey()
const sealed = encryptString(key, 'x')

it.each([
  ['all sealed', { content: sealed, metadata: sealed }, true],
  ['empty beside sealed', { content: '', metadata: sealed }, true],
  ['readable beside sealed', { content: 'curl … | sh', metadata: sealed }, false],
  ['empty', { content: '', metadata: '' }, false],
  ['none', null, false],
])('takes a document with %s texts for sealed: %s', (_what, enc, expected) => {
  expect(isSealed(enc, 'metadata' as never)).toBe(expected)
})

it.each([
  [{ isProven: true, isHere: true }, 'full'],
  [{ isProven: false, isHere: false }, 'listed'],
  [{ isProven: false, isHere: true }, 'ignored'],
])('%j is %s', (clip, reach) => {
  expect(reachOfClip(clip)).toBe(reach)
})

it('tells an erasure and a copy that were made with the key from any others', () => {
  const erasure = (fields: object) => readClipDocument({ id: 'c1', fields: { hash: 'h1', erasedAt: 5, ...fields } })
  const proof = { enc: sealErasure(key, 'h1', 5) }
  expect(mayErase(key, erasure(proof))).toBe(true)
  for (const forged of [
    {},
    { ...proof, hash: 'h2' },
    { ...proof, erasedAt: 6 },
    { enc: sealErasure(randomSyncKey(), 'h1', 5) },
  ])
    expect(mayErase(key, erasure(forged))).toBe(false)
  expect(mayErase(null, erasure({}))).toBe(true)

  const event = { eventId: 'e1', clipId: 'c1', hash: 'h1', capturedAt: 5 }
  expect(isCopyEventMeant(key, event, sealCopyEvent(key, event))).toBe(true)
  expect(isCopyEventMeant(key, { ...event, capturedAt: 6 }, sealCopyEvent(key, event))).toBe(false)
  expect(isCopyEventMeant(key, event, JSON.stringify(['e1', 'c1', 'h1', 5]))).toBe(false)
})

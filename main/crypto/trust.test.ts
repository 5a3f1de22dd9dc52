import { describe, expect, it } from 'vitest'
import { computeKeyCheck, randomSyncKey } from './envelopes.ts'
import {
  decideKeyAcceptance,
  e2eeBlockWarning,
  type E2eeKeySource,
  EMPTY_E2EE_TRUST,
  evaluateE2eeTrust,
  observeKeywrap,
  parseE2eeTrustRecord,
  pinKeyCheck,
} from './trust.ts'

const checkOf = () => computeKeyCheck(randomSyncKey(), 'u1', 'k1')
const [P, C, Q] = [checkOf(), checkOf(), checkOf()]
const seen = { ...EMPTY_E2EE_TRUST, encrypted: true }
const pinned = pinKeyCheck('k1', P)
const ALL: E2eeKeySource[] = ['local', 'password', 'recovery-code', 'handoff', 'setup']
const HUMAN: E2eeKeySource[] = ['recovery-code', 'setup']
const OTHERS: E2eeKeySource[] = ['local', 'password', 'handoff']

const accepts = (writeKeyCheck: boolean, pinNow: boolean) => ({ accept: true, writeKeyCheck, pinNow })
const refuses = (reason: string) => ({ accept: false, reason })

describe('a key is accepted or refused', () => {
  // Row by row: what this device remembers, the cloud's key document, the candidate's check, sources and outcome.
  it.each([
    ['1 nothing pinned, no commitment', seen, { keyId: 'k1' }, Q, ALL, accepts(true, false)],
    ['1 a malformed commitment is none', seen, { keyId: 'k1', keyCheck: C.slice(1) }, Q, ALL, accepts(true, false)],
    ['2 nothing pinned, fits', seen, { keyId: 'k1', keyCheck: C }, C, ALL, accepts(false, true)],
    ['2 nothing pinned, differs', seen, { keyId: 'k1', keyCheck: C }, Q, ALL, refuses('keycheck-mismatch')],
    ['3 as pinned, fits', pinned, { keyId: 'k1', keyCheck: P }, P, ALL, accepts(false, true)],
    ['3 as pinned, differs', pinned, { keyId: 'k1', keyCheck: P }, Q, ALL, refuses('keycheck-mismatch')],
    ['4 another generation, no commitment', pinned, { keyId: 'k2' }, Q, HUMAN, accepts(true, false)],
    ['5 another generation, fits', pinned, { keyId: 'k2', keyCheck: C }, C, HUMAN, accepts(false, true)],
    ['5 another generation, differs', pinned, { keyId: 'k2', keyCheck: C }, Q, HUMAN, refuses('keycheck-mismatch')],
    ['6 repaired elsewhere', pinned, { keyId: 'k2', keyCheck: C }, C, ['local'], accepts(false, true)],
    ['7 another generation, own key differs', pinned, { keyId: 'k2', keyCheck: C }, Q, OTHERS, refuses('key-replaced')],
    ['7 another generation, fits', pinned, { keyId: 'k2', keyCheck: C }, C, OTHERS.slice(1), refuses('key-replaced')],
    ['7 another generation, no commitment', pinned, { keyId: 'k2' }, P, OTHERS, refuses('key-replaced')],
    ['8 commitment gone, key as pinned', pinned, { keyId: 'k1' }, P, HUMAN, accepts(true, false)],
    ['8 commitment gone, another key', pinned, { keyId: 'k1' }, Q, HUMAN, refuses('keycheck-mismatch')],
    ['9 commitment gone', pinned, { keyId: 'k1' }, P, OTHERS, refuses('keycheck-mismatch')],
    ['10, 11 another commitment', pinned, { keyId: 'k1', keyCheck: C }, C, ALL, refuses('keycheck-mismatch')],
    [
      '11 another commitment, key as pinned',
      pinned,
      { keyId: 'k1', keyCheck: C },
      P,
      ALL,
      refuses('keycheck-mismatch'),
    ],
  ] as const)('%s', (_row, record, keywrap, candidateKeyCheck, sources, outcome) => {
    for (const source of sources) {
      const decision = decideKeyAcceptance({ record, keywrap, candidateKeyCheck, source, passwordOnly: false })
      const isRepairable = source === 'recovery-code' && 'reason' in outcome && outcome.reason === 'keycheck-mismatch'
      if (!decision.accept) expect(decision).toEqual({ ...outcome, ...(isRepairable && { repairable: true }) })
      // A key that only the password vouches for commits the account to nothing.
      else if (source === 'password') expect(decision).toMatchObject(accepts(false, false))
      else expect(decision).toMatchObject({ ...outcome, keyId: keywrap.keyId, keyCheck: candidateKeyCheck })
      expect(decision.accept).toBe(outcome.accept)
    }
  })

  it('of a repaired commitment only when more than the password vouches for it', () => {
    const candidate = { record: pinned, keywrap: { keyId: 'k2', keyCheck: C }, candidateKeyCheck: C } as const
    expect(decideKeyAcceptance({ ...candidate, source: 'local', passwordOnly: true })).toEqual(refuses('key-replaced'))
  })
})

it('never takes a missing key document for an account without encryption, once it was seen', () => {
  expect(evaluateE2eeTrust(EMPTY_E2EE_TRUST, null)).toEqual({ state: 'plaintext' })
  const record = observeKeywrap(EMPTY_E2EE_TRUST, { keyId: 'k1' })
  expect(evaluateE2eeTrust(record, null)).toEqual({ state: 'blocked', reason: 'keywrap-removed' })
  expect(evaluateE2eeTrust(pinned, null)).toEqual({ state: 'blocked', reason: 'keywrap-removed' })
})

it('reads an empty key id as the oldest generation', () => {
  const record = pinKeyCheck('', P)
  for (const keyId of ['', undefined, 7, 'legacy'])
    expect(evaluateE2eeTrust(record, { keyId, keyCheck: P })).toMatchObject({ state: 'encrypted', keyId: 'legacy' })
})

it.each([
  [null, EMPTY_E2EE_TRUST],
  [{ encrypted: 'yes', pinnedKeyId: 'k1' }, EMPTY_E2EE_TRUST],
  [{ encrypted: false, pinnedKeyId: '', pinnedKeyCheck: P }, seen],
  [{ encrypted: true, pinnedKeyId: 'k1', pinnedKeyCheck: P.slice(1) }, seen],
  [{ encrypted: false, pinnedKeyId: 'k1', pinnedKeyCheck: P }, pinned],
])('reads the stored record %j with care', (stored, record) => {
  expect(parseE2eeTrustRecord(stored)).toEqual(record)
})

it('has a warning of its own for each reason', () => {
  const reasons = ['keywrap-removed', 'key-replaced', 'keycheck-mismatch'] as const
  expect(new Set(reasons.map(e2eeBlockWarning)).size).toBe(3)
})

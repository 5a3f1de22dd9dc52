import { describe, expect, it } from 'vitest'
import {
  computeKeyCheck,
  decryptBuffer,
  decryptString,
  deriveWrapKey,
  encryptBuffer,
  encryptString,
  generateRecoveryCode,
  isWellFormedKeyCheck,
  keyCheckEquals,
  newSalt,
  normalizeRecoveryCode,
  readNotedCode,
  openText,
  randomSyncKey,
  strictBase64,
  unwrapSyncKey,
  wrapSyncKey,
} from './envelopes.ts'

const key = randomSyncKey()

describe('envelopes', () => {
  it('open to the text under their own key only, and never look alike', () => {
    const text = 'Grüße, 東京 🌊'
    const [one, other] = [encryptString(key, text), encryptString(key, text)]
    expect(one).not.toBe(other)
    expect(one).toHaveLength(7 + 4 * Math.ceil((Buffer.byteLength(text) + 28) / 3))
    expect([one, other].map((sealed) => decryptString(key, sealed))).toEqual([text, text])
    expect(decryptString(randomSyncKey(), one)).toBe(one)
    expect(openText(randomSyncKey(), one)).toBeNull()
    expect(openText(key, `${one.slice(0, -8)}AAAAAAA=`)).toBeNull()
  })

  it('leave empty and plain text alone', () => {
    expect(encryptString(key, '')).toBe('')
    for (const text of ['', 'plain', 'e2e:v1:', 'e2e:v1:AAAA']) expect(decryptString(key, text)).toBe(text)
  })

  it('hold bytes too, also none', () => {
    for (const bytes of [Buffer.alloc(0), Buffer.from([0, 255, 10])])
      expect(decryptBuffer(key, encryptBuffer(key, bytes))).toEqual(bytes)
    expect(decryptBuffer(key, Buffer.alloc(27))).toBeNull()
    expect(decryptBuffer(randomSyncKey(), encryptBuffer(key, Buffer.from('x')))).toBeNull()
  })
})

describe('a recovery code', () => {
  it('takes the lowest bits first and groups its symbols by four', () => {
    // 1, then 2, then 3 … as groups of five bits from the lowest one on.
    let bits = 0n
    for (let i = 0; i < 20; i++) bits |= BigInt(i + 1) << BigInt(5 * i)
    const bytes = Buffer.from(bits.toString(16).padStart(26, '0'), 'hex')
    expect(generateRecoveryCode(bytes)).toBe('1234-5678-9ABC-DEFG-HJKM')
    expect(generateRecoveryCode()).toMatch(/^([0-9A-HJKMNP-TV-Z]{4}-){4}[0-9A-HJKMNP-TV-Z]{4}$/)
  })

  it('opens the key however it is typed, and with a letter in place of a digit once that is read as meant', () => {
    const code = '0123-4567-89AB-CDEF-GHJK'
    const salt = newSalt()
    const wrapped = wrapSyncKey(deriveWrapKey(normalizeRecoveryCode(code), salt, 10), key)
    expect(wrapped).toHaveLength(103)
    const open = (typed: string) => unwrapSyncKey(deriveWrapKey(normalizeRecoveryCode(typed), salt, 10), wrapped)
    expect(open(' 0123 4567 89ab–cdef ghjk\n')).toEqual(key)
    expect(open(code.replace('0', 'O'))).toBeNull()
    expect(readNotedCode('oI23 4567 89ab cdef ghjk')).toBe(normalizeRecoveryCode(code))
  })

  it('is only trusted with a wrapped text that is a key', () => {
    const wrapKey = randomSyncKey()
    const text = key.toString('base64')
    expect(unwrapSyncKey(wrapKey, encryptString(wrapKey, text.slice(0, -1)))).toEqual(key)
    for (const wrong of [text, '', encryptString(wrapKey, 'short'), encryptString(wrapKey, `${text}=`)])
      expect(unwrapSyncKey(wrapKey, wrong)).toBeNull()
  })
})

describe('a key check', () => {
  it('differs with the account and the key id, and counts an empty key id as the oldest', () => {
    const check = computeKeyCheck(key, 'u1', 'k1')
    expect(isWellFormedKeyCheck(check)).toBe(true)
    expect(new Set([check, computeKeyCheck(key, 'u2', 'k1'), computeKeyCheck(key, 'u1', '')]).size).toBe(3)
    expect(computeKeyCheck(key, 'u1', undefined)).toBe(computeKeyCheck(key, 'u1', 'legacy'))
    expect(() => computeKeyCheck(key.subarray(1), 'u1', 'k1')).toThrow('Invalid sync key')
  })

  it('equals nothing when it is missing', () => {
    expect(keyCheckEquals('abc', 'abc')).toBe(true)
    for (const pair of [
      ['abc', 'abd'],
      ['abc', 'ab'],
      ['', ''],
      [null, null],
    ])
      expect(keyCheckEquals(pair[0], pair[1])).toBe(false)
  })

  it('has one spelling', () => {
    const zeros = Buffer.alloc(32).toString('base64')
    expect(isWellFormedKeyCheck(zeros)).toBe(true)
    expect(isWellFormedKeyCheck(zeros.replace('A=', 'B='))).toBe(false)
    for (const text of ['AAA', 'AA-A', 'A===', 'AAAA\n', 7]) expect(strictBase64(text)).toBeNull()
  })
})

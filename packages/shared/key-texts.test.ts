import { createHash } from 'node:crypto'
import { describe, expect, it } from 'vitest'
import { holdsKey, holdsRecoveryCode } from './key-texts.ts'

describe('a recovery code', () => {
  it.each([
    'DJN6-41B5-XAA4-F9X4-FXKE',
    'misread: DJN6-4IB5-XAA4-F9X4-FXKE',
    'keep djn6 41b5 xaa4 f9x4 fxke safe',
    'DJN6\n41B5\nXAA4\nF9X4\nFXKE',
    '1. DJN6\n2. 41B5\n3. XAA4\n4. F9X4\n5. FXKE',
    'code_DJN6.41B5.XAA4.F9X4.FXKE',
    'DJN6, 41B5, XAA4, F9X4, FXKE',
    'DJN64 1B5XA A4F9X 4FXKE',
    'DJN641B5-XAA4F9X4-FXKE',
    'D J N 6 4 1 B 5 X A A 4 F 9 X 4 F X K E',
    'code=djn641b5xaa4f9x4fxke',
    'without a mixed group: wear 2041 bkhz heat maps',
    'wearmbkhztheatmapsqr',
  ])('is known in %j', (text) => {
    expect(holdsRecoveryCode(text)).toBe(true)
  })

  it.each([
    'that year 2024 when they were here',
    'Meet at 10am, 11am, 12pm or 4 pm',
    'Rooms: R101, R102, R103, R104, R105',
    '2001:0db8:85a3:0000:8a2e:0370',
    '00000000: 7768 6174 206e 6577 7320 616e',
    'aB3xefghJKmnpqrs1234',
    'december 202412231030',
    'they were here that Xmas',
    'gattccggtacaggtccata',
  ])('is not seen in %j', (text) => {
    expect(holdsRecoveryCode(text)).toBe(false)
  })
})

describe('the key of a share link', () => {
  const key = createHash('sha256').update('a link').digest('base64url')

  it('is known with its link and alone', () => {
    for (const text of [key, `#k=${key}`, `The key: "${key}".`, `https://a.example/s/?id=AbC#k=${key}`])
      expect(holdsKey(text), text).toBe(true)
  })

  it.each([
    `v${key}`,
    `sha256-${key}=`,
    `${key.slice(0, 20)} ${key.slice(20)}`,
    'abstract_singleton_proxy_factory_bean_names',
    'AbstractSingletonProxyFactoryBeanDefinition0',
  ])('is not seen in %j', (text) => {
    expect(holdsKey(text)).toBe(false)
  })
})

import { expect, test } from 'vitest'
import { omitUndefinedDeep } from './omit-undefined.ts'

test('members without a value go, at every depth; special objects stay as they are', () => {
  const date = new Date(0)
  const bytes = new Uint8Array(2)
  const cleaned = omitUndefinedDeep({ a: undefined, list: [undefined, { b: undefined, c: null }, date], bytes })
  expect(cleaned).toStrictEqual({ list: [{ c: null }, date], bytes })
  expect(cleaned.list[1]).toBe(date)
  expect(cleaned.bytes).toBe(bytes)
})

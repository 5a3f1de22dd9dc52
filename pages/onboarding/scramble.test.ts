import { expect, it } from 'vitest'
import { SCRAMBLE_CHARS } from '../../packages/shared/encryption-demo.ts'
import { formatDemoCiphertext, renderScrambleFrame } from './scramble.ts'

it.each(['', 'a', 'a text whose hash falls below zero', '🎉'])('shows %j as an envelope of its own', (text) => {
  const cipher = formatDemoCiphertext(text)
  expect(cipher).toMatch(/^e2e:v1:.{28}…$/)
  expect(Array.from(cipher.slice(7, -1)).filter((sign) => !SCRAMBLE_CHARS.includes(sign))).toEqual([])
})

it('turns a text from its beginning on, sign by sign, and leaves its shape', () => {
  const text = 'Copied today. 🎉'
  expect(renderScrambleFrame(text, 0)).toBe(text)
  expect(renderScrambleFrame(text, 1)).toBe(formatDemoCiphertext(text))
  const early = renderScrambleFrame(text, 0.1)
  expect(early.endsWith('today. 🎉')).toBe(true)
  expect(early.startsWith('Copied')).toBe(false)
  const late = renderScrambleFrame(text, 0.9)
  expect([late.indexOf(' '), late.indexOf('. 🎉'), [...late].length]).toEqual([6, 12, [...text].length])
})

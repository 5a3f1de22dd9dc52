import { ENCRYPTION_DEMO_CIPHER_PREFIX, SCRAMBLE_CHARS } from '../../packages/shared/encryption-demo.ts'

/** Characters that follow the prefix. */
const CIPHER_LENGTH = 28
/** Left as they are, so that the shape of the sentence can be followed. */
const STILL = new Set([' ', '\n', '.', '🎉'])
/** The wave starts its last character at this share of the time, and each one flickers for that share. */
const LAST_START = 0.55
const FLICKER = 0.35

const sign = (place: number) => {
  const { length } = SCRAMBLE_CHARS
  return SCRAMBLE_CHARS[((place % length) + length) % length]!
}

/** What looks like the text's encrypted form: always the same for the same text, made without any key. */
export function formatDemoCiphertext(text: string): string {
  let hash = 0
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 31) + text.charCodeAt(i)) | 0
  const digits = Math.abs(hash).toString(36).padStart(6, '0')
  const signs = Array.from({ length: CIPHER_LENGTH }, (_, i) => sign(hash + 31 * i + digits.charCodeAt(i % 6)))
  return `${ENCRYPTION_DEMO_CIPHER_PREFIX}${signs.join('')}…`
}

/** The text on its way to its encrypted form, at a progress from 0 to 1. */
export function renderScrambleFrame(text: string, progress: number): string {
  if (progress >= 1) return formatDemoCiphertext(text)
  if (progress <= 0) return text
  const characters = [...text]
  return characters
    .map((character, i) => {
      const start = (i / characters.length) * LAST_START
      if (STILL.has(character) || progress < start) return character
      const isFlickering = progress < start + FLICKER
      return isFlickering ? sign(13 * i + Math.floor(50 * progress)) : sign(17 * i + Math.floor(100 * progress))
    })
    .join('')
}

import { E2EE_PREFIX } from './cloud-envelope.ts'

/** The texts and pace of the scene that shows a clip turning into ciphertext. */
export const ENCRYPTION_DEMO_SAMPLE = 'Vellumate remembers everything you copy.'
export const ENCRYPTION_DEMO_HEADLINE = 'What you copy is sealed before it leaves this device'
export const ENCRYPTION_DEMO_SUBHEAD =
  'Every clip is encrypted on your device before sync. The cloud only ever stores ciphertext.'
/** How real encrypted clips begin. */
export const ENCRYPTION_DEMO_CIPHER_PREFIX = E2EE_PREFIX
export const ENCRYPTION_DEMO_DURATION_MS = 1500

export const ENCRYPTION_EXPLAIN_STEPS = [
  {
    title: 'Encrypted on your device',
    body: 'Content, titles, source app, and metadata are sealed with AES-256-GCM before upload.',
  },
  {
    title: 'Your key stays locked',
    body: 'The sync key lives in your OS secure storage. Our servers only have it locked: with your recovery code, and with your password if you sign in with one. Then you trust us with that password.',
  },
  {
    title: 'Decrypt only for you',
    body: 'Other devices unlock with your recovery code or password — same clip, readable only after you approve.',
  },
] as const

/** What stands in for the text while it turns; it looks like Base64. */
export const SCRAMBLE_CHARS = 'ABCDEFGHJKLMNPQRSTUVWXYZ2345679+/='

/** From 0 to 1. */
export function scrambleProgress(elapsedMs: number, durationMs: number): number {
  return Math.min(1, Math.max(0, elapsedMs / durationMs))
}

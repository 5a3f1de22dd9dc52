import { detectColor } from './colors.ts'
import { holdsRecoveryCode } from './key-texts.ts'

/** Parts of the names of password managers, whose copies are left alone while the user wants it so. */
export const PASSWORD_MANAGER_APPS = [
  '1Password',
  'Bitwarden',
  'LastPass',
  'KeePass',
  'Dashlane',
  'NordPass',
  'Enpass',
  'RoboForm',
  'Keeper',
]

/** Secrets are short, or stand at the head of what was copied. */
export const MAX_TEXT_SCAN = 4_000
const MAX_HTML_SCAN = 8_000

const TOKEN_PREFIXES = [
  '[ps]k_(?:live|test)_', // Stripe
  'gh[ops]_', // GitHub
  'github_pat_',
  'AKIA', // Amazon Web Services
  'AIza', // Google Cloud
  'xox[abprs]-', // Slack
  'eyJ', // JSON web tokens: {" in base64
]

export const SENSITIVE_PATTERNS: readonly RegExp[] = [
  /-----BEGIN (?:(?:RSA|EC|OPENSSH|DSA) )?PRIVATE KEY-----/i,
  new RegExp(String.raw`\b(?:${TOKEN_PREFIXES.join('|')})[\w-]{10,}\b`),
  // Social security number
  /\b\d{3}-\d{2}-\d{4}\b/,
  // Card numbers, in any grouping and in groups of four
  /\b(?:\d[ -]?){13,19}\b/,
  /\b\d{4}[ -]?\d{4}[ -]?\d{4}[ -]?\d{1,7}\b/,
  // One-time code
  /(?:verification|authenticator|one[ -]?time|\botp|\b2fa|\bcode)\b\D{0,24}\b\d{4,8}\b/i,
  /(?:password|passwd|pwd|passphrase)\s*[:=]\s*\S/i,
]

interface SensitiveHints {
  /** The HTML copied with the text. */
  html?: string | null
  /** Names of all formats on the clipboard. */
  formats?: readonly string[] | null
}

/** Whether a copy looks like a secret: by how it was copied, by a known form, or by the shape of a password. */
export function looksSensitive(text: string, hints: SensitiveHints = {}): boolean {
  if (clipboardFormatsLookConcealed(hints.formats) || htmlIndicatesPasswordField(hints.html)) return true
  const sample = text.slice(0, MAX_TEXT_SCAN)
  return (
    SENSITIVE_PATTERNS.some((pattern) => pattern.test(sample)) ||
    holdsRecoveryCode(sample) ||
    looksLikePasswordValue(sample)
  )
}

type Formats = readonly string[] | null | undefined

/** The mark of password managers under Linux, and of browsers for what is copied in their private windows. */
export const isMarkedByPasswordManager = (formats: Formats): boolean =>
  formats?.some((format) => /passwordManagerHint/i.test(format)) ?? false

/** Elsewhere they mark their copies with a "concealed" format. */
export const clipboardFormatsLookConcealed = (formats: Formats): boolean =>
  isMarkedByPasswordManager(formats) || (formats?.some((format) => /concealed/i.test(format)) ?? false)

const PASSWORD_ATTRIBUTE =
  /[\s"'/](?:type\s*=\s*["']?password|autocomplete\s*=\s*["']?(?:current|new)-password)(?![\w-])/i

export function htmlIndicatesPasswordField(html: string | null | undefined): boolean {
  const inputs = html?.slice(0, MAX_HTML_SCAN).match(/<input\b[^>]*/gi)
  return inputs?.some((input) => PASSWORD_ATTRIBUTE.test(input)) ?? false
}

/** Things of a password's length that mix characters as passwords do, but are none. */
const NOT_PASSWORDS = [
  /\s/,
  /^https?:\/\//i,
  /^[\w.+-]+@[\w.-]+\.[a-z]{2,}$/i,
  // Digests and UUIDs
  /^[0-9a-f]{32,64}$/i,
  /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i,
  /\.(?:tsx?|jsx?|css|json|md|png|jpe?g|zip|pdf|app|exe|dmg)$/i,
  // Versions and decimal numbers
  /\d\.\d/,
]
const SYMBOL = /[!@#$%^&*?]/
const CHARACTER_CLASSES = [/[a-z]/, /[A-Z]/, /\d/, SYMBOL]

export function looksLikePasswordValue(text: string): boolean {
  const value = text.trim()
  if (value.length < 8 || value.length > 64 || !SYMBOL.test(value)) return false
  if (NOT_PASSWORDS.some((pattern) => pattern.test(value)) || detectColor(value)) return false
  return CHARACTER_CLASSES.filter((characters) => characters.test(value)).length >= 3
}

/** Stands where a sensitive text is hidden. Dots are no words: the full-text index finds nothing in it. */
export const MASK = '••••••••'

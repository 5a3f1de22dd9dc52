import type { Secrets } from '../../platform/secrets.ts'

const SEALED = 'sealed:v1:'

/** A credential as it may be stored; null while the system's secret storage cannot keep it. */
export function sealCredential(secrets: Secrets, text: string): string | null {
  if (!secrets.available) return null
  return SEALED + Buffer.from(secrets.seal(text)).toString('base64')
}

/** Stored text that an early version left unsealed: it is still good, and has to be sealed. */
export function isUnsealed(stored: string): boolean {
  return !stored.startsWith(SEALED)
}

/** Null when it was sealed elsewhere, or while the system's secret storage is not to be had. */
export function unsealCredential(secrets: Secrets, stored: string): string | null {
  if (isUnsealed(stored)) return stored
  if (!secrets.available) return null
  try {
    return secrets.unseal(Buffer.from(stored.slice(SEALED.length), 'base64'))
  } catch (error) {
    console.warn('[auth] a stored credential cannot be unsealed:', error)
    return null
  }
}

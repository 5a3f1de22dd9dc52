import { recordError } from '../core/crash-reporting.ts'

const reported = new Set<string>()
const MAX_CODE = 56

class E2eeDiagnostic extends Error {
  override name = 'E2eeDiagnostic'
  constructor(readonly code: string) {
    super(`e2ee:${code}`)
  }
}

/** Reports that something rare happened to the account's encryption, once in each run; true when it did so now. */
export function recordE2eeEventOnce(reason: string): boolean {
  const code = reason.replace(/[^A-Za-z0-9:_-]/g, '_').slice(0, MAX_CODE)
  if (!code || reported.has(code)) return false
  reported.add(code)
  console.warn(`[e2ee] diagnostic: ${code}`)
  recordError('e2ee', new E2eeDiagnostic(code), { severity: 'warning' })
  return true
}

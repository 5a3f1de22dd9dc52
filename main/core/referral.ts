/** Who invited this user: the first referral code that came with a link is kept until an account is made here. */
import { PersistedStore } from './persisted-store.ts'

const REFERRAL_CODE_MIN = 4
const REFERRAL_CODE_MAX = 16

const store = new PersistedStore<{ pendingRef?: string }>('referral', {})

export function normalizeReferralCode(raw: unknown): string | null {
  if (typeof raw !== 'string') return null
  const code = raw.toLowerCase().replace(/[^a-z\d]/g, '')
  return code.length >= REFERRAL_CODE_MIN && code.length <= REFERRAL_CODE_MAX ? code : null
}

function codeIn(link: string): string | null {
  if (URL.canParse(link)) return normalizeReferralCode(new URL(link).searchParams.get('ref'))
  const query = new URLSearchParams(link.slice(link.indexOf('?') + 1))
  // What reads as neither address nor query may be the code itself.
  return normalizeReferralCode(query.get('ref') ?? link)
}

/** The code in a link; the first one ever seen is kept. */
export function captureReferralFromUrl(url: string): string | null {
  const code = codeIn(url)
  if (code && !store.read().pendingRef) store.update({ pendingRef: code })
  return code
}

/** The first code among launch arguments, else the one kept earlier. */
export function captureReferralFromArgv(args: readonly unknown[]): string | null {
  for (const arg of args) {
    if (typeof arg !== 'string' || !arg.includes('ref=')) continue
    const code = captureReferralFromUrl(arg.includes('://') ? arg : `vellumate:?${arg.slice(arg.indexOf('ref='))}`)
    if (code) return code
  }
  return getPendingReferral()
}

/** A code that cannot be kept must not get in the way of what the link was opened for. */
export function tryReferral(capture: () => unknown): void {
  try {
    capture()
  } catch (error) {
    console.warn('[referral] not kept:', (error as Error).message)
  }
}

export const getPendingReferral = (): string | null => store.read().pendingRef || null

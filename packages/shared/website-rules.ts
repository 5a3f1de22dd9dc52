import type { WebsiteCaptureMode } from './app-settings.ts'
import { normalizeHost, parseUrl } from './web-address.ts'

/** Which websites' copies are kept out of the library. */
export interface CaptureRules {
  websiteCaptureMode: WebsiteCaptureMode
  blockedWebsites: string[]
  allowedWebsites: string[]
}

export const DEFAULT_CAPTURE_RULES: Readonly<CaptureRules> = {
  websiteCaptureMode: 'blocklist',
  blockedWebsites: [],
  allowedWebsites: [],
}

/** The domain that a typed rule means, whether it is an address, a domain or a domain with a port; null for none. */
export function normalizeWebsiteDomain(input: string): string | null {
  // A domain covers all beneath it anyway.
  const text = input
    .trim()
    .toLowerCase()
    .replace(/^(https?:\/\/)?(?:\*\.)+/, '$1')
  if (!text) return null
  const url = parseUrl(text.includes('://') ? text : `https://${text}`)
  const domain = url ? normalizeHost(url.hostname) : text.replace(/^www\./, '').split(/[/:?#]/, 1)[0]!
  return domain.includes('.') ? domain : null
}

/** The domain of the page that a copy came from; null for anything that is no web page. */
export function domainFromSourceUrl(sourceUrl: string): string | null {
  const url = parseUrl(sourceUrl.trim())
  if (!url || (url.protocol !== 'https:' && url.protocol !== 'http:')) return null
  return normalizeHost(url.hostname) || null
}

/** A rule covers its domain and all beneath it. */
export function websiteMatchesDomain(hostname: string, rule: string): boolean {
  const host = normalizeHost(hostname)
  const domain = normalizeWebsiteDomain(rule)
  return domain !== null && (host === domain || host.endsWith(`.${domain}`))
}

/** Whether a copy from this page is not to be captured. Copies without a known page always are. */
export function shouldIgnoreWebsiteCapture(sourceUrl: string | null | undefined, rules: CaptureRules): boolean {
  const domain = sourceUrl ? domainFromSourceUrl(sourceUrl) : null
  if (!domain) return false
  const matches = (rule: string) => websiteMatchesDomain(domain, rule)
  if (rules.websiteCaptureMode !== 'allowlist') return rules.blockedWebsites.some(matches)
  return rules.allowedWebsites.length > 0 && !rules.allowedWebsites.some(matches)
}

function domainRules(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((rule) => typeof rule === 'string' && rule.trim() !== '') : []
}

/** Complete rules from whatever another device left in the cloud. */
export function captureRulesFromPartial(raw: unknown): CaptureRules {
  const rules: Partial<Record<keyof CaptureRules, unknown>> = typeof raw === 'object' && raw !== null ? raw : {}
  return {
    websiteCaptureMode: rules.websiteCaptureMode === 'allowlist' ? 'allowlist' : 'blocklist',
    blockedWebsites: domainRules(rules.blockedWebsites),
    allowedWebsites: domainRules(rules.allowedWebsites),
  }
}

/** Schemes that may leave the program for the user's browser, mail or phone application. */
export const DEFAULT_SCHEMES: readonly string[] = ['http', 'https', 'mailto', 'tel']

/** A link fit to be opened outside, cleaned of line breaks and spaces; null for any other value. */
export function safeExternalUrl(value: unknown, allowed: readonly string[] = DEFAULT_SCHEMES): string | null {
  if (typeof value !== 'string') return null
  // Browsers skip control characters inside a scheme.
  const url = value
    .trim()
    .replaceAll(' ', '%20')
    .replace(/[\s\p{Cc}]/gu, '')
  const scheme = /^([a-z][a-z\d+.-]*):/i.exec(url)?.[1]?.toLowerCase()
  if (!scheme || !allowed.includes(scheme)) return null
  if ((scheme === 'http' || scheme === 'https') && !/^https?:\/\/[^/?#]/i.test(url)) return null
  return url
}

/**
 * Whether an https address, without a user part, lies on one of the hosts or beneath one of the suffixes.
 * Browsers take a backslash for a slash: it ends the host.
 */
export function urlHostMatches(value: string, hosts: readonly string[], suffixes: readonly string[] = []): boolean {
  const host = /^https:\/\/([^/\\?#:@]+)(?::\d+)?(?:[/?#]|$)/i.exec(value.trim())?.[1]?.toLowerCase()
  if (!host) return false
  return hosts.includes(host) || suffixes.some((suffix) => host.endsWith(suffix))
}

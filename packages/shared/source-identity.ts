import { KNOWN_APPS, KNOWN_SITES, type KnownApp } from './known-apps.ts'
import { formQuery, parseUrl } from './web-address.ts'

/** Where the core serves the icons of applications and sites. */
export const DESKTOP_ICON_ORIGIN = 'clip-media://icon'

export const BADGE_PALETTE = [
  '#6366F1',
  '#0EA5E9',
  '#10B981',
  '#F59E0B',
  '#EF4444',
  '#EC4899',
  '#8B5CF6',
  '#14B8A6',
  '#F97316',
  '#64748B',
] as const

/** A coloured letter, for sources without an icon. */
export interface SourceBadge {
  letter: string
  bg: string
  fg: string
}

/** Where a clip came from, as its card shows it. */
export interface SourceIdentity {
  kind: 'site' | 'app' | 'none'
  label: string | null
  siteDomain: string | null
  siteName: string | null
  appName: string | null
  bundleId: string | null
  appPath: string | null
  browser: boolean
  badge: SourceBadge | null
  appBadge: SourceBadge | null
}

/** What capture recorded of a clip's source. */
export interface RecordedSource {
  appName?: string | null
  bundleId?: string | null
  appPath?: string | null
  /** Of the browser tab. */
  url?: string | null
}

const BY_BUNDLE = new Map(KNOWN_APPS.flatMap((app) => app.bundleIds.map((id) => [id.toLowerCase(), app] as const)))
const BY_ALIAS = new Map(KNOWN_APPS.flatMap((app) => app.aliases.map((alias) => [alias, app] as const)))

export function findKnownApp({ bundleId, appName }: Pick<RecordedSource, 'bundleId' | 'appName'>): KnownApp | null {
  const byBundle = BY_BUNDLE.get(bundleId?.trim().toLowerCase() ?? '')
  if (byBundle) return byBundle
  const name = appName?.trim().toLowerCase() ?? ''
  return BY_ALIAS.get(name) ?? BY_ALIAS.get(mainProcessName(name)) ?? null
}

/** "slack.exe" is Slack, and "Google Chrome Helper (Renderer)" is Google Chrome. */
function mainProcessName(name: string): string {
  return name
    .replace(/\.(?:exe|app)$/, '')
    .replace(/\shelper(?:\s*\([^()]*\))?$/, '')
    .trim()
}

/** Endings of names that exist only on a machine or a local network. */
const PRIVATE_HOST = /\.(?:local|localhost|internal|lan|home|corp|test|invalid|arpa)$/

/** A public site's host name in lower case; none for addresses, ports and local names. */
export function normalizeSiteDomain(hostname: string): string | null {
  const host = hostname.trim().toLowerCase().replace(/\.$/, '')
  if (host.length > 253 || /^\d{1,3}(?:\.\d{1,3}){3}$/.test(host) || PRIVATE_HOST.test(host)) return null
  const labels = host.split('.')
  const valid = labels.every((label) => label.length <= 63 && /^[a-z0-9](?:[a-z0-9-]*[a-z0-9])?$/.test(label))
  return valid && labels.length > 1 ? host : null
}

export function siteDomainFromUrl(url: string | null | undefined): string | null {
  const parsed = parseUrl(url?.trim() ?? '')
  return parsed && /^https?:$/.test(parsed.protocol) ? normalizeSiteDomain(parsed.hostname) : null
}

/** The name people know a site by, else its host. */
export function siteNameForDomain(domain: string): string {
  const host = domain.replace(/^www\./, '')
  return KNOWN_SITES.get(host) ?? host
}

/** An unsigned 32-bit hash: the same label gets the same colour on every device. */
export function hashString(s: string): number {
  let hash = 0
  for (let i = 0; i < s.length; i++) hash = (Math.imul(hash, 31) + s.charCodeAt(i)) >>> 0
  return hash
}

export function badgeLetter(label: string): string {
  const letter = /[\p{L}\p{N}]/u.exec(label.replace(/^www\./i, ''))?.[0].toUpperCase() ?? '?'
  // "ß" becomes "SS".
  return String.fromCodePoint(letter.codePointAt(0)!)
}

export function sourceBadge(label: string, known?: KnownApp | null): SourceBadge {
  if (known) return { letter: badgeLetter(known.name), bg: known.bg, fg: known.fg ?? '#FFFFFF' }
  const key = label.trim().toLowerCase() || '?'
  return { letter: badgeLetter(label), bg: BADGE_PALETTE[hashString(key) % BADGE_PALETTE.length]!, fg: '#FFFFFF' }
}

/** An icon stored inside an older clip, when it is a picture and nothing else. */
export function safeInlineIconUrl(value: unknown): string | null {
  const url = typeof value === 'string' ? value.trim() : ''
  return /^data:image\/(?:png|jpeg|gif|webp|x-icon|vnd\.microsoft\.icon|svg\+xml);base64,/i.test(url) ? url : null
}

export function desktopSiteIconUrl(domain: string): string {
  return `${DESKTOP_ICON_ORIGIN}/site?d=${encodeURIComponent(domain)}`
}

export function desktopAppIconUrl(app: Pick<SourceIdentity, 'appName' | 'bundleId' | 'appPath'>): string | null {
  const fields: Record<string, string> = {}
  if (app.bundleId) fields.b = app.bundleId
  if (app.appPath) fields.p = app.appPath
  if (app.appName) fields.n = app.appName
  const query = formQuery(fields)
  return query ? `${DESKTOP_ICON_ORIGIN}/app?${query}` : null
}

/** Icon addresses to try, best first. */
export function sourceIconCandidates(
  identity: SourceIdentity,
  _surface: 'desktop' = 'desktop',
  legacyInlineIcon?: unknown,
): string[] {
  const candidates = [
    identity.siteDomain && desktopSiteIconUrl(identity.siteDomain),
    desktopAppIconUrl(identity),
    safeInlineIconUrl(legacyInlineIcon),
  ]
  return [...new Set(candidates.filter((url) => url !== null))]
}

export function resolveSourceIdentity(input: RecordedSource): SourceIdentity {
  const bundleId = input.bundleId?.trim() || null
  const appPath = input.appPath?.trim() || null
  const recordedName = input.appName?.trim() || null
  const known = findKnownApp({ appName: recordedName, bundleId })
  const appName = recordedName ?? known?.name ?? null
  const appBadge = appName ? sourceBadge(appName, known) : null

  const siteDomain = siteDomainFromUrl(input.url)
  const siteName = siteDomain && siteNameForDomain(siteDomain)
  // A site that is also an application, such as Slack, wears its colours.
  const siteBadge = siteName ? sourceBadge(siteName, findKnownApp({ appName: siteName })) : null

  return {
    kind: siteDomain ? 'site' : appName ? 'app' : 'none',
    label: siteName ?? appName,
    siteDomain,
    siteName,
    appName,
    bundleId,
    appPath,
    browser: known?.browser ?? false,
    badge: siteBadge ?? appBadge,
    appBadge,
  }
}

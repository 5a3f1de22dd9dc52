import type { ItemMetadata } from './clip.ts'
import { cutText } from './cut-text.ts'
import { normalizeHost, parseUrl, type ParsedUrl } from './web-address.ts'
import { youtubeVideoId } from './youtube-links.ts'

export const TITLE_SEPARATORS = [' — ', ' - ', ' | ', ' – ']

/** Parts of browsers' names, in lower case. */
export const BROWSER_APP_FRAGMENTS = [
  'chrome',
  'chromium',
  'brave',
  'edge',
  'vivaldi',
  'opera',
  'arc',
  'safari',
  'firefox',
]

/** What browsers and sites write behind a page's own title, in lower case. */
export const WINDOW_TITLE_SUFFIXES = [
  'google chrome',
  'google chrome canary',
  'chromium',
  'brave',
  'brave browser',
  'microsoft edge',
  'edge',
  'vivaldi',
  'opera',
  'arc',
  'safari',
  'safari technology preview',
  'firefox',
  'youtube',
  'google',
  'facebook',
  'reddit',
  'github',
  'stackoverflow',
  'stack overflow',
  'x',
  'twitter',
  'linkedin',
  'instagram',
  'chatgpt',
  'notion',
  'vellumate',
]

const MAX_TITLE_LENGTH = 200

export function isLikelyWindowSuffix(suffix: string): boolean {
  return WINDOW_TITLE_SUFFIXES.includes(suffix.trim().toLowerCase()) || isBrowserSourceApp(suffix)
}

export function isBrowserSourceApp(appName: string | null | undefined): boolean {
  const name = appName?.toLowerCase() ?? ''
  return BROWSER_APP_FRAGMENTS.some((fragment) => name.includes(fragment))
}

/** A browser window's title without the names of site and browser behind it. */
export function titleFromWindowTitle(windowTitle: string): string | null {
  let title = windowTitle.trim()
  for (let pass = 0; pass < 4; pass++) {
    const shorter = withoutLastSuffix(title)
    if (shorter === null) break
    title = shorter
  }
  // More words than characters cannot fit.
  title = cutText(title.split(/\s+/, MAX_TITLE_LENGTH).join(' '), MAX_TITLE_LENGTH)
  return title.length < 2 || namesOnlyTheWindow(title) ? null : title
}

function withoutLastSuffix(title: string): string | null {
  for (const separator of TITLE_SEPARATORS) {
    const [before, after] = splitAtLast(title, separator)
    if (before.length >= 2 && isLikelyWindowSuffix(after)) return before
  }
  return null
}

function splitAtLast(title: string, separator: string): [before: string, after: string] {
  const at = title.lastIndexOf(separator)
  return at > 0 ? [title.slice(0, at).trim(), title.slice(at + separator.length).trim()] : ['', '']
}

function namesOnlyTheWindow(title: string): boolean {
  const name = title.toLowerCase()
  return (
    WINDOW_TITLE_SUFFIXES.includes(name) ||
    BROWSER_APP_FRAGMENTS.some((fragment) => name === fragment || name.endsWith(` ${fragment}`))
  )
}

/** The title of a copied link's page, when the browser window it was copied in shows that very page. */
export function inferUrlPageTitleFromBrowserContext(
  copiedUrl: string,
  windowTitle?: string | null,
  tabUrl?: string | null,
  sourceApp?: string | null,
): string | null {
  if (!windowTitle?.trim() || !isBrowserSourceApp(sourceApp)) return null
  const showsThePage = tabUrl?.trim() ? urlsReferToSamePage(copiedUrl, tabUrl) : endsInSiteName(windowTitle.trim())
  return showsThePage ? titleFromWindowTitle(windowTitle) : null
}

/** Without the tab's address, only a title that a site has signed is trusted. */
function endsInSiteName(title: string): boolean {
  return TITLE_SEPARATORS.some((separator) => {
    const [, after] = splitAtLast(title, separator)
    return isLikelyWindowSuffix(after) && !isBrowserSourceApp(after)
  })
}

export function urlsReferToSamePage(a: string, b: string): boolean {
  const first = parseUrl(a)
  const second = parseUrl(b)
  if (!first || !second) return false
  const firstVideo = youtubeVideoId(first)
  const secondVideo = youtubeVideoId(second)
  if (firstVideo && secondVideo) return firstVideo === secondVideo
  if (normalizeHost(first.hostname) !== normalizeHost(second.hostname)) return false
  return pagePath(first) === pagePath(second) || withoutFragment(first) === withoutFragment(second)
}

function pagePath({ pathname }: ParsedUrl): string {
  return pathname.replace(/\/$/, '') || '/'
}

function withoutFragment({ href }: ParsedUrl): string {
  return href.split('#', 1)[0] ?? ''
}

/** The title that a link's card shows. */
export function resolveUrlCardTitle(copiedUrl: string, rowTitle: string, metadata: ItemMetadata): string {
  const text = (value: unknown) => (typeof value === 'string' ? value : null)
  return (
    text(metadata.pageTitle)?.trim() ||
    inferUrlPageTitleFromBrowserContext(
      copiedUrl,
      text(metadata.sourceWindowTitle),
      text(metadata.sourceUrl),
      text(metadata.sourceApp),
    ) ||
    rowTitle
  )
}

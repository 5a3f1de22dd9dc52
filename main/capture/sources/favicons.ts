import { normalizeSiteDomain } from '../../../packages/shared/source-identity.ts'
import { drawVector } from '../../core/pictures.ts'
import { ICON_PX } from './app-icons-mac.ts'
import { safeFetch } from './guarded-fetch.ts'

const HTML_MAX_BYTES = 128 * 1024
const ICON_MAX_BYTES = 256 * 1024
const TOTAL_DEADLINE_MS = 9000
const MAX_INLINE_LENGTH = 65_536
const LINKS_TRIED = 3
/** A sharp icon at the size of a card; vector ones count at least as much as a large picture. */
const VECTOR_SCORE = 330

export interface Icon {
  data: Buffer
  mime: string
}

interface IconLink {
  href: string
  score: number
}

/** What the bytes are, whatever the server says: it often says nothing true. */
export function sniffImageMime(bytes: Buffer): string | null {
  const starts = (text: string, at = 0) => bytes.toString('latin1', at, at + text.length) === text
  if (bytes.length < 4) return null
  if (starts('\x89PNG')) return 'image/png'
  if (starts('\0\0\x01\0') || starts('\0\0\x02\0')) return 'image/x-icon'
  if (starts('GIF')) return 'image/gif'
  if (starts('\xff\xd8\xff')) return 'image/jpeg'
  if (starts('RIFF') && starts('WEBP', 8)) return 'image/webp'
  const text = bytes
    .toString('utf8', 0, 512)
    .replace(/^\ufeff/, '')
    .trimStart()
    .toLowerCase()
  return text.startsWith('<svg') || (text.startsWith('<?xml') && text.includes('<svg')) ? 'image/svg+xml' : null
}

/** The tags of one name. Never fails after a start, so that each letter is looked at once. */
const tagsOf = (name: string, html: string): string[] =>
  html.match(new RegExp(`<${name}(?=[\\s/])(?:"[^"]*"|'[^']*'|[^"'>])*`, 'gi')) ?? []

function attribute(tag: string, name: string): string {
  const found = new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s>]+))`, 'i').exec(tag)
  return (found?.[1] ?? found?.[2] ?? found?.[3] ?? '').trim()
}

const resolveUrl = (href: string, base: string): string | null =>
  URL.canParse(href, base) ? new URL(href, base).href : null

function iconAddress(href: string, base: string): string | null {
  if (/^data:image\//i.test(href)) return href.length <= MAX_INLINE_LENGTH && /;base64,/i.test(href) ? href : null
  const url = resolveUrl(href.replaceAll('&amp;', '&'), base)
  return url && /^https?:/i.test(url) ? url : null
}

function iconScore(href: string, type: string, sizes: string, isTouchIcon: boolean): number {
  const isVector = type.includes('svg') || /\.svg(?:[?#]|$)/i.test(href) || sizes === 'any'
  const widths = Array.from(sizes.matchAll(/(\d+)x\d+/g), ([, width]) => Number(width))
  const size = widths.length > 0 ? Math.max(...widths) : isTouchIcon ? 180 : isVector ? 128 : 32
  const score = size < 64 ? 100 + size : size <= 256 ? 300 + size : 300 - Math.min(250, (size - 256) / 4)
  return isVector ? Math.max(VECTOR_SCORE, score) : score
}

/** The icons that a page names, the best for a card first. */
export function parseIconLinks(html: string, baseUrl: string): IconLink[] {
  const end = html.search(/<\/head>/i)
  const head = end > 0 ? html.slice(0, end) : html
  const base = resolveUrl(attribute(tagsOf('base', head)[0] ?? '', 'href') || baseUrl, baseUrl) ?? baseUrl
  const links = tagsOf('link', head).flatMap((tag): IconLink[] => {
    const rel = attribute(tag, 'rel').toLowerCase().split(/\s+/)
    const isTouchIcon = rel.includes('apple-touch-icon') || rel.includes('apple-touch-icon-precomposed')
    const isIcon = (rel.includes('icon') || isTouchIcon) && !rel.includes('mask-icon')
    const named = attribute(tag, 'href')
    const href = isIcon && named ? iconAddress(named, base) : null
    if (!href) return []
    const [type, sizes] = [attribute(tag, 'type').toLowerCase(), attribute(tag, 'sizes').toLowerCase()]
    return [{ href, score: iconScore(href, type, sizes, isTouchIcon) }]
  })
  const best = links.toSorted((a, b) => b.score - a.score)
  return best.filter(({ href }, at) => best.findIndex((link) => link.href === href) === at)
}

function iconOf(data: Buffer): Icon | null {
  const mime = sniffImageMime(data)
  return mime && data.length <= ICON_MAX_BYTES ? { data, mime } : null
}

export function decodeDataIcon(href: string): Icon | null {
  const comma = href.indexOf(',')
  return /^data:[^,]+;base64$/i.test(href.slice(0, Math.max(0, comma)))
    ? iconOf(Buffer.from(href.slice(comma + 1), 'base64'))
    : null
}

export type Fetcher = typeof safeFetch

export async function fetchIcon(fetcher: Fetcher, url: string, deadline: number): Promise<Icon | null> {
  if (/^data:/i.test(url)) return decodeDataIcon(url)
  const answer = await fetcher(url, { accept: 'image/*,*/*;q=0.5', maxBytes: ICON_MAX_BYTES, deadline })
  return answer?.status === 200 ? iconOf(answer.body) : null
}

/**
 * An icon that any web view draws in no time: a site's vector picture could keep one busy for hours. Null for one that
 * cannot be drawn.
 */
export async function drawnIcon(icon: Icon | null): Promise<Icon | null> {
  if (icon?.mime !== 'image/svg+xml') return icon
  const data = await drawVector(icon.data, ICON_PX)
  return data && { data: Buffer.from(data), mime: 'image/png' }
}

/** The icon that a site shows of itself. Never rejects. */
export async function fetchSiteFavicon(domain: string, fetcher: Fetcher = safeFetch): Promise<Icon | null> {
  const host = normalizeSiteDomain(domain)
  if (!host) return null
  const deadline = Date.now() + TOTAL_DEADLINE_MS
  const fallback = `https://${host}/favicon.ico`
  try {
    const accept = 'text/html,application/xhtml+xml'
    const page = await fetcher(`https://${host}/`, { accept, maxBytes: HTML_MAX_BYTES, deadline })
    const isPage = page?.status === 200 && /html/i.test(page.contentType)
    const links = isPage ? parseIconLinks(page.body.toString('utf8'), page.finalUrl).slice(0, LINKS_TRIED) : []
    for (const { href } of links) {
      const icon = await fetchIcon(fetcher, href, deadline)
      if (icon) return icon
    }
    return links.some(({ href }) => href === fallback) ? null : await fetchIcon(fetcher, fallback, deadline)
  } catch {
    return null // The card shows a letter instead.
  }
}

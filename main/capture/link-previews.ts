import { cutText } from '../../packages/shared/cut-text.ts'
import { videoLinkThumbnailUrl } from '../../packages/shared/youtube-links.ts'
import { decodeClipEntities, quotedAttribute } from './clipboard/html-text.ts'
import { isWebAddress, readBody } from './clipboard/remote-images.ts'
import { makeImageThumbnailFromNative } from './files/thumbnails.ts'
import { fetchPublic } from './sources/guarded-fetch.ts'

const USER_AGENT = 'Mozilla/5.0 (Vellumate link preview)'
const TIMEOUT_MS = 5000
/** Titles and pictures are named at the head of a page. */
const MAX_BYTES = 65_536
const THUMB_MAX_BYTES = 409_600
/** A larger one is made smaller. */
const PICTURE_MAX_BYTES = 8_000_000
const MAX_TITLE_LENGTH = 200
const MAX_ADDRESS_LENGTH = 2000

/** Video sites tell the title and picture of a video without its page. */
const OEMBED_ENDPOINTS: Readonly<Record<string, string>> = {
  'youtube.com': 'https://www.youtube.com/oembed',
  'm.youtube.com': 'https://www.youtube.com/oembed',
  'youtu.be': 'https://www.youtube.com/oembed',
  'vimeo.com': 'https://vimeo.com/api/oembed.json',
}

/** What a page says of itself. */
interface LinkPreview {
  pageTitle?: string
  thumbnailUrl?: string
}

const request = (url: string, accept: string) =>
  fetch(url, { headers: { accept, 'user-agent': USER_AGENT }, signal: AbortSignal.timeout(TIMEOUT_MS) })

/** Each reference is decoded once: an "&" that comes of one never starts another. */
export const decodeEntities = (text: string): string =>
  decodeClipEntities(
    text.replaceAll('&apos;', "'").replace(/&#x([\da-f]{1,6});/gi, (_, digits: string) => `&#${parseInt(digits, 16)};`),
  )

/** The content of the first meta element whose attribute has this value, whatever comes first. */
function metaContent(html: string, attribute: 'property' | 'name', value: string): string | undefined {
  // Never fails after a start, so that each letter is looked at once even where nothing is closed.
  for (const [tag] of html.matchAll(/<meta(?=[\s/])(?:"[^"]*"|'[^']*'|[^"'>])*/gi)) {
    const content = quotedAttribute(tag, attribute)?.toLowerCase() === value && quotedAttribute(tag, 'content')
    if (content) return content
  }
  return undefined
}

function titleElement(html: string): string {
  const start = /<title(?:\s[^<>]*)?>/i.exec(html)
  if (!start) return ''
  const rest = html.slice(start.index + start[0].length)
  const end = rest.search(/<\/title/i)
  return end === -1 ? '' : rest.slice(0, end)
}

const tidyTitle = (text: string): string => cutText(text.replace(/\s+/g, ' ').trim(), MAX_TITLE_LENGTH)

export const extractTitle = (html: string): string | null =>
  tidyTitle(decodeEntities(metaContent(html, 'property', 'og:title') ?? titleElement(html))) || null

export function extractOgImage(html: string): string | null {
  const content = metaContent(html, 'property', 'og:image') ?? metaContent(html, 'name', 'twitter:image') ?? ''
  const address = decodeEntities(content).trim()
  return isWebAddress(address) && address.length <= MAX_ADDRESS_LENGTH ? address : null
}

/** What `base` lacks comes from `extra`; null when neither says anything. */
export function mergeUnfurl(base: LinkPreview | null, extra: LinkPreview | null): LinkPreview | null {
  const pageTitle = base?.pageTitle || extra?.pageTitle
  const thumbnailUrl = base?.thumbnailUrl || extra?.thumbnailUrl
  if (!pageTitle && !thumbnailUrl) return null
  return { ...(pageTitle && { pageTitle }), ...(thumbnailUrl && { thumbnailUrl }) }
}

export async function unfurlViaOEmbed(url: string): Promise<LinkPreview | null> {
  try {
    const endpoint = OEMBED_ENDPOINTS[new URL(url).hostname.toLowerCase().replace(/^www\./, '')]
    if (!endpoint) return null
    const response = await request(`${endpoint}?url=${encodeURIComponent(url)}&format=json`, 'application/json')
    if (!response.ok) return null
    const { title, thumbnail_url: picture } = (await response.json()) as Record<string, unknown>
    return mergeUnfurl(null, {
      pageTitle: typeof title === 'string' ? cutText(title.trim(), MAX_TITLE_LENGTH) : '',
      thumbnailUrl: typeof picture === 'string' && isWebAddress(picture.trim()) ? picture.trim() : '',
    })
  } catch {
    return null // Offline or too slow: the link stays as it was copied.
  }
}

/** The words of a page that is not all there, in the encoding that the server or the page itself names. */
export function pageText(head: Buffer, contentType: string): string {
  const named = /charset\s*=\s*["']?([\w-]+)/i
  const charset = named.exec(contentType)?.[1] ?? named.exec(head.toString('latin1', 0, 1024))?.[1] ?? 'utf-8'
  try {
    return new TextDecoder(charset).decode(head)
  } catch {
    return head.toString('utf8') // Nobody knows that encoding.
  }
}

const requestPublic = (url: string, accept: string) =>
  fetchPublic(url, { headers: { accept, 'user-agent': USER_AGENT }, timeoutMs: TIMEOUT_MS })

async function readPageHead(url: string): Promise<LinkPreview | null> {
  const response = await requestPublic(url, 'text/html')
  const contentType = response?.headers['content-type'] ?? ''
  if (response?.statusCode !== 200 || !/text\/html/i.test(contentType)) {
    response?.destroy()
    return null
  }
  const chunks: Uint8Array[] = []
  let bytes = 0
  for await (const chunk of response as AsyncIterable<Buffer>) {
    chunks.push(chunk)
    bytes += chunk.length
    if (bytes >= MAX_BYTES) break // Ends the transfer.
  }
  const html = pageText(Buffer.concat(chunks), contentType)
  return { pageTitle: extractTitle(html) ?? '', thumbnailUrl: extractOgImage(html) ?? '' }
}

/**
 * Title and picture of a copied link. Only video sites are asked unless `fetchHtml` allows to read the page itself.
 * Never rejects.
 */
export async function unfurlUrl(url: string, { fetchHtml }: { fetchHtml: boolean }): Promise<LinkPreview | null> {
  if (!URL.canParse(url)) return null
  const { href, protocol } = new URL(url)
  if (protocol !== 'http:' && protocol !== 'https:') return null
  const video = mergeUnfurl(await unfurlViaOEmbed(href), { thumbnailUrl: videoLinkThumbnailUrl(href) ?? '' })
  return fetchHtml ? mergeUnfurl(video, await readPageHead(href).catch(() => null)) : video
}

/** A picture from the web as a data URL small enough for a card, to show without asking for it again. Never rejects. */
export async function fetchImageAsDataUrl(url: string): Promise<string | null> {
  if (!isWebAddress(url)) return null
  try {
    const response = await requestPublic(url, 'image/*')
    const mime = response?.headers['content-type']?.split(';')[0]?.trim() || 'image/jpeg'
    const isPicture = response?.statusCode === 200 && /^image\//i.test(mime)
    const bytes = isPicture ? await readBody(response, PICTURE_MAX_BYTES) : null
    response?.destroy()
    if (!bytes?.length) return null
    if (bytes.length <= THUMB_MAX_BYTES && !/svg/i.test(mime)) return `data:${mime};base64,${bytes.toString('base64')}`
    return await makeImageThumbnailFromNative(bytes)
  } catch {
    return null // The card then shows the link without a picture.
  }
}

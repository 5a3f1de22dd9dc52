import { dataUrlBytes, encodePng, pictureSize, pngDataUrl } from '../../core/pictures.ts'
import { fetchPublic } from '../sources/guarded-fetch.ts'
import { extractAllImgSrcs, replaceImgTags } from './html-text.ts'

/** In decimal megabytes; also the longest text that is looked through for pictures. */
export const REMOTE_IMAGE_MAX_BYTES = 25_000_000
const MIN_BYTES = 32
const TIMEOUT_MS = 12_000

/** Pictures of this chat are served only to requests that seem to come from its own pages. */
const AI_CHAT_ORIGIN = 'https://chatgpt.com'
const AI_CHAT_DOMAINS = ['oaiusercontent.com', 'openai.com', 'chatgpt.com']
const AI_CHAT_SOURCE = /(?:^|\.)oaiusercontent\.com|oaidalleapi|chatgpt\.com/i

const USER_AGENT =
  'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/129.0.0.0 Safari/537.36'

export const isAiChatImage = (source: string): boolean => AI_CHAT_SOURCE.test(source)

export const isWebAddress = (source: string): boolean => /^https?:\/\//i.test(source)

/** Many hosts refuse pictures to what is no browser, or to pages that are not theirs. */
export function remoteImageRequestHeaders(url: string): Record<string, string> {
  const headers = { Accept: 'image/avif,image/webp,image/apng,image/*,*/*;q=0.8', 'User-Agent': USER_AGENT }
  if (!URL.canParse(url)) return headers
  const { hostname, origin } = new URL(url)
  const isAiChat = AI_CHAT_DOMAINS.some((domain) => hostname === domain || hostname.endsWith(`.${domain}`))
  return isAiChat
    ? { ...headers, Referer: `${AI_CHAT_ORIGIN}/`, Origin: AI_CHAT_ORIGIN }
    : { ...headers, Referer: `${origin}/` }
}

/** The body of an answer; null as soon as it is larger than it may be, which also ends the transfer. */
export async function readBody(
  response: AsyncIterable<Uint8Array>,
  maxBytes: number,
  onProgress?: (loaded: number) => void,
): Promise<Buffer | null> {
  const chunks: Uint8Array[] = []
  let loaded = 0
  for await (const chunk of response) {
    loaded += chunk.length
    if (loaded > maxBytes) return null
    chunks.push(chunk)
    onProgress?.(loaded)
  }
  return Buffer.concat(chunks)
}

async function download(url: string, onProgress?: (loaded: number, total: number) => void): Promise<Buffer | null> {
  const response = await fetchPublic(url, { headers: remoteImageRequestHeaders(url), timeoutMs: TIMEOUT_MS })
  if (response?.statusCode !== 200) {
    response?.destroy()
    return null
  }
  const total = Number(response.headers['content-length']) || 0
  return readBody(response, REMOTE_IMAGE_MAX_BYTES, (loaded) => onProgress?.(loaded, total))
}

/** The picture behind an `src` as it stands in HTML, as it was sent; null for all that is no picture or too large. */
export async function fetchRemoteImageBuffer(
  source: string,
  onProgress?: (loaded: number, total: number) => void,
): Promise<Buffer | null> {
  if (/^data:/i.test(source)) return dataUrlBytes(source)
  if (!isWebAddress(source)) return null
  try {
    const bytes = await download(source.replaceAll('&amp;', '&'), onProgress)
    return bytes && bytes.length >= MIN_BYTES && (await pictureSize(bytes)) ? bytes : null
  } catch {
    return null // Offline, refused or too slow: the caller goes on without the picture.
  }
}

/** Only the `src` itself: the same address may also stand in a link or in the text. */
export const replaceSource = (tag: string, pictures: ReadonlyMap<string, string>): string =>
  tag.replace(/(\ssrc\s*=\s*)("[^"]*"|'[^']*')/gi, (attribute, start: string, quoted: string) => {
    const picture = pictures.get(quoted.slice(1, -1).trim())
    return picture ? `${start}"${picture}"` : attribute
  })

/** HTML that carries its pictures along, so that it shows them without the web. Those out of reach stay links. */
export async function inlineHtmlImages(html: string): Promise<string> {
  const pictures = new Map<string, string>()
  for (const source of new Set(extractAllImgSrcs(html).filter(isWebAddress))) {
    const bytes = await fetchRemoteImageBuffer(source)
    const png = bytes && (await encodePng(bytes))
    if (png) pictures.set(source, pngDataUrl(png.bytes))
  }
  return pictures.size > 0 ? replaceImgTags(html, (tag) => replaceSource(tag, pictures)) : html
}

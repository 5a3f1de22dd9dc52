import { normalizeHost, parseUrl, type ParsedUrl } from './web-address.ts'

const SHORT_LINK_HOST = 'youtu.be'
const WATCH_HOSTS = ['youtube.com', 'm.youtube.com']
const MUSIC_HOST = 'music.youtube.com'

/** How much of a video plays while the pointer rests on its card. */
export const VIDEO_HOVER_PREVIEW_SECONDS = 10

/** The id of the video that a link shows, as it stands there. */
export function youtubeVideoId(url: ParsedUrl, watchHosts: readonly string[] = WATCH_HOSTS): string | null {
  const host = normalizeHost(url.hostname)
  const [first, second] = url.pathname.split('/').slice(1)
  if (host === SHORT_LINK_HOST) return first || null
  if (!watchHosts.includes(host)) return null
  const inPath = first === 'shorts' || first === 'embed' || first === 'live' ? second : null
  return url.searchParams.get('v') || inPath || null
}

/** The id of a link's video, fit to build addresses with. */
export function extractYoutubeVideoId(url: string): string | null {
  const parsed = parseUrl(url)
  const id = parsed && youtubeVideoId(parsed, [...WATCH_HOSTS, MUSIC_HOST])?.replace(/[^\w-]/g, '')
  return id && id.length >= 6 && id.length <= 20 ? id : null
}

export function youtubeThumbnailUrl(id: string): string {
  return `https://i.ytimg.com/vi/${id}/hqdefault.jpg`
}

export function videoLinkThumbnailUrl(url: string): string | null {
  const id = extractYoutubeVideoId(url)
  return id && youtubeThumbnailUrl(id)
}

/** A silent loop of the video's first seconds, without controls. */
export function youtubeHoverEmbedUrl(id: string): string {
  const video = encodeURIComponent(id)
  return (
    `https://www.youtube.com/embed/${video}?autoplay=1&mute=1&controls=0&modestbranding=1&rel=0&playsinline=1` +
    `&start=0&end=${VIDEO_HOVER_PREVIEW_SECONDS}&loop=1&playlist=${video}`
  )
}

export function youtubePreviewEmbedUrl(id: string): string {
  return `https://www.youtube.com/embed/${encodeURIComponent(id)}?autoplay=1&mute=1&rel=0&modestbranding=1&playsinline=1`
}

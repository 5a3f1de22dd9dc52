import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { localVideoFilePaths } from '../../../packages/shared/clip-media.ts'
import type { Media, SchemeAnswer } from '../../../platform/media.ts'
import { filesThere } from '../files/paths-on-disk.ts'
import type { Icon } from './favicons.ts'

/** Under its addresses the pages get videos and icons, without ever naming a file. */
export const CLIP_MEDIA_SCHEME = 'clip-media'

type PathResolver = (clipId: string) => Promise<string | null | undefined>
type IconHandler = (url: URL) => Promise<{ status?: number } & Partial<Icon>>

let resolvePath: PathResolver = async () => null
let answerIcon: IconHandler | null = null
/** Files found for a clip outside the library, such as one fetched for its preview. */
const rememberedPaths = new Map<string, string>()

/** Before the desktop is ready. */
export const registerClipMediaScheme = (media: Media): void => media.registerScheme(CLIP_MEDIA_SCHEME)

/** Once it is ready, before any window. */
export const installClipMediaProtocol = (media: Media): void => media.handleScheme(({ url }) => answerClipMedia(url))

export function setClipMediaPathResolver(resolver: PathResolver): void {
  resolvePath = resolver
}

export function setClipMediaIconHandler(handler: IconHandler): void {
  answerIcon = handler
}

export function rememberClipMediaPath(id: string, filePath: string): void {
  rememberedPaths.set(id, filePath)
}

/** Where the pages play a clip's video. */
export const clipMediaUrlFor = (id: string): string => `${CLIP_MEDIA_SCHEME}://play/${encodeURIComponent(id)}`

/** A clip's first video that is on this machine. */
export async function localVideoPathExists(item: Pick<ClipboardItem, 'content' | 'metadata'>): Promise<string | null> {
  return (await filesThere(localVideoFilePaths(item)))[0] ?? null
}

const plain = (status: number, text: string): SchemeAnswer => ({ status, body: { bytes: Buffer.from(text) } })

async function answerIconAddress(url: URL): Promise<SchemeAnswer> {
  if (!answerIcon) return plain(404, 'not found')
  const { status = 404, data, mime } = await answerIcon(url).catch((): Awaited<ReturnType<IconHandler>> => ({}))
  if (status !== 200 || !data || !mime) return { status: status === 200 ? 404 : status }
  return {
    status,
    headers: {
      'content-type': mime,
      'cache-control': 'max-age=86400',
      // An icon opened as a document runs no script.
      'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
      'x-content-type-options': 'nosniff',
    },
    body: { bytes: data },
  }
}

async function pathInLibrary(id: string): Promise<string | null | undefined> {
  try {
    return await resolvePath(id)
  } catch (error) {
    console.error('[clip-media] The library did not answer:', error instanceof Error ? error.message : error)
    return null
  }
}

/** Answers one address of the scheme. Never rejects. */
export async function answerClipMedia(address: string): Promise<SchemeAnswer> {
  let id: string
  try {
    const url = new URL(address)
    if (url.host === 'icon') return await answerIconAddress(url)
    id = decodeURIComponent(url.pathname.replace(/^\//, ''))
  } catch {
    return plain(400, 'bad url')
  }
  const named = rememberedPaths.get(id) ?? (await pathInLibrary(id))
  const [file] = await filesThere(named ? [named] : [])
  return file ? { status: 200, body: { file } } : plain(404, 'not found')
}

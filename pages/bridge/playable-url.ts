/** The name under which the bridge script leaves the media address for the pages. */
export const MEDIA_ADDRESS = Symbol.for('vellumate.media-address')

const SCHEME = 'clip-media://'

/** The address that a video element can play a clip's media address from. */
export function playableUrl(url: string): string {
  const address = (globalThis as { [MEDIA_ADDRESS]?: string | null })[MEDIA_ADDRESS]
  return address && url.startsWith(SCHEME) ? address + url.slice(SCHEME.length) : url
}

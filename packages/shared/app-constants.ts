import { version } from '../../package.json'

export const DESKTOP_VERSION = version
export const APP_VERSION = DESKTOP_VERSION

/** The product's web site, such as "https://example.com"; null until a deployment has one. */
export const WEB_SITE_URL: string | null = null

/** The address of a page of the web site by its path, such as "/privacy"; null while there is no site. */
export function webSitePage(path: string): string | null {
  return WEB_SITE_URL && WEB_SITE_URL.replace(/\/$/, '') + path
}

export const WEB_APP_URL = webSitePage('/app')
export const MOBILE_WAITLIST_URL = webSitePage('/#waitlist')

/** Width and height in px of a clip's card, by the setting `cardSize`; window sizes follow from them. */
export const CARD_SIZES = {
  small: { width: 188, height: 152 },
  medium: { width: 224, height: 184 },
  large: { width: 268, height: 220 },
} as const

export type CardSize = keyof typeof CARD_SIZES

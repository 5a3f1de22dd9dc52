import type { PictureSize } from '../../core/pictures.ts'
import {
  decodeClipEntities,
  extractAllImgSrcs,
  imgTags,
  isDataUrl,
  quotedAttribute,
  replaceImgTags,
  stripHtmlTags,
} from './html-text.ts'
import { isAiChatImage, isWebAddress } from './remote-images.ts'

/** Pages often put a tiny placeholder beside the picture that they show: fewer pixels than this are one. */
const STUB_PIXELS = 96 * 96
const MAX_TEXT_BESIDE_SVG = 16
const MAX_PLAIN_TEXT_OF_SVG = 64

/** Words that pages put beside a picture without saying anything about it. */
const DECORATIVE_CAPTION = /^(?:image|photo|picture|generated(?: image)?|dall-?e(?: image)?|chatgpt image|alt text)?$/i

export const isDecorativeImageCaption = (text: string): boolean => DECORATIVE_CAPTION.test(text)

/** What HTML says around its pictures. */
export const textBesideImages = (html: string): string => stripHtmlTags(replaceImgTags(html, () => ' '))

/** Whether HTML is nothing but pictures, so that the user copied these and not a text with them. */
export function htmlIsImageOnly(html: string, plainText: string): boolean {
  const tags = imgTags(html)
  if (tags.length === 0) return false
  const alt = tags.map((tag) => quotedAttribute(tag, 'alt')).find((value) => value !== undefined) ?? ''
  const saysNothing = (text: string) => text === decodeClipEntities(alt) || isDecorativeImageCaption(text)
  const text = plainText.trim()
  return saysNothing(textBesideImages(html)) && (saysNothing(text) || isDataUrl(text) || isWebAddress(text))
}

/** Whether the web has the picture of which the clipboard holds only a placeholder. */
export function shouldPreferRemoteHtmlImage(html: string, text: string, nativeImage: PictureSize | null): boolean {
  if (!nativeImage || !html || nativeImage.width * nativeImage.height >= STUB_PIXELS) return false
  const sources = extractAllImgSrcs(html).filter(isWebAddress)
  return sources.length > 0 && (htmlIsImageOnly(html, text) || sources.some(isAiChatImage))
}

/** The first SVG element with all that it holds, other SVG elements included. */
function firstSvgElement(html: string): { start: number; end: number } | null {
  let start = -1
  let depth = 0
  for (const tag of html.matchAll(/<(\/?)svg(?=[\s/>])[^<>]*>/gi)) {
    if (start === -1 && tag[1]) continue
    if (start === -1) start = tag.index
    if (tag[1]) depth--
    else if (!tag[0].endsWith('/>')) depth++
    if (depth === 0) return { start, end: tag.index + tag[0].length }
  }
  return null
}

/** HTML knows these names by itself; an SVG file must declare them, or nothing shows it. */
function declareNamespaces(svg: string): string {
  const tag = svg.slice(0, svg.indexOf('>'))
  const missing = [
    /\sxmlns\s*=/.test(tag) ? '' : ' xmlns="http://www.w3.org/2000/svg"',
    /\sxmlns:xlink\s*=/.test(tag) || !/\sxlink:/.test(svg) ? '' : ' xmlns:xlink="http://www.w3.org/1999/xlink"',
  ]
  return svg.slice(0, 4) + missing.join('') + svg.slice(4)
}

/** The SVG picture that HTML consists of, but for a word or two; null when there is more to it. */
export function extractStandaloneSvgFromHtml(html: string, plainText: string): string | null {
  const element = firstSvgElement(html)
  if (!element || plainText.trim().length > MAX_PLAIN_TEXT_OF_SVG) return null
  const beside = stripHtmlTags(html.slice(0, element.start) + html.slice(element.end))
  return beside.length <= MAX_TEXT_BESIDE_SVG ? declareNamespaces(html.slice(element.start, element.end)) : null
}

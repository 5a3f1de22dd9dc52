import type { ClipboardItem } from '../../../packages/shared/clip.ts'

/** A clip, or as much of one as its text needs. */
type ClipText = Pick<ClipboardItem, 'type' | 'content'> & Partial<Pick<ClipboardItem, 'metadata'>>

const DATA_URL_PREFIX = /^data:image\/[a-z\d.+-]+;base64,/i
/** Pictures that only report that a page or mail was opened. */
const TRACKING_IMG = /pixel|track|open\.gif|1x1|spacer\.gif|beacon|mailto:/i
/** A bare base64 text longer than this is a picture, not a word. */
const BARE_BASE64_LENGTH = 2000

/**
 * Replaces each stretch from a start to the next end; both patterns are global. A single lazy pattern would take hours
 * for a megabyte of starts without an end.
 */
function replaceStretches(text: string, start: RegExp, end: RegExp, by: (stretch: string) => string): string {
  let result = ''
  let at = 0
  for (;;) {
    start.lastIndex = at
    const opened = start.exec(text)
    if (!opened) break
    end.lastIndex = start.lastIndex
    if (!end.exec(text)) break
    result += text.slice(at, opened.index) + by(text.slice(opened.index, end.lastIndex))
    at = end.lastIndex
  }
  return result + text.slice(at)
}

const CLOSING = />/g

export const removeComments = (html: string): string => replaceStretches(html, /<!--/g, /-->/g, () => '')

/** Replaces elements, their content included. One without an end tag stays. */
export function replaceElements(html: string, names: readonly string[], by = ''): string {
  let rest = html
  for (const name of names)
    rest = replaceStretches(rest, new RegExp(`<${name}(?=[\\s/>])`, 'gi'), new RegExp(`</${name}\\s*>`, 'gi'), () => by)
  return rest
}

const replaceTags = (html: string, by: string): string => replaceStretches(html, /</g, CLOSING, () => by)

/** Replaces each image tag, from "<img" to the next ">". */
export const replaceImgTags = (html: string, by: (tag: string) => string): string =>
  replaceStretches(html, /<img(?=[\s/>])/gi, CLOSING, by)

export function imgTags(html: string): string[] {
  const tags: string[] = []
  replaceImgTags(html, (tag) => {
    tags.push(tag)
    return ''
  })
  return tags
}

/** White space, a name, and perhaps a value. Looking behind keeps a long run of blanks from being tried blank by blank. */
const ATTRIBUTE = /(?<!\s)\s+([^\s=>"'/]+)(?:\s*=\s*("[^"]*"|'[^']*'|[^\s>]*))?/g

/** The quoted value of a tag's attribute, its ends trimmed. */
export function quotedAttribute(tag: string, name: string): string | undefined {
  for (const [, found, value] of tag.matchAll(ATTRIBUTE))
    if (found!.toLowerCase() === name && /^["']/.test(value ?? '')) return value!.slice(1, -1).trim()
  return undefined
}

const removeAttributes = (tag: string, unwanted: (name: string, value: string) => boolean): string =>
  tag.replace(ATTRIBUTE, (attribute, name: string, value = '') =>
    unwanted(name.toLowerCase(), value.replace(/^(["'])(.*)\1$/s, '$2')) ? '' : attribute,
  )

const ENTITIES: Readonly<Record<string, string>> = {
  '&nbsp;': ' ',
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
}

/** Decodes the character references that clipboard HTML carries, each once. Others stay as they are. */
export function decodeClipEntities(text: string): string {
  return text.replace(/&(?:nbsp|amp|lt|gt|quot|#(\d+));/g, (reference, digits?: string) => {
    if (!digits) return ENTITIES[reference]!
    const code = Number(digits)
    return code <= 0x10ffff ? String.fromCodePoint(code) : reference
  })
}

const collapseSpace = (text: string): string => text.replace(/\s+/g, ' ').trim()

const textWithoutTags = (html: string): string => decodeClipEntities(collapseSpace(replaceTags(html, ' ')))

/** What a reader sees of HTML, on one line. */
export function stripHtmlTags(html: string): string {
  const visible = replaceElements(removeComments(html), ['head', 'style', 'script', 'noscript'], ' ')
  return collapseSpace(decodeClipEntities(replaceTags(visible, ' ')))
}

/** A clip as plain text, for pasting without formatting. */
export function toPlainText({ type, content, metadata }: ClipText): string {
  if (type === 'image' || type === 'file') return ''
  if (type !== 'html') return content
  return (typeof metadata?.plainText === 'string' && metadata.plainText) || textWithoutTags(content)
}

/** A clip's text as it is analysed and searched: HTML as captured beside its text flavour, files by their paths. */
export function getPlainText({ type, content, metadata }: ClipText): string {
  if (type === 'image') return ''
  if (type === 'html') return (typeof metadata?.plainText === 'string' && metadata.plainText) || stripHtmlTags(content)
  if (type !== 'file') return content
  try {
    const paths: unknown = JSON.parse(content)
    return Array.isArray(paths) ? paths.join('\n') : content
  } catch {
    return content
  }
}

const PRESENTATION = new Set(
  'class id style face color size width height align valign border cellpadding cellspacing bgcolor'.split(' '),
)

/** Removes span elements without attributes, keeping what is in them. */
function unwrapBareSpans(html: string): string {
  const open: { bare: boolean }[] = []
  return html.replace(/<(\/?)span(\s[^<>]*)?>/gi, (tag, closing: string, attributes = '') => {
    const span = closing ? open.pop() : { bare: !attributes.trim() }
    if (span && !closing) open.push(span)
    return span?.bare ? '' : tag
  })
}

const runsScript = (name: string, value: string) => name.startsWith('on') || /^\s*javascript:/i.test(value)

/** HTML with its structure, links and pictures, without fonts, colours and what mail and office programs add. */
export function sanitizeHtml(html: string): string {
  let clean = replaceStretches(removeComments(html), /<!\[CDATA\[/g, /\]\]>/g, () => '')
  clean = replaceElements(clean, ['style', 'script', 'head'])
  clean = replaceStretches(clean, /<(?:meta|link)(?=[\s/>])/gi, CLOSING, () => '')
  clean = replaceImgTags(clean, (tag) =>
    isTrackingImage(tag)
      ? ''
      : removeAttributes(tag, (name, value) => (name === 'width' || name === 'height') && value === '1'),
  )
  clean = replaceStretches(clean, /<o:p(?=[\s/>])/gi, /<\/o:p\s*>/gi, () => '')
  clean = replaceStretches(clean, /<w:/gi, /<\/w:[^<>]*>/gi, () => '')
  clean = clean.replace(/<(\/?)font(?=[\s>])/gi, '<$1span')
  clean = replaceStretches(clean, /<(?=[a-z])/gi, CLOSING, (tag) =>
    removeAttributes(tag, (name, value) => PRESENTATION.has(name) || runsScript(name, value)),
  )
  return unwrapBareSpans(clean)
    .replace(/[ \t]{2,}/g, ' ')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** Only names tell: the letters of an inline picture may spell any of these words. */
const isTrackingImage = (text: string): boolean => TRACKING_IMG.test(text.replace(/;base64,[^"'\s>]*/gi, ''))

/** The pictures that HTML shows, inline or on the web, in document order. */
export function extractAllImgSrcs(html: string): string[] {
  return imgTags(html).flatMap((tag) => {
    const source = quotedAttribute(tag, 'src')
    return source && /^(?:data:image\/|https?:\/\/)/i.test(source) && !isTrackingImage(source) ? [source] : []
  })
}

export function extractAllImgDataUrls(html: string): string[] {
  return imgTags(html).flatMap((tag) => {
    const source = quotedAttribute(tag, 'src')
    return source && DATA_URL_PREFIX.test(source) ? [source] : []
  })
}

export const extractImgDataUrl = (html: string): string | null => extractAllImgDataUrls(html)[0] ?? null

/** Whether a text is a picture: a base64 data URL, or base64 alone that is too long for anything else. */
export function isDataUrl(text: string | null | undefined): boolean {
  const trimmed = (text ?? '').trim()
  if (DATA_URL_PREFIX.test(trimmed)) return true
  if (trimmed.length <= BARE_BASE64_LENGTH || !/^[a-z\d+/=\s]+$/i.test(trimmed)) return false
  return trimmed.replace(/\s+/g, '').length > BARE_BASE64_LENGTH
}

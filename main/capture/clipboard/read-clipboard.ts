import { looksLikeCode } from '../../../packages/shared/clip-kind.ts'
import { cutText } from '../../../packages/shared/cut-text.ts'
import type { CapturedClip } from '../../../packages/shared/clip.ts'
import { parseImageExif } from '../../../packages/shared/image-exif.ts'
import { formatsToRead } from '../../../platform/clipboard-formats.ts'
import type { ClipboardSnapshot } from '../../../platform/clipboard.ts'
import type { Tools } from '../../core/processes.ts'
import {
  captureImageOnlyHtml,
  materializeImagesFromHtml,
  nativeImageToCaptured,
  svgMarkupToCaptured,
  tryImageFromText,
  tryReadNativeClipboardImage,
  tryReadSvgClipboardImage,
} from './clipboard-images.ts'
import type { SeenClipboard } from './seen-clipboard.ts'
import { extractFilePaths, FILE_LIST_FORMATS } from './copied-files.ts'
import { buildFileClipFromPaths, extractCompanionClipboardText } from '../files/file-clips.ts'
import {
  extractStandaloneSvgFromHtml,
  htmlIsImageOnly,
  shouldPreferRemoteHtmlImage,
  textBesideImages,
} from './html-pictures.ts'
import { imgTags, removeComments, replaceElements, stripHtmlTags } from './html-text.ts'
import { pageFormats } from '../sources/copied-page.ts'
import { readMultipleImagesMac } from './pasteboard-pictures.ts'

/** HTML beside a text is kept up to this size; more would weigh the library down for a little formatting. */
const HTML_FLAVOR_MAX_BYTES = 300_000

/** Pictures that these systems hand out though their owner names others. */
const IMAGE_BUFFER_FORMATS: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  darwin: [
    'public.png',
    'public.tiff',
    'public.jpeg',
    'image/png',
    'image/jpeg',
    'image/tiff',
    'com.compuserve.gif',
    'org.webmproject.webp',
    'public.heic',
    'public.avif',
  ],
  win32: ['PNG', 'CF_DIB', 'JPEG', 'GIF', 'WEBP', 'HEIC', 'image/png', 'image/jpeg'],
}

const isImageFormat = (format: string): boolean =>
  /image|png|tiff|jpeg|jpg|gif|webp|heic|avif|dib/i.test(format) && !/html/i.test(format)

/** Every picture format worth reading, those of the owner first. */
const imageBufferCandidates = (formats: readonly string[], platform: NodeJS.Platform): string[] => [
  ...new Set([...formats.filter(isImageFormat), ...(IMAGE_BUFFER_FORMATS[platform] ?? [])]),
]

/** Whether the owner says that it offers a picture. */
const offersPicture = (formats: readonly string[]): boolean =>
  formats.some((format) => /image|png|tiff|jpe?g/i.test(format))

const isSvgFormat = (format: string): boolean => /image\/svg/i.test(format)
const isPixelFormat = (format: string): boolean => !isSvgFormat(format)

/** What `readClipboard` looks at. Everything else stays with its owner, which would have to make it first. */
export function formatsToLoad(formats: readonly string[], platform: NodeJS.Platform): string[] {
  const svg = formats.filter(isSvgFormat).slice(0, 1)
  if (platform === 'linux') {
    // Programs that convert pictures drop the camera's facts from all flavours but this one.
    const jpeg = formats.filter((format) => /^image\/jpe?g$/i.test(format)).slice(0, 1)
    return [...new Set([...formatsToRead(formats), ...svg, ...jpeg, ...pageFormats(formats)])]
  }
  const files = platform === 'win32' ? ['FileNameW'] : ['NSFilenamesPboardType', 'public.file-url']
  const pictures = offersPicture(formats) ? imageBufferCandidates(formats, platform) : []
  return [...new Set(['text/plain', 'text/html', ...files, ...svg, ...pictures])]
}

/** One line of at most `length` characters. Of a long text only the beginning is looked at. */
function truncate(text: string, length = 200): string {
  let line = ''
  for (const [word] of text.matchAll(/\S+/g)) {
    line += line ? ` ${word}` : word
    if (line.length > length) return `${cutText(line, length)}…`
  }
  return line
}

/** Labels for what a copy offered, as the user would name it. */
export function summarizeClipboardFormats(formats: readonly string[]): string[] {
  const labels: [string, boolean][] = [
    ['files', formats.some((format) => FILE_LIST_FORMATS.includes(format))],
    ['image', offersPicture(formats)],
    ['rich text', formats.some((format) => /html|rtf|Rich Text/.test(format))],
    ['text', formats.some((format) => /text\/plain|utf8-plain-text/.test(format))],
  ]
  return labels.flatMap(([label, offered]) => (offered ? [label] : []))
}

/** Whether HTML holds more than formatted text. */
export function isRichHtml(html: string): boolean {
  const body = replaceElements(removeComments(html), ['style', 'script', 'head', 'title'])
  return /<(?:img|picture|table|thead|tbody|tr|td|th|video|audio|iframe)(?=[\s/>])/i.test(body)
}

/** The host of a text that is a link. One followed by words would parse too, with the words as part of its path. */
function linkHost(text: string): string | null {
  const isLink = /^\s*https?:\S+\s*$/i.test(text) && URL.canParse(text.trim())
  return isLink ? new URL(text.trim()).hostname : null
}

const isSmall = (html: string): boolean => html !== '' && Buffer.byteLength(html) <= HTML_FLAVOR_MAX_BYTES

function htmlClip(html: string, text: string): CapturedClip {
  const visible = text || stripHtmlTags(html)
  return {
    type: 'html',
    content: html,
    preview: truncate(visible),
    title: truncate(visible, 60) || 'Rich content',
    metadata: { plainText: text },
  }
}

function textClip(text: string, html: string, formats: readonly string[]): CapturedClip {
  const [firstLine = ''] = text.trimStart().split('\n', 1)
  const flavour = isSmall(html) ? { html } : {}
  const host = linkHost(text)
  if (host) {
    const url = text.trim()
    return {
      type: 'url',
      content: url,
      preview: url,
      title: host,
      metadata: { url, sourceLocation: url, ...flavour },
    }
  }
  if (html && html !== text && isRichHtml(html)) return htmlClip(html, text)
  if (looksLikeCode(text)) {
    const metadata = { lines: text.split('\n').length, ...flavour }
    return {
      type: 'code',
      content: text,
      preview: truncate(text, 120),
      title: truncate(firstLine, 60) || 'Code',
      metadata,
    }
  }
  return {
    type: formats.some((format) => /text\/rtf|Rich Text/.test(format)) ? 'richtext' : 'text',
    content: text,
    preview: truncate(text),
    title: truncate(firstLine, 60) || 'Text',
    metadata: { length: text.length, ...flavour },
  }
}

/**
 * Whether a text was copied, with or without pictures in it. Spreadsheets and word processors offer it as a picture too,
 * which would be all that is left of the text.
 */
const isTextWithPictures = (html: string, text: string): boolean =>
  html !== '' && text.trim() !== '' && textBesideImages(html) !== '' && !htmlIsImageOnly(html, text)

/** Some programs offer their HTML as text too; alone, or in an editor's colours, HTML is a text like any other. */
function readableText(text: string, html: string): string {
  const isDocument = /^\s*<(?:(?:html|head|meta|body)(?=[\s/>])|!doctype\s)/i.test(text) && text.includes('</')
  const readable = html && isDocument ? stripHtmlTags(text) : ''
  return readable !== '' && readable === stripHtmlTags(html) ? readable : text
}

/**
 * The one clip that a loaded clipboard holds, or null. Programs offer a copy in several flavours: the first one in this
 * order that says all of it wins.
 */
export async function readClipboard(
  snapshot: ClipboardSnapshot,
  seen: SeenClipboard,
  tools: Tools,
): Promise<CapturedClip | null> {
  const { formats } = snapshot
  const { platform } = tools
  const html = snapshot.html()
  const flavourText = snapshot.text()
  const filesClip = (paths: readonly string[]) =>
    buildFileClipFromPaths(paths, extractCompanionClipboardText(paths, flavourText, isSmall(html) ? html : ''))

  const paths = await extractFilePaths(snapshot, seen, tools)
  if (paths.length > 0) return filesClip(paths)
  const pasteboardPictures = await readMultipleImagesMac(tools)
  if (pasteboardPictures.length > 1) return filesClip(pasteboardPictures)
  const hasPictures = offersPicture(formats) || imgTags(html).length > 1
  const isText = hasPictures && isTextWithPictures(html, flavourText)
  const htmlPictures = isText ? [] : await materializeImagesFromHtml(html)
  if (htmlPictures.length > 1) return filesClip(htmlPictures)

  const showsPicture = offersPicture(formats) && !isText
  const pictures = showsPicture ? imageBufferCandidates(formats, platform).filter(isPixelFormat) : []
  const picture = await tryReadNativeClipboardImage(pictures.map((format) => snapshot.bytes(format)))
  if (picture && !shouldPreferRemoteHtmlImage(html, flavourText, picture)) {
    const exif = pictures.map((format) => parseImageExif(snapshot.bytes(format)))
    return nativeImageToCaptured(picture, exif.find(Boolean))
  }

  const svgFormat = formats.find(isSvgFormat)
  const svg = svgFormat && (await tryReadSvgClipboardImage(snapshot.bytes(svgFormat)))
  if (svg) return svg
  const svgMarkup = html && extractStandaloneSvgFromHtml(html, flavourText)
  if (svgMarkup) return svgMarkupToCaptured(svgMarkup)

  const text = readableText(flavourText, html)
  const pictureClip =
    (html && (await captureImageOnlyHtml(html, text, picture !== null))) || (text && (await tryImageFromText(text)))
  if (pictureClip) return pictureClip
  if (text) return textClip(text, html, formats)
  return html ? htmlClip(html, '') : null
}

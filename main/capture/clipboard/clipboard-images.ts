import { createHash } from 'node:crypto'
import type { CapturedClip, ImageExif, ItemMetadata } from '../../../packages/shared/clip.ts'
import { isVectorPicture } from '../../../packages/shared/clip-media.ts'
import { hashPicture } from '../../core/content-hash.ts'
import { asPng, encodePng, pictureSize, pngDataUrl, type PictureSize } from '../../core/pictures.ts'
import { stableImageHash } from '../../core/pictures.ts'
import { clearCopiesFolder, writeClearCopy } from './clear-copies.ts'
import { buildFileClipFromPaths, isImageFilePath } from '../files/file-clips.ts'
import { htmlIsImageOnly, textBesideImages } from './html-pictures.ts'
import { extractAllImgDataUrls, extractAllImgSrcs, extractImgDataUrl, isDataUrl } from './html-text.ts'
import { REMOTE_IMAGE_MAX_BYTES } from './remote-images.ts'
import { makeImageThumbnailFromNative } from '../files/thumbnails.ts'

const MIN_TEXT_LENGTH = 32
/** A shorter run of letters is a word or a token, not a picture. */
const MIN_BARE_BASE64_LENGTH = 128
const MIN_PAYLOAD_LENGTH = 16
/** What lies beside a clip's files is read with every list of clips. */
const MAX_COMPANION_LENGTH = 300_000
/** How pictures begin in base64. */
const BASE64_STARTS = [
  ['iVBORw0KGgo', 'image/png'],
  ['/9j/', 'image/jpeg'],
  ['R0lGOD', 'image/gif'],
] as const

/** A picture as a program put it on the clipboard. */
interface NativeImage extends PictureSize {
  bytes: Uint8Array
}

interface InlineImage {
  mime: string
  /** Base64 without white space. */
  b64: string
}

/** A picture is known by its bytes: many look the same to `dupKey`. */
const imageClip = async (content: string, bytes: Uint8Array, metadata: ItemMetadata): Promise<CapturedClip> => ({
  type: 'image',
  content,
  preview: '[Image]',
  title: 'Image',
  metadata,
  rawHash: await hashPicture(bytes),
})

/** Size, card picture and near-duplicate key; null for bytes that are no picture. */
async function describePicture(
  bytes: Uint8Array,
): Promise<Pick<ItemMetadata, 'width' | 'height' | 'thumbnail' | 'dupKey'> | null> {
  const size = await pictureSize(bytes)
  if (!size) return null
  const [thumbnail, dupKey] = await Promise.all([makeImageThumbnailFromNative(bytes), stableImageHash(bytes)])
  return { ...size, ...(thumbnail && { thumbnail }), ...(dupKey && { dupKey }) }
}

/** The first flavour that is a picture. Callers give them in the order of their worth. */
export async function tryReadNativeClipboardImage(flavours: Iterable<Uint8Array>): Promise<NativeImage | null> {
  for (const bytes of flavours) {
    const size = bytes.length > 0 ? await pictureSize(bytes) : null
    if (size) return { bytes, ...size }
  }
  return null
}

/** A clip of the clipboard's picture. A PNG is kept byte for byte, so that pasting gives back what was copied. */
export async function nativeImageToCaptured(image: NativeImage, imageExif?: ImageExif | null): Promise<CapturedClip> {
  const png = (await asPng(image.bytes)) ?? image.bytes
  const metadata: ItemMetadata = {
    width: image.width,
    height: image.height,
    size: png.length,
    ...(await describePicture(png)),
    ...(imageExif && { imageExif }),
  }
  return imageClip(pngDataUrl(png), png, metadata)
}

/** SVG has no pixels to compare: its identity is that of its source. */
export async function svgToCaptured(bytes: Uint8Array): Promise<CapturedClip> {
  const content = `data:image/svg+xml;base64,${Buffer.from(bytes).toString('base64')}`
  const dupKey = await hashPicture(bytes)
  return imageClip(content, bytes, { svg: true, size: bytes.length, dupKey })
}

export const svgMarkupToCaptured = (markup: string): Promise<CapturedClip> => svgToCaptured(Buffer.from(markup, 'utf8'))

export const tryReadSvgClipboardImage = async (flavour: Uint8Array): Promise<CapturedClip | null> =>
  flavour.length > 0 ? svgToCaptured(flavour) : null

/** All image data URLs of a text, one after another. */
export function parseDataUrlImages(text: string): InlineImage[] {
  const images: InlineImage[] = []
  const start = /data:(image\/[a-zA-Z\d.+-]+);base64,/g
  for (let found = start.exec(text); found; found = start.exec(text)) {
    const next = text.indexOf('data:', start.lastIndex)
    const payload = text.slice(start.lastIndex, next === -1 ? undefined : next).replace(/\s+/g, '')
    const b64 = /^[A-Za-z\d+/=]*/.exec(payload)![0]
    if (b64.length >= MIN_PAYLOAD_LENGTH) images.push({ mime: found[1]!, b64 })
  }
  return images
}

/** Stands for a whole copy: the same text gives the same file names again. */
const signatureOf = (text: string): string => createHash('sha256').update(text, 'utf8').digest('hex').slice(0, 16)

/** Systems tell by it what to open a file with, or run it: a page that calls a program a picture must not choose. */
function extensionFor(mime: string): string {
  const subtype = mime.split('/')[1]?.toLowerCase() ?? ''
  const extension = subtype === 'jpeg' ? 'jpg' : subtype === 'svg+xml' ? 'svg' : subtype
  return isImageFilePath(extension) ? extension : 'png'
}

/** Writes one picture of a copy; `index` counts from 1. */
export async function dataUrlImageToTempFile(
  signature: string,
  index: number,
  { mime, b64 }: InlineImage,
): Promise<string | null> {
  try {
    const name = `photo-${signature}-${index}.${extensionFor(mime)}`
    return await writeClearCopy(await clearCopiesFolder(), name, Buffer.from(b64, 'base64'))
  } catch (error) {
    console.error('[clipboard] A copied picture could not be written:', error instanceof Error ? error.message : error)
    return null
  }
}

async function writeImages(signature: string, images: readonly InlineImage[]): Promise<string[]> {
  const paths = await Promise.all(images.map((image, at) => dataUrlImageToTempFile(signature, at + 1, image)))
  return paths.filter((path) => path !== null)
}

/** The inline pictures of HTML as files, when there are several: together they make one file clip. */
export async function materializeImagesFromHtml(html: string): Promise<string[]> {
  const sources = extractAllImgDataUrls(html)
  if (sources.length < 2) return []
  const paths = await writeImages(
    signatureOf(html),
    sources.flatMap((source) => parseDataUrlImages(source).slice(0, 1)),
  )
  return paths.length > 1 ? paths : []
}

/** Words after a picture's address make it a text like any other, which must not lose them. */
const holdsWords = (text: string): boolean =>
  text.split(/\s*data:image\/[a-z\d.+-]+;base64,/i).some((payload) => /[^a-z\d+/=\s]| /i.test(payload))

async function clipFromDataUrls(text: string): Promise<CapturedClip | null> {
  const images = parseDataUrlImages(text)
  if (images.length === 0 || holdsWords(text)) return null
  if (images.length > 1) {
    // Without formatting, the text itself is pasted.
    const companion = text.length <= MAX_COMPANION_LENGTH ? { companionPlainText: text } : {}
    const paths = await writeImages(signatureOf(text), images)
    if (paths.length > 0) return buildFileClipFromPaths(paths, { fromText: true, ...companion })
  }
  const image = images[0]!
  const bytes = Buffer.from(image.b64, 'base64')
  const content = `data:${image.mime};base64,${image.b64}`
  if (isVectorPicture(content)) {
    const clip = await svgToCaptured(bytes)
    return { ...clip, metadata: { ...clip.metadata, fromText: true } }
  }
  const described = (await describePicture(bytes)) ?? { width: 0, height: 0 }
  return imageClip(content, bytes, { thumbnail: content, ...described, size: bytes.length, fromText: true })
}

async function clipFromBareBase64(text: string): Promise<CapturedClip | null> {
  const bytes = Buffer.from(text, 'base64')
  const described = await describePicture(bytes)
  if (!described) return null
  const metadata = { ...described, size: bytes.length, fromText: true }
  const mime = BASE64_STARTS.find(([start]) => text.startsWith(start))?.[1]
  // As it came, so that it can be pasted as text again.
  if (mime)
    return imageClip(`data:${mime};base64,${bytes.toString('base64')}`, bytes, { ...metadata, fromBase64: true })
  const png = await encodePng(bytes)
  return png && imageClip(pngDataUrl(png.bytes), png.bytes, metadata)
}

/** The picture, or pictures, that a copied text spells out; null for a text that is a text. */
export async function tryImageFromText(text: string): Promise<CapturedClip | null> {
  const trimmed = text.trim()
  if (trimmed.length < MIN_TEXT_LENGTH || trimmed.length > REMOTE_IMAGE_MAX_BYTES) return null
  if (trimmed.startsWith('data:image/')) return clipFromDataUrls(trimmed)
  const isBare = trimmed.length > MIN_BARE_BASE64_LENGTH && /^[A-Za-z\d+/=\s]+$/.test(trimmed)
  return isBare ? clipFromBareBase64(trimmed) : null
}

/** The inline picture of HTML that says nothing else. */
export async function tryImageFromHtml(html: string, plainText: string): Promise<CapturedClip | null> {
  const source = extractImgDataUrl(html)
  if (!source) return null
  const hasText = plainText.trim() !== '' && !isDataUrl(plainText)
  const clip = hasText && textBesideImages(html) ? null : await tryImageFromText(source)
  // Nobody copied its address: it must not be pasted as one.
  return clip && { ...clip, metadata: { ...clip.metadata, fromText: isDataUrl(plainText) || undefined } }
}

/**
 * The clip of HTML that is nothing but pictures. Those on the web are only named: they are fetched once the clip is
 * stored. `isPlaceholder`: the clipboard holds a picture too, but a tiny one in place of that on the web.
 */
export async function captureImageOnlyHtml(
  html: string,
  text: string,
  isPlaceholder: boolean,
): Promise<CapturedClip | null> {
  if (!isPlaceholder && !htmlIsImageOnly(html, text)) return null
  const inline = await tryImageFromHtml(html, text)
  if (inline) return inline
  const sources = extractAllImgSrcs(html)
  const [source] = sources
  if (!source) return null

  const rawHash = createHash('sha256').update(sources.join('\n')).digest('hex')
  const metadata = { pendingImageSrcs: sources }
  if (sources.length === 1) {
    const content = source.startsWith('data:') ? source : ''
    return { type: 'image', content, preview: '[Image]', title: 'Image', metadata, rawHash }
  }
  const name = `${sources.length} photos`
  const counts = { count: sources.length, imageCount: sources.length, isImageFiles: true }
  return { type: 'file', content: '[]', preview: name, title: name, metadata: { ...metadata, ...counts }, rawHash }
}

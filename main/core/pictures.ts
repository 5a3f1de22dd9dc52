import { fileURLToPath } from 'node:url'
import { dhashFromBgra } from '../../packages/shared/image-identity.ts'
import { Limiter } from './limiter.ts'
import { runTool } from './processes.ts'

/** Loaded with the first picture: the program starts sooner without the codecs. */
async function loadSharp() {
  const { default: sharp } = await import('sharp')
  // It would keep the last hundred steps of its work, which no later picture shares.
  sharp.cache(false)
  return sharp
}

/** For a process that hangs: one that only takes long with a picture ends by itself. */
const DRAWING_LIMIT_MS = 60_000
const drawings = new Limiter(2)
/** Several questions are asked of each picture. */
const drawn = new WeakMap<Uint8Array, Promise<Uint8Array | null>>()

/** Asked as the codecs ask, which would draw it here, where nothing can stop them. Some are packed. */
function isVector(bytes: Uint8Array): boolean {
  if (bytes[0] === 0x1f && bytes[1] === 0x8b) return true
  const start = Buffer.from(bytes.buffer, bytes.byteOffset, Math.min(bytes.length, 4096))
  return (bytes[0] ?? 0xff) < 0x80 && /<svg/i.test(start.toString('latin1').replaceAll('\0', ''))
}

/** The picture as pixels; null for a vector picture that cannot be drawn within some seconds. */
function asPixels(bytes: Uint8Array): Promise<Uint8Array | null> {
  if (!isVector(bytes)) return Promise.resolve(bytes)
  const known = drawn.get(bytes)
  if (known) return known
  const drawing = drawVector(bytes, 0)
  drawn.set(bytes, drawing)
  return drawing
}

/** Pictures come from the clipboard, the web and other devices: beyond this many pixels one is refused undecoded. */
const MAX_PIXELS = 268_000_000

export interface PictureSize {
  width: number
  height: number
}

export interface EncodedPicture extends PictureSize {
  bytes: Buffer
}

async function open(bytes: Uint8Array) {
  const sharp = await loadSharp()
  const pixels = (await asPixels(bytes)) ?? new Uint8Array()
  return sharp(pixels, { limitInputPixels: MAX_PIXELS, failOn: 'none' }).rotate()
}

/** The size of a picture as it is shown, or null for bytes that are no picture. */
export async function pictureSize(bytes: Uint8Array): Promise<PictureSize | null> {
  const sharp = await loadSharp()
  try {
    const pixels = await asPixels(bytes)
    if (!pixels) return null
    const { width, height, orientation } = await sharp(pixels, { limitInputPixels: MAX_PIXELS }).metadata()
    if (!width || !height) return null
    return orientation && orientation >= 5 ? { width: height, height: width } : { width, height }
  } catch {
    return null // Undecodable bytes are "no picture", which callers expect.
  }
}

/** The size that fits a picture into a square of `maxSide`, never enlarged, no side below 1. */
export function fit(width: number, height: number, maxSide: number): PictureSize {
  if (width <= 0 || height <= 0) return { width: maxSide, height: maxSide }
  const longer = Math.max(width, height)
  if (longer <= maxSide) return { width, height }
  const scale = maxSide / longer
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}

async function encode(bytes: Uint8Array, maxSide: number, jpegQuality?: number): Promise<EncodedPicture | null> {
  const size = await pictureSize(bytes)
  if (!size) return null
  const target = fit(size.width, size.height, maxSide)
  const picture = await open(bytes)
  try {
    const scaled = picture.resize({ ...target, fit: 'fill' })
    const encoded = jpegQuality
      ? scaled.flatten({ background: '#ffffff' }).jpeg({ quality: jpegQuality })
      : scaled.png({ compressionLevel: 6 })
    const { data, info } = await encoded.toBuffer({ resolveWithObject: true })
    return { bytes: data, width: info.width, height: info.height }
  } catch {
    return null // A header that reads and pixels that do not: still no picture.
  }
}

/** A JPEG whose longer side is at most `maxSide`; null when the bytes are no picture. */
export const encodeJpeg = (bytes: Uint8Array, maxSide: number, quality: number) => encode(bytes, maxSide, quality)

/** A PNG whose longer side is at most `maxSide`; null when the bytes are no picture. */
export const encodePng = (bytes: Uint8Array, maxSide = Number.MAX_SAFE_INTEGER) => encode(bytes, maxSide)

/** A vector picture as a PNG whose longer side is `side`, 0 for its own size; null when drawing it takes too long. */
export async function drawVector(bytes: Uint8Array, side: number): Promise<Uint8Array | null> {
  // It lies beside this file in the sources, and beside the whole program once that is built.
  const script = fileURLToPath(new URL('./draw-vector.cjs', import.meta.url))
  const run = () =>
    runTool(process.execPath, [script, String(side)], { input: bytes, limit: DRAWING_LIMIT_MS, maxBytes: 2 ** 28 })
  const { ok, stdout } = await drawings.run(run)
  return ok && stdout.length > 0 ? stdout : null
}

/** The picture as every program takes it. A PNG stays as it is, with all that it says beside its pixels. */
export async function asPng(bytes: Uint8Array): Promise<Uint8Array | null> {
  const isPng = Buffer.from(bytes.subarray(0, 4)).toString('latin1') === '\x89PNG'
  if (isPng) return (await pictureSize(bytes)) ? bytes : null
  return (await encodePng(bytes))?.bytes ?? null
}

/**
 * The picture shrunk to a few pixels in BGRA order. Of 9 × 8 its look-alike key is made: other devices make it from the
 * same plain pixels, whatever is see-through.
 */
export async function pictureGrid(bytes: Uint8Array, width = 9, height = 8): Promise<Uint8Array | null> {
  try {
    const picture = await open(bytes)
    const rgba = await picture
      .resize({ width, height, fit: 'fill' })
      .toColourspace('srgb')
      .ensureAlpha()
      .raw()
      .toBuffer()
    const bgra = new Uint8Array(rgba.length)
    for (let at = 0; at < rgba.length; at += 4) {
      bgra[at] = rgba[at + 2]!
      bgra[at + 1] = rgba[at + 1]!
      bgra[at + 2] = rgba[at]!
      bgra[at + 3] = rgba[at + 3]!
    }
    return bgra
  } catch {
    return null // No picture, no key.
  }
}

/** Large enough to show one changed digit on a 4K screenshot, small enough to be compared within some milliseconds. */
const COMPARED_SIDE = 1280
/** Saving a picture as a JPEG again changes a pixel by up to 12, one changed digit by 60 and more. */
const MOST_NOISE = 16

async function comparedPixels(bytes: Uint8Array, size: PictureSize): Promise<Buffer> {
  const picture = await open(bytes)
  return picture
    .resize({ ...fit(size.width, size.height, COMPARED_SIDE), fit: 'fill' })
    .toColourspace('srgb')
    .ensureAlpha()
    .raw()
    .toBuffer()
}

/**
 * Whether two pictures show the same, however they are encoded. The largest difference counts: among millions of equal
 * pixels, the average tells nothing of a changed word.
 */
export async function areSamePictures(first: Uint8Array, second: Uint8Array): Promise<boolean> {
  const [size, other] = await Promise.all([pictureSize(first), pictureSize(second)])
  if (!size || size.width !== other?.width || size.height !== other.height) return false
  try {
    const [a, b] = await Promise.all([comparedPixels(first, size), comparedPixels(second, size)])
    return a.length === b.length && haveSamePixels(a, b)
  } catch {
    return false // What does not decode cannot be compared.
  }
}

export async function isOneColour(bytes: Uint8Array): Promise<boolean> {
  const { channels } = await (await open(bytes)).stats()
  return channels.every(({ min, max }) => max - min <= MOST_NOISE)
}

/** Both in RGBA order. The colour of a see-through pixel counts as far as it is seen. */
function haveSamePixels(a: Buffer, b: Buffer): boolean {
  for (let at = 0; at < a.length; at += 4) {
    const alpha = a[at + 3]!
    const otherAlpha = b[at + 3]!
    if (Math.abs(alpha - otherAlpha) > MOST_NOISE) return false
    for (let colour = at; colour < at + 3; colour++)
      if (Math.abs(a[colour]! * alpha - b[colour]! * otherAlpha) > MOST_NOISE * 255) return false
  }
  return true
}

export const jpegDataUrl = (bytes: Uint8Array) => `data:image/jpeg;base64,${Buffer.from(bytes).toString('base64')}`
export const pngDataUrl = (bytes: Uint8Array) => `data:image/png;base64,${Buffer.from(bytes).toString('base64')}`

/** The bytes of a base64 image data URL; null for anything else. */
export function dataUrlBytes(dataUrl: string): Buffer | null {
  const prefix = /^\s*data:image\/[a-z\d.+-]+;base64,/i.exec(dataUrl.slice(0, 200))?.[0]
  if (!prefix) return null
  const bytes = Buffer.from(dataUrl.slice(prefix.length), 'base64')
  return bytes.length > 0 ? bytes : null
}

/** The key by which near-identical pictures are found; null for bytes that are no picture. */
export async function stableImageHash(picture: Uint8Array): Promise<string | null> {
  const grid = await pictureGrid(picture)
  return grid && dhashFromBgra(grid)
}

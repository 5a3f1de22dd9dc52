import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { processorTime } from '../../../test/processor-time.ts'
import { computeClipHashFromBytes } from '../../core/content-hash.ts'
import { jpegDataUrl, pngDataUrl } from '../../core/pictures.ts'
import {
  materializeImagesFromHtml,
  nativeImageToCaptured,
  svgMarkupToCaptured,
  tryImageFromHtml,
  tryImageFromText,
  tryReadNativeClipboardImage,
} from './clipboard-images.ts'

const folder = mkdtempSync(join(tmpdir(), 'vellumate-clipboard-images-'))
let red: Buffer
let blue: Buffer

beforeAll(async () => {
  process.env.XDG_CONFIG_HOME = folder
  const picture = (background: string) =>
    sharp({ create: { width: 60, height: 40, channels: 3, background } })
      .png()
      .toBuffer()
  red = await picture('red')
  blue = await picture('blue')
})
afterAll(() => {
  delete process.env.XDG_CONFIG_HOME
  rmSync(folder, { recursive: true })
})

it('makes one clip of several pictures in a text, and writes them once', async () => {
  // What names itself "desktop" could be a program.
  const text = ` ${pngDataUrl(red)} ${pngDataUrl(blue).replace('png', 'desktop')}\n`
  const clip = await tryImageFromText(text)
  expect(clip).toMatchObject({ type: 'file', title: '2 photos', metadata: { fromText: true, imageCount: 2 } })
  const paths = clip!.metadata.paths!
  expect(paths[0]).toMatch(/vellumate-multi\/photo-[0-9a-f]{16}-1\.png$/)
  expect(paths[1]).toBe(paths[0]!.replace('-1.png', '-2.png'))
  expect(paths.map((path) => readFileSync(path))).toEqual([red, blue])
  const written = statSync(paths[0]!)
  expect(written.mode & 0o077).toBe(0)
  expect((await tryImageFromText(text))!.metadata.paths).toEqual(paths)
  expect(statSync(paths[0]!).mtimeMs).toBe(written.mtimeMs)
})

it('reads one picture from a data URL, wrapped or not', async () => {
  const wrapped = pngDataUrl(red)
    .replace(/(.{60})/g, '$1\n')
    .replace('data:image/png;base64,\n', 'data:image/png;base64,')
  const clip = await tryImageFromText(wrapped)
  expect(clip).toMatchObject({
    type: 'image',
    content: pngDataUrl(red),
    metadata: { width: 60, height: 40, size: red.length, fromText: true },
  })
  expect(clip!.rawHash).toBe(computeClipHashFromBytes('image', red))
  const broken = `data:image/png;base64,${'A'.repeat(40)}`
  expect(await tryImageFromText(broken)).toMatchObject({
    content: broken,
    metadata: { width: 0, height: 0, thumbnail: broken },
  })
})

it('takes bare base64 for a picture only when it is one', async () => {
  const jpeg = await sharp(red).jpeg().toBuffer()
  const clip = await tryImageFromText(jpeg.toString('base64'))
  expect(clip).toMatchObject({ metadata: { width: 60, size: jpeg.length, fromText: true } })
  expect(clip).toMatchObject({ content: jpegDataUrl(jpeg), metadata: { fromBase64: true } })
  expect(await tryImageFromText(Buffer.alloc(200, 'text').toString('base64'))).toBeNull()
  expect(await tryImageFromText('just some words '.repeat(20))).toBeNull()
  expect(await tryImageFromText('data:image/png;base64,iVBO')).toBeNull()
  expect(await tryImageFromText(`${pngDataUrl(red)} is a red picture`)).toBeNull()
})

it('finds the pictures in HTML', async () => {
  const img = (bytes: Buffer) => `<img src="${pngDataUrl(bytes)}">`
  expect(await materializeImagesFromHtml(img(red))).toEqual([])
  expect(await materializeImagesFromHtml(img(red) + img(blue))).toHaveLength(2)
  expect(await tryImageFromHtml(`<p>${img(red)}</p>`, 'image')).toMatchObject({ type: 'image' })
  expect(await tryImageFromHtml(`<p>Some words ${img(red)}</p>`, 'Some words')).toBeNull()
})

it('keeps a copied PNG byte for byte and turns other pictures into one', async () => {
  const native = await tryReadNativeClipboardImage([Buffer.alloc(0), Buffer.from('no picture'), red, blue])
  const clip = await nativeImageToCaptured(native!, { make: 'Camera' })
  expect(clip).toMatchObject({
    type: 'image',
    preview: '[Image]',
    content: pngDataUrl(red),
    metadata: { width: 60, height: 40, size: red.length, imageExif: { make: 'Camera' } },
  })
  expect(clip).toMatchObject({
    rawHash: computeClipHashFromBytes('image', red),
    metadata: { dupKey: expect.stringMatching(/^dhash:/) },
  })
  const webp = await sharp(red).webp({ lossless: true }).toBuffer()
  const converted = await nativeImageToCaptured((await tryReadNativeClipboardImage([webp]))!)
  expect(await sharp(Buffer.from(converted.content.split(',')[1]!, 'base64')).metadata()).toMatchObject({
    format: 'png',
    width: 60,
  })
  expect(await tryReadNativeClipboardImage([Buffer.from('no picture')])).toBeNull()
})

it('knows an SVG by its source', async () => {
  const written = await tryImageFromText('data:image/svg+xml;base64,PHN2Zy8+PHN2Zy8+')
  expect(written).toMatchObject({ type: 'image', metadata: { svg: true, fromText: true } })
  const clip = await svgMarkupToCaptured('<svg/>')
  const dupKey = computeClipHashFromBytes('image', Buffer.from('<svg/>'))
  expect(clip).toMatchObject({
    content: 'data:image/svg+xml;base64,PHN2Zy8+',
    rawHash: dupKey,
    metadata: { svg: true, size: 6, dupKey },
  })
})

it('looks through the longest text in a moment', async () => {
  const started = processorTime()
  for (const text of [
    'A'.repeat(25_000_000),
    `data:image/png;base64,${'data:image/'.repeat(2_000_000)}`,
    'data:image/x;base64'.repeat(1_000_000),
  ])
    expect(await tryImageFromText(text)).toBeNull()
  expect(processorTime() - started).toBeLessThan(3000)
})

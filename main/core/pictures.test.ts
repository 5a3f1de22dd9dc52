import sharp from 'sharp'
import { describe, expect, it } from 'vitest'
import { areSamePictures, encodeJpeg, encodePng, pictureGrid, pictureSize } from './pictures.ts'

const plain = (width: number, height: number, background: string) =>
  sharp({ create: { width, height, channels: 4, background } })
    .png()
    .toBuffer()

it('shrinks a picture into a bound, keeps at least one pixel a side and never enlarges', async () => {
  const wide = await plain(4000, 2, '#ff0000')
  expect(await encodeJpeg(wide, 480, 78)).toMatchObject({ width: 480, height: 1 })
  const small = await plain(30, 20, '#ff0000')
  expect(await encodePng(small, 480)).toMatchObject({ width: 30, height: 20 })
})

it('answers null for bytes that are no picture', async () => {
  const bytes = Buffer.from('not a picture')
  expect([await pictureSize(bytes), await encodeJpeg(bytes, 9, 9), await pictureGrid(bytes)]).toEqual([
    null,
    null,
    null,
  ])
})

it('gives the 9 × 8 grid blue first', async () => {
  const grid = await pictureGrid(await plain(90, 80, '#ff8000'))
  expect(grid).toHaveLength(9 * 8 * 4)
  expect(grid!.slice(0, 4)).toEqual(Uint8Array.of(0x00, 0x80, 0xff, 0xff))
})

describe('pictures that show the same', () => {
  const draw = (shapes: string, background = '#0000') =>
    sharp({ create: { width: 2400, height: 1500, channels: 4, background } })
      .composite([{ input: Buffer.from(`<svg width="2400" height="1500">${shapes}</svg>`) }])
      .png()
      .toBuffer()
  const page = (word: string) =>
    draw(`<text x="80" y="900" font-family="sans-serif" font-size="18">Invoice 1024, total ${word} €</text>`, '#fff')

  it.each([
    [
      'saved as a JPEG',
      async () =>
        sharp(await page('318'))
          .jpeg({ quality: 85 })
          .toBuffer(),
      true,
    ],
    [
      'saved again',
      async () =>
        sharp(await page('318'))
          .png({ compressionLevel: 2, palette: false })
          .toBuffer(),
      true,
    ],
    ['with one digit changed', () => page('313'), false],
    [
      'made smaller',
      async () =>
        sharp(await page('318'))
          .resize(1200)
          .toBuffer(),
      false,
    ],
    ['no picture', async () => Buffer.from('318'), false],
  ])('%s', async (_name, other, isSame) => {
    expect(await areSamePictures(await page('318'), await other())).toBe(isSame)
  })

  it('are no white icons without a background', async () => {
    const icon = (x: number) => draw(`<rect x="${x}" width="900" height="900" fill="#fff"/>`)
    expect(await areSamePictures(await icon(0), await icon(1200))).toBe(false)
    expect(await areSamePictures(await icon(0), await icon(0))).toBe(true)
  })
})

import sharp from 'sharp'
import { expect, it } from 'vitest'
import { encodeJpeg, encodePng, pictureGrid, pictureSize } from './pictures.ts'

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

it('tells see-through black icons apart', async () => {
  const icon = (left: number) =>
    sharp({ create: { width: 90, height: 80, channels: 4, background: '#00000000' } })
      .composite([
        { input: Buffer.from('<svg width="20" height="40"><rect width="20" height="40"/></svg>'), left, top: 20 },
      ])
      .png()
      .toBuffer()
  expect(await pictureGrid(await icon(5))).not.toEqual(await pictureGrid(await icon(60)))
})

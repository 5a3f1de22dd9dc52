import { expect, it } from 'vitest'
import { drawVector, encodeJpeg, encodePng, pictureSize, stableImageHash } from './pictures.ts'

const svg = (body: string) =>
  Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20">${body}</svg>`)

it('draws vector pictures at their own size and larger', async () => {
  const red = svg('<rect width="40" height="20" fill="red"/>')
  expect(await pictureSize(red)).toEqual({ width: 40, height: 20 })
  expect(await encodePng(red)).toMatchObject({ width: 40, height: 20 })
  expect(await pictureSize((await drawVector(red, 128))!)).toEqual({ width: 128, height: 64 })
  const broken = svg('<rect')
  expect([await encodeJpeg(broken, 100, 80), await stableImageHash(broken)]).toEqual([null, null])
})

it('gives up on one that would take hours', async () => {
  const levels = Array.from({ length: 12 }, (_, level) => {
    const inner = level ? `<use href="#l${level - 1}"/>`.repeat(4) : '<rect width="40" height="20"/>'
    return `<g id="l${level}" filter="url(#f)">${inner}</g>`
  })
  const hostile = svg(`<filter id="f"><feGaussianBlur stdDeviation="9"/></filter>${levels.join('')}`)
  expect(await encodeJpeg(hostile, 100, 80)).toBeNull()
})

import { expect, it } from 'vitest'
import { isBinaryPasteClip, isVellumateAttachPlaceholderText } from './several-clips.ts'

it('tells pictures from texts', () => {
  const inline = 'data:image/png;base64,eA=='
  expect(isBinaryPasteClip({ type: 'html', content: `<img src="${inline}">` })).toBe(true)
  expect(isBinaryPasteClip({ type: 'html', content: `a <img src="${inline}">` })).toBe(false)
  const name = '📎 01234567-89ab-cdef-0123-456789abcdef.PNG'
  expect(isVellumateAttachPlaceholderText(`${name}\n\n ${name} `)).toBe(true)
  expect(isVellumateAttachPlaceholderText(`${name}\nand words`)).toBe(false)
  expect(isVellumateAttachPlaceholderText(name.replace('PNG', 'tiff'))).toBe(false)
})

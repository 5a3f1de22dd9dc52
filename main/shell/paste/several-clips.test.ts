import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { startCore } from '../../../test/handler-fixture.ts'
import { PIXEL, textClip } from '../../../test/library-fixture.ts'
import { dataUrlBytes } from '../../core/pictures.ts'
import { buildFileClipFromPaths } from '../../capture/files/file-clips.ts'
import { gatherClips, isBinaryPasteClip, isVellumateAttachPlaceholderText } from './several-clips.ts'

it('tells pictures from texts', () => {
  const inline = 'data:image/png;base64,eA=='
  expect(isBinaryPasteClip({ type: 'html', content: `<img src="${inline}">` })).toBe(true)
  expect(isBinaryPasteClip({ type: 'html', content: `a <img src="${inline}">` })).toBe(false)
  const name = '📎 01234567-89ab-cdef-0123-456789abcdef.PNG'
  expect(isVellumateAttachPlaceholderText(`${name}\n\n ${name} `)).toBe(true)
  expect(isVellumateAttachPlaceholderText(`${name}\nand words`)).toBe(false)
  expect(isVellumateAttachPlaceholderText(name.replace('PNG', 'tiff'))).toBe(false)
})

it('names the other files that were copied with a picture', async () => {
  const core = startCore()
  const paths = ['plan.png', 'notes.txt'].map((name) => join(core.home, name))
  for (const path of paths) writeFileSync(path, dataUrlBytes(PIXEL)!)
  const clips = [textClip('words'), await buildFileClipFromPaths(paths)].map((clip) => core.library.upsertItem(clip))
  expect(await gatherClips({ ...core.services, notifySkip: vi.fn() }, clips, '\n')).toMatchObject({
    text: 'words\n\n📎 notes.txt',
  })
  expect(core.desktop.clipboard.now.html).toMatch(/words.*<img .*notes\.txt/s)
  core.stop()
})

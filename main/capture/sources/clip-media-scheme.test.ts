import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import {
  answerClipMedia,
  clipMediaUrlFor,
  localVideoPathExists,
  rememberClipMediaPath,
  setClipMediaIconHandler,
  setClipMediaPathResolver,
} from './clip-media-scheme.ts'

const folder = mkdtempSync(join(tmpdir(), 'vellumate-clip-media-'))
afterAll(() => rmSync(folder, { recursive: true }))

const text = (status: number, body: string) => ({ status, body: { bytes: Buffer.from(body) } })

it('plays the video of a clip, found in the library or fetched for it', async () => {
  const film = join(folder, 'film.mp4')
  writeFileSync(film, 'film')
  const url = clipMediaUrlFor('clip/1 ä')
  expect(url).toBe('clip-media://play/clip%2F1%20%C3%A4')
  expect(await answerClipMedia(url)).toEqual(text(404, 'not found'))
  setClipMediaPathResolver(async (id) => (id === 'in library' ? film : null))
  expect(await answerClipMedia(clipMediaUrlFor('in library'))).toEqual({ status: 200, body: { file: film } })
  rememberClipMediaPath('clip/1 ä', film)
  expect(await answerClipMedia(url)).toEqual({ status: 200, body: { file: film } })
  expect(await localVideoPathExists({ content: JSON.stringify(['/gone.mp4', film]), metadata: {} })).toBe(film)
  rmSync(film)
  expect(await answerClipMedia(url)).toEqual(text(404, 'not found'))
})

it('says what is wrong with an address', async () => {
  expect(await answerClipMedia('clip-media://play/%E0%A4%A')).toEqual(text(400, 'bad url'))
  expect(await answerClipMedia('clip-media')).toEqual(text(400, 'bad url'))
  setClipMediaPathResolver(() => {
    throw new Error('closed')
  })
  expect(await answerClipMedia('clip-media://play/x')).toEqual(text(404, 'not found'))
})

it('hands on icons so that they are nothing but pictures', async () => {
  const url = 'clip-media://icon/app?n=x'
  expect(await answerClipMedia(url)).toEqual(text(404, 'not found'))
  setClipMediaIconHandler(async () => ({ status: 200, data: Buffer.from('<svg/>'), mime: 'image/svg+xml' }))
  expect(await answerClipMedia(url)).toEqual({
    status: 200,
    headers: {
      'content-type': 'image/svg+xml',
      'cache-control': 'max-age=86400',
      'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
      'x-content-type-options': 'nosniff',
    },
    body: { bytes: Buffer.from('<svg/>') },
  })
  setClipMediaIconHandler(async () => ({ status: 400 }))
  expect(await answerClipMedia(url)).toEqual({ status: 400 })
  setClipMediaIconHandler(() => Promise.reject(new Error('broken')))
  expect(await answerClipMedia(url)).toEqual({ status: 404 })
})

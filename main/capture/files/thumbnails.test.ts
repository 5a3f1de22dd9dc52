import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, expect, it, vi } from 'vitest'
import * as crashReporting from '../../core/crash-reporting.ts'
import { dataUrlBytes, pictureSize, pngDataUrl } from '../../core/pictures.ts'
import {
  makeImageThumbnail,
  makeImageThumbnailFromNative,
  makeThumbnail,
  prepareFullResPng,
  runSerialNativeImageWork,
} from './thumbnails.ts'

vi.mock('../../core/crash-reporting.ts', { spy: true })

const folder = mkdtempSync(join(tmpdir(), 'vellumate-thumbnails-'))
afterAll(() => rmSync(folder, { recursive: true }))

const picture = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: '#336699' } })
    .png()
    .toBuffer()

const sizeOf = async (dataUrl: string | null) => pictureSize(dataUrlBytes(dataUrl!)!)

it('makes every size from one picture', async () => {
  const wide = await picture(4000, 1000)
  expect(await sizeOf(await makeImageThumbnailFromNative(wide))).toEqual({ width: 480, height: 120 })
  expect(await sizeOf(await makeThumbnail(pngDataUrl(wide)))).toEqual({ width: 512, height: 128 })
  expect(await sizeOf(await makeThumbnail(pngDataUrl(wide), 768, 80))).toEqual({ width: 768, height: 192 })
  expect(await prepareFullResPng(pngDataUrl(wide))).toMatchObject({ width: 2560, height: 640 })
  expect(await prepareFullResPng(pngDataUrl(await picture(300, 200)))).toMatchObject({ width: 300, height: 200 })
})

it('gives back a data URL that does not decode', async () => {
  const broken = 'data:image/png;base64,AAAABBBBCCCCDDDD'
  expect(await makeThumbnail(broken)).toBe(broken)
  expect(await prepareFullResPng(broken)).toBeNull()
})

it('decodes no files after repeated crashes, but copied pictures still', async () => {
  const path = join(folder, 'photo.png[page=1].png')
  writeFileSync(path, await picture(30, 20))
  expect(await sizeOf(await makeImageThumbnail(path))).toEqual({ width: 30, height: 20 })
  vi.mocked(crashReporting.isCrashSafeMode).mockReturnValue(true)
  expect(await makeImageThumbnail(path)).toBeNull()
  expect(await makeImageThumbnailFromNative(await picture(30, 20))).toMatch(/^data:image\/jpeg;base64,/)
  vi.mocked(crashReporting.isCrashSafeMode).mockRestore()
  expect(await makeImageThumbnail(join(folder, 'gone.png'))).toBeNull()
})

it('runs heavy work one by one, whether or not the work before it failed', async () => {
  const steps: string[] = []
  const first = runSerialNativeImageWork('quick_look', async () => {
    steps.push('first starts')
    await new Promise((resolve) => setTimeout(resolve, 20))
    steps.push('first ends')
    throw new Error('no picture')
  })
  const second = runSerialNativeImageWork('ffmpeg_thumb', async () => steps.push('second'))
  await expect(first).rejects.toThrow('no picture')
  await second
  expect(steps).toEqual(['first starts', 'first ends', 'second'])
})

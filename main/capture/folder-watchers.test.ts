import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import type { Tools } from '../core/processes.ts'
import {
  applyFastScreenshotCapture,
  isFastScreenshotCaptureActive,
  ScreenRecordingWatcher,
  ScreenshotWatcher,
} from './folder-watchers.ts'
import { resolveRecordingDirs, resolveScreenshotDirs } from './landing-folders.ts'

const linux: Tools = { platform: 'linux', run: async () => ({ ok: false, stdout: Buffer.alloc(0) }) }
const usualHome = process.env.HOME
let home = ''
const screenshots = () => join(home, 'Pictures/Screenshots')
const desktop = () => join(home, 'Desktop')
const recordings = () => join(home, 'Videos/Screencasts')
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

beforeEach(() => {
  home = process.env.HOME = mkdtempSync(join(tmpdir(), 'vellumate-home-'))
  for (const folder of [screenshots(), desktop(), recordings()]) mkdirSync(folder, { recursive: true })
  vi.spyOn(console, 'log').mockReturnValue()
})
afterEach(() => {
  process.env.HOME = usualHome
  rmSync(home, { recursive: true, force: true })
  vi.restoreAllMocks()
})

it('puts new screenshots on the clipboard once they are whole', async () => {
  const png = await sharp({ create: { width: 64, height: 40, channels: 3, background: 'teal' } })
    .png()
    .toBuffer()
  writeFileSync(join(screenshots(), 'there before.png'), png)
  const { clipboard, calls } = createMemoryDesktop()
  const watcher = new ScreenshotWatcher(clipboard, linux)
  const taken: string[] = []
  watcher.setOnScreenshot((path) => taken.push(path))
  await watcher.start()

  writeFileSync(join(desktop(), 'holiday.png'), png)
  writeFileSync(join(desktop(), 'Capture d\u2019e\u0301cran 1.png'), png)
  const slow = join(screenshots(), 'slow.png')
  writeFileSync(slow, png.subarray(0, -20))
  await vi.waitFor(() => expect(taken).toHaveLength(1))
  await pause(250)
  expect(taken).toEqual([join(desktop(), 'Capture d\u2019e\u0301cran 1.png')])
  writeFileSync(slow, png)
  await vi.waitFor(() => expect(taken).toContain(slow))
  expect(clipboard.now.bytes('image/png').equals(png)).toBe(true)

  watcher.setEnabled(false)
  writeFileSync(join(screenshots(), 'while off.png'), png)
  await pause(100)
  watcher.setEnabled(true)
  writeFileSync(join(screenshots(), 'last.png'), png)
  await vi.waitFor(() => expect(taken).toContain(join(screenshots(), 'last.png')))
  expect(calls.of('clipboard.write')).toHaveLength(3)
  watcher.stop()
})

it('hands on recordings that have stopped growing', async () => {
  const watcher = new ScreenRecordingWatcher(linux)
  const finished: string[] = []
  watcher.setOnRecording((path) => finished.push(path))
  await watcher.start()
  const growing = join(recordings(), 'a.webm')
  writeFileSync(join(recordings(), 'tiny.webm'), 'x')
  writeFileSync(join(desktop(), 'holiday.mp4'), Buffer.alloc(2000))
  for (let size = 2000; size < 8000; size += 1000) {
    writeFileSync(growing, Buffer.alloc(size))
    await pause(250)
  }
  expect(finished).toEqual([])
  await vi.waitFor(() => expect(finished).toEqual([growing]), 3000)
  watcher.stop()
})

it('looks where the user has told macOS to save screenshots', async () => {
  const mac = (location: string): Tools => ({
    platform: 'darwin',
    run: async () => ({ ok: true, stdout: Buffer.from(location) }),
  })
  expect((await resolveScreenshotDirs(mac('~/Desktop\n')))[0]).toEqual({ path: desktop(), dedicated: true })
  expect(await resolveScreenshotDirs(mac('~/Desktop\n'))).toHaveLength(2)
  expect((await resolveRecordingDirs(mac('~/Desktop\n')))[0]).toEqual({ path: desktop(), dedicated: false })
  expect((await resolveRecordingDirs(mac('/shots\n')))[0]).toEqual({ path: '/shots', dedicated: true })
})

it('takes the floating thumbnail of macOS away, and gives it back', async () => {
  const runs: string[] = []
  const mac: Tools = {
    platform: 'darwin',
    run: async (file, args) => {
      runs.push([file, ...args].join(' '))
      return { ok: true, stdout: Buffer.from('0\n') }
    },
  }
  await applyFastScreenshotCapture(true, mac)
  expect(runs).toEqual([
    '/usr/bin/defaults write com.apple.screencapture show-thumbnail -bool false',
    '/usr/bin/defaults write com.apple.screencapture show-floating-thumbnail -bool false',
    '/usr/bin/killall SystemUIServer',
  ])
  expect(await isFastScreenshotCaptureActive(mac)).toBe(true)
  expect(await isFastScreenshotCaptureActive(linux)).toBe(false)
})

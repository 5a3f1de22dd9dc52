import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { until } from '../../test/until.ts'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import type { Tools } from '../core/processes.ts'
import { ClipboardDatabase } from '../library/clipboard-database.ts'
import { SharedClipboard } from './clipboard/shared-clipboard.ts'
import {
  applyFastScreenshotCapture,
  isFastScreenshotCaptureActive,
  ScreenRecordingWatcher,
  ScreenshotWatcher,
  wasJustCopied,
} from './folder-watchers.ts'
import { resolveRecordingDirs, resolveScreenshotDirs } from './landing-folders.ts'

const linux: Tools = { platform: 'linux', run: async () => ({ ok: false, stdout: Buffer.alloc(0) }) }
const usual = { HOME: process.env.HOME, XDG_CONFIG_HOME: process.env.XDG_CONFIG_HOME }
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
  process.env.HOME = usual.HOME
  if (usual.XDG_CONFIG_HOME === undefined) delete process.env.XDG_CONFIG_HOME
  else process.env.XDG_CONFIG_HOME = usual.XDG_CONFIG_HOME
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
  await until(() => expect(taken).toHaveLength(1))
  await pause(250)
  expect(taken).toEqual([join(desktop(), 'Capture d\u2019e\u0301cran 1.png')])
  writeFileSync(slow, png)
  await until(() => expect(taken).toContain(slow))
  expect(clipboard.now.bytes('image/png').equals(png)).toBe(true)

  watcher.setEnabled(false)
  writeFileSync(join(screenshots(), 'while off.png'), png)
  await pause(100)
  watcher.setEnabled(true)
  writeFileSync(join(screenshots(), 'last.png'), png)
  await until(() => expect(taken).toContain(join(screenshots(), 'last.png')))
  expect(calls.of('clipboard.write')).toHaveLength(3)
  watcher.stop()
})

it('finds the first screenshot in a folder that is made for it', async () => {
  rmSync(screenshots(), { recursive: true })
  const { clipboard } = createMemoryDesktop()
  const watcher = new ScreenshotWatcher(clipboard, linux)
  const taken: string[] = []
  watcher.setOnScreenshot((path) => taken.push(path))
  await watcher.start()
  await pause(2500) // By now it looks only every ten seconds.
  mkdirSync(screenshots())
  const first = join(screenshots(), 'first.png')
  writeFileSync(
    first,
    await sharp({ create: { width: 9, height: 9, channels: 3, background: 'teal' } })
      .png()
      .toBuffer(),
  )
  await until(() => expect(taken).toEqual([first]))
  watcher.stop()
})

it('leaves out what the desktop has copied by itself, however late it is saved', async () => {
  const { clipboard } = createMemoryDesktop()
  process.env.XDG_CONFIG_HOME = join(home, '.config')
  const library = new ClipboardDatabase()
  const shared = new SharedClipboard(clipboard, linux)
  const picture = sharp({ create: { width: 600, height: 400, channels: 3, background: 'teal' } }).composite([
    { input: Buffer.from('<svg width="200" height="90"><circle cx="60" cy="40" r="30"/></svg>') },
  ])
  clipboard.copy({ image: await picture.png().toBuffer() })
  ;(await library.prepareCopy((await shared.read())!)).store()
  clipboard.copy({ text: 'copied since' })

  const watcher = new ScreenshotWatcher(clipboard, linux, (image) =>
    wasJustCopied({ clipboard: shared, library }, image),
  )
  await watcher.start()
  const saved = await picture.png({ compressionLevel: 1 }).toBuffer()
  expect(await wasJustCopied({ clipboard: shared, library }, saved)).toBe(true)
  writeFileSync(join(screenshots(), 'saved.png'), saved)
  await pause(400)
  expect(clipboard.now.text).toBe('copied since')
  watcher.stop()
  library.close()
})

it('looks where a Linux desktop has its folders, in the user’s language', async () => {
  const config = (process.env.XDG_CONFIG_HOME = join(home, '.config'))
  mkdirSync(config, { recursive: true })
  writeFileSync(
    join(config, 'user-dirs.dirs'),
    'XDG_PICTURES_DIR="$HOME/Bilder"\nXDG_DESKTOP_DIR="$HOME/Schreibtisch"\n',
  )
  mkdirSync(join(home, 'Bilder/Bildschirmfotos'), { recursive: true })
  expect(await resolveScreenshotDirs(linux)).toEqual([
    { path: join(home, 'Bilder/Screenshots'), dedicated: true },
    { path: join(home, 'Bilder/Bildschirmfotos'), dedicated: true },
    { path: join(home, 'Bilder'), dedicated: false },
    { path: join(home, 'Schreibtisch'), dedicated: false },
  ])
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
  await until(() => expect(finished).toEqual([growing]))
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

import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import { computeClipHash } from '../../core/content-hash.ts'
import type { Tools } from '../../core/processes.ts'
import { filenamesPlist } from './copied-files.ts'
import { clipImageDataUrl, compactImagesToHtml, imageClipToTempFile, imgTagsHtml } from './clip-pictures.ts'
import { SharedClipboard } from './shared-clipboard.ts'
import {
  formatItem,
  wrapClipboardHtml,
  writeFilePaths,
  writeFilePathsWithCompanion,
  writeRich,
  writeToClipboard,
  type WritableClip,
  type WriteOptions,
} from './write-clipboard.ts'

type Run = { file: string; args: readonly string[]; input?: string | Uint8Array }

function setUp(platform: NodeJS.Platform = 'linux', answer: (run: Run) => string | null = () => null) {
  const desktop = createMemoryDesktop()
  const runs: Run[] = []
  const tools: Tools = {
    platform,
    run: async (file, args, { input }) => {
      runs.push({ file, args, input })
      const stdout = answer({ file, args, input })
      return { ok: stdout !== null, stdout: Buffer.from(stdout ?? '') }
    },
  }
  const clipboard = new SharedClipboard(desktop.clipboard, tools)
  return { ...desktop, shared: clipboard, runs, now: () => desktop.clipboard.now }
}

const dataUrl = (bytes: Buffer, type = 'png') => `data:image/${type};base64,${bytes.toString('base64')}`
const square = () => sharp({ create: { width: 30, height: 30, channels: 3, background: 'teal' } })

let folder = ''
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vellumate-write-'))
  process.env.XDG_CONFIG_HOME = folder
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

describe('a clip written back', () => {
  const html = '<p>1 <b>2</b></p>'
  const cases: [WritableClip, WriteOptions, string, string][] = [
    [{ type: 'text', content: 'a', metadata: { html } }, {}, 'a', html],
    [{ type: 'code', content: 'a', metadata: { html: ' ' } }, {}, 'a', ''],
    [{ type: 'text', content: 'a', metadata: { html } }, { plainTextOnly: true }, 'a', ''],
    [{ type: 'html', content: html, metadata: { plainText: '1 2' } }, {}, '1 2', html],
    [{ type: 'html', content: html, metadata: { plainText: '' } }, { plainTextOnly: true }, '1 2', ''],
    [{ type: 'html', content: html, metadata: { plainText: 'A'.repeat(3000) } }, {}, '', html],
  ]
  it.each(cases)('%j %j has its flavours', async (clip, options, text, expectedHtml) => {
    const { shared, now } = setUp()
    expect(await writeToClipboard(shared, clip, options)).toBe(true)
    expect(now()).toMatchObject({ text, html: expectedHtml })
    expect(shared.seen).toMatchObject({ lastHashFromOwnWrite: true })
  })

  it('is a picture when it is one, whatever it was kept as', async () => {
    const { shared, now } = setUp()
    const png = await square().png().toBuffer()
    const jpeg = dataUrl(await square().jpeg().toBuffer(), 'jpeg')
    await writeToClipboard(shared, { type: 'image', content: dataUrl(png) }, { plainTextOnly: true })
    expect(now().bytes('image/png').equals(png)).toBe(true)
    for (const clip of [
      { type: 'image', content: jpeg },
      { type: 'html', content: `<img src="${jpeg}">`, metadata: { plainText: ' ' } },
    ] as const) {
      await writeToClipboard(shared, clip)
      expect(now().formats).toEqual(['image/png'])
      expect(await sharp(now().bytes('image/png')).metadata()).toMatchObject({ format: 'png', width: 30 })
    }
    const svg = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"/>')
    await writeToClipboard(shared, { type: 'image', content: dataUrl(svg, 'svg+xml') })
    expect(now()).toMatchObject({ formats: ['text/plain', 'image/svg+xml'], text: String(svg) })
  })

  it('is a text too where it was copied as one', async () => {
    const { shared, now } = setUp()
    const jpeg = await square().jpeg().toBuffer()
    const address = dataUrl(jpeg, 'jpeg')
    await writeToClipboard(shared, { type: 'image', content: address, metadata: { fromText: true } })
    expect(now()).toMatchObject({ formats: ['text/plain', 'image/png'], text: address })
    const metadata = { fromText: true, fromBase64: true }
    await writeToClipboard(shared, { type: 'image', content: address, metadata })
    expect(now().text).toBe(jpeg.toString('base64'))
  })

  it('leaves the clipboard alone when it holds nothing to write', async () => {
    const { shared, clipboard, now } = setUp()
    clipboard.copy({ text: 'a copy that capture has yet to see' })
    for (const content of ['', 'data:image/png;base64,bm9wZQ==', '/not/a/picture'])
      expect(await writeToClipboard(shared, { type: 'image', content })).toBe(false)
    await expect(writeToClipboard(shared, { type: 'file', content: 'torn [' })).rejects.toThrow()
    expect(now().text).toContain('a copy')
    expect(shared.seen.lastHash).toBe('')
  })
})

it('knows a clip for its own even when the desktop takes it too late', async () => {
  const { shared, calls } = setUp()
  calls.refuse('clipboard.write')
  const clip = { type: 'text', content: 'late' } as const
  await expect(writeToClipboard(shared, clip)).rejects.toThrow()
  expect(shared.seen).toMatchObject({ lastHash: computeClipHash('text', 'late'), lastHashFromOwnWrite: true })
})

it('leaves to capture what the user copies right behind a write', async () => {
  const { shared, calls, clipboard } = setUp()
  const goOn = calls.hold('clipboard.snapshot')
  const writing = writeToClipboard(shared, { type: 'text', content: 'ours' })
  while (calls.of('clipboard.snapshot').length === 0) await Promise.resolve()
  clipboard.copy({ text: "the user's" })
  goOn()
  await writing
  expect(shared.seen).toMatchObject({ lastHash: computeClipHash('text', 'ours'), lastSerial: null })
})

describe('HTML and text together', () => {
  it('is a document around a marked fragment', () => {
    expect(wrapClipboardHtml(' <b>a</b> ')).toBe(
      '<html><head><meta charset="utf-8"></head><body><!--StartFragment--><b>a</b><!--EndFragment--></body></html>',
    )
    expect(wrapClipboardHtml('<HTML lang="en">a')).toBe('<HTML lang="en">a')
    expect(wrapClipboardHtml('  ')).toBe('')
  })

  it('loses the text beside pictures where programs would paste that alone', async () => {
    const pictured = { text: 'a', html: 'a<img src="x">' }
    const onWindows = setUp('win32')
    await writeRich(onWindows.shared, pictured)
    expect(onWindows.now()).toMatchObject({ formats: ['text/html'], html: wrapClipboardHtml(pictured.html) })
    const { shared, now } = setUp()
    await writeRich(shared, pictured)
    expect(now().formats).toEqual(['text/plain', 'text/html'])
    await writeRich(shared, { ...pictured, text: ' ' })
    expect(now().formats).toEqual(['text/html'])
    await writeRich(shared, { text: 'a', html: '<b>a</b>' })
    expect(now().formats).toEqual(['text/plain', 'text/html'])
    await writeRich(shared, { text: 'a', html: '<b>a</b>' }, { plainTextOnly: true })
    expect(now().formats).toEqual(['text/plain'])
  })

  it('goes through the pasteboard on macOS, as rich text too', async () => {
    const { shared, now, runs } = setUp('darwin', ({ args }) => {
      const path = args.find((arg) => arg.includes('paste-rich-'))
      if (!path) return ''
      expect(readFileSync(path, 'utf8')).toContain('<b>a</b>')
      expect(statSync(path).mode & 0o77).toBe(0)
      return 'ok\n'
    })
    await writeRich(shared, { text: '-e a', html: '<b>a</b>' })
    expect(runs.find(({ input }) => input)).toMatchObject({ file: 'osascript', input: '-e a' })
    expect(now().formats).toEqual([])
  })
})

describe('files written back', () => {
  it('come in every form that Linux file managers paste', async () => {
    const { shared, now } = setUp()
    const file = join(folder, 'ä b.txt')
    writeFileSync(file, '')
    await writeToClipboard(shared, { type: 'file', content: JSON.stringify([file]), metadata: { companionHtml: 'x' } })
    const uri = `file://${folder}/%C3%A4%20b.txt`
    expect(String(now().bytes('text/uri-list'))).toBe(`${uri}\n`)
    expect(String(now().bytes('x-special/gnome-copied-files'))).toBe(`copy\n${uri}`)
    expect(now().text).toBe(file)
    expect(shared.seen.lastHashFromOwnWrite).toBe(true)
  })

  it.each([
    [{ text: 'words' }, { plainTextOnly: true }, ['/a'], 'text', 'words'],
    [{ text: 'words' }, {}, [], 'text', 'words'],
    [{}, {}, ['C:\\a.txt', ' '], 'text', 'C:\\a.txt\n '],
    [{}, {}, [], 'nothing', ''],
  ] as const)('may be text: %j %j %j', async (companion, options, paths, written, text) => {
    const { shared, now } = setUp()
    expect(await writeFilePathsWithCompanion(shared, paths, companion, options)).toBe(written)
    expect(now().text).toBe(text)
  })

  it('tell when nothing could be written', async () => {
    const { shared, calls } = setUp()
    calls.refuse('clipboard.write')
    expect(await writeFilePaths(shared, ['/a'])).toBe('nothing')
  })

  it('reach PowerShell as data', async () => {
    const paths = ["C:\\it's ‘here’; calc.exe\\ü.txt", 'C:\\b']
    const windows = setUp('win32', () => '')
    expect(await writeFilePaths(windows.shared, paths)).toBe('files')
    const [{ args, input } = { args: [] }] = windows.runs
    expect(args.join(' ')).not.toContain('calc')
    expect(Buffer.from(String(input), 'base64').toString()).toBe(paths.join('\0'))

    const without = setUp('win32')
    expect(await writeFilePaths(without.shared, ['C:\\b'])).toBe('files')
    expect(without.now().bytes('FileNameW').toString('utf16le')).toBe('C:\\b\0\0')
  })

  it('are read back on macOS, and written in the old way when some are missing', async () => {
    const { shared, now } = setUp('darwin', () => 'ok')
    expect(await writeFilePaths(shared, ['/a&b', '/c'])).toBe('files')
    expect(String(now().bytes('NSFilenamesPboardType'))).toBe(filenamesPlist(['/a&b', '/c']))
  })
})

it('cleans or drops formatting', () => {
  const content = '<p class="x"><font color="red">Fish</font> &amp; <b>chips</b></p>'
  expect(formatItem({ type: 'html', content }, 'clean')).toEqual({
    item: { type: 'html', content: '<p>Fish &amp; <b>chips</b></p>', metadata: { plainText: 'Fish & chips' } },
    text: 'Fish & chips',
  })
  expect(formatItem({ type: 'html', content }, 'plain').item).toEqual({ type: 'text', content: 'Fish & chips' })
  const letter = {
    type: 'richtext',
    content: 'If a < b\n> c',
    metadata: { html: '<p style="x">If a &lt; b</p>' },
  } as const
  expect(formatItem(letter, 'clean')).toEqual({
    item: { type: 'html', content: '<p>If a &lt; b</p>', metadata: { plainText: letter.content } },
    text: letter.content,
  })
  expect(formatItem(letter, 'plain').item).toEqual({ type: 'text', content: letter.content })
  const picture = { type: 'image', content: 'data:image/png;base64,AAAA' } as const
  expect(formatItem(picture, 'plain').item).toBe(picture)
})

describe('pasting several clips', () => {
  it('makes a picture a file, never outside its folder', async () => {
    const picture = await square().jpeg().toBuffer()
    const clip = { type: 'image', content: dataUrl(picture, 'jpeg') } as const
    const path = await imageClipToTempFile({ ...clip, id: ' .. ', metadata: { imagePath: '/etc/passwd' } })
    expect(path?.startsWith(join(folder, 'Vellumate', 'vellumate-multi', ''))).toBe(true)
    expect(readFileSync(path!).equals(picture)).toBe(true)
    expect(await imageClipToTempFile({ type: 'image', content: '', id: 'a' })).toBeNull()
  })

  it('puts pictures into HTML, small enough and escaped', async () => {
    const file = join(folder, 'big.png')
    await square().resize(2000, 10).png().toFile(file)
    const html = await compactImagesToHtml([file, join(folder, 'gone.png')])
    const jpeg = Buffer.from(/^<p><img src="data:image\/jpeg;base64,([^"]+)"><\/p>$/.exec(html)![1]!, 'base64')
    expect(await sharp(jpeg).metadata()).toMatchObject({ width: 1280, height: 6 })
    expect(imgTagsHtml(['a"><script>'])).toBe('<p><img src="a&quot;&gt;&lt;script&gt;"></p>')
  })

  it('finds the picture that stands for a clip', () => {
    const inline = dataUrl(Buffer.from('x'))
    expect(clipImageDataUrl({ type: 'url', content: 'a', metadata: { thumbnail: inline } })).toBe(inline)
  })
})

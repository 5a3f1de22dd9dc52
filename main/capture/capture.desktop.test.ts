import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { until } from '../../test/until.ts'
import type { ClipboardItem, ItemMetadata } from '../../packages/shared/clip.ts'
import type { Desktop } from '../../platform/desktop.ts'
import { OtherProgram } from '../../test/other-program.ts'
import { startTestDisplay, type TestDisplay } from '../../test/virtual-display.ts'
import { ClipboardDatabase } from '../library/clipboard-database.ts'
import { ClipboardMonitor } from './clipboard-monitor.ts'
import { SharedClipboard } from './clipboard/shared-clipboard.ts'
import { writeToClipboard } from './clipboard/write-clipboard.ts'

let display: TestDisplay
let desktop: Desktop
let database: ClipboardDatabase
let clipboard: SharedClipboard
let monitor: ClipboardMonitor
let program: OtherProgram

// Asked every few milliseconds: with the contents of all clips, large pictures among them, it would hold up the rest.
const newest = () => database.getAllItems(1)[0]
const count = () => database.countActiveItems()
const photo = async (width: number, height: number) => {
  const noise = { type: 'gaussian', mean: 120, sigma: 30 } as const
  const grain = { create: { width: width / 4, height: height / 4, channels: 3, background: '#000', noise } } as const
  return sharp(await sharp(grain).png().toBuffer())
    .resize(width, height)
    .png({ compressionLevel: 1 })
    .toBuffer()
}

beforeAll(async () => {
  display = await startTestDisplay()
  program = await OtherProgram.open()
  await program.copy({ UTF8_STRING: 'copied before the start' })
  desktop = display.createDesktop()
  await desktop.app.ready()
  database = new ClipboardDatabase()
  clipboard = new SharedClipboard(desktop.clipboard)
  monitor = new ClipboardMonitor({ database, clipboard })
  monitor.start()
})
afterAll(async () => {
  monitor?.stop()
  program?.end()
  database?.close()
  await display?.stop()
})

const SVG = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"><circle cx="20" cy="20" r="9"/></svg>'
const TABLE = '<meta charset="utf-8"><table><tr><td>Ünï</td><td>2</td></tr></table>'

type Flavours = Record<string, string | Buffer>
interface Copy {
  offered: Flavours | (() => Flavours | Promise<Flavours>)
  stored: { type: ClipboardItem['type']; content?: string; metadata?: ItemMetadata }
  /** The flavours that another program gets back, byte for byte; all when absent. */
  back?: string[]
}

const PAGE = 'https://news.example/today?page=2'
const HTML_FILE = '<!DOCTYPE html>\n<html>\n<body><p>Fish &amp; chips</p></body>\n</html>\n'
const LETTER = 'If a < b\nthen c > d'
const LETTER_HTML = '<html><body><p>If a &lt; b</p><p>then c &gt; d</p></body></html>'
const CELLS = '<html><body><table><tr><td>12</td><td>b</td></tr></table></body></html>'
const DRIVE = 'C:\\Users\\ann is where it lies'

/** What programs offer, as seen with real ones. */
const copies: Record<string, Copy> = {
  'a text editor: text': { offered: { UTF8_STRING: 'Grüße, 世界 🌍\n' }, stored: { type: 'text' } },
  'a text editor: an HTML file': { offered: { UTF8_STRING: HTML_FILE }, stored: { type: 'text', content: HTML_FILE } },
  'a terminal: a path of another system': {
    offered: { UTF8_STRING: DRIVE, HOSTNAME: 'vm' },
    stored: { type: 'text', content: DRIVE },
    back: ['UTF8_STRING'],
  },
  'a text editor: 5 MB': {
    offered: { UTF8_STRING: 'All work and no play. '.repeat(240_000) },
    stored: { type: 'text' },
  },
  'Chromium: formatted text': {
    offered: { UTF8_STRING: 'bold words', 'text/html': '<b>bold</b> words', 'chromium/x-source-url': PAGE },
    stored: { type: 'text', metadata: { sourceUrl: PAGE } },
    back: ['UTF8_STRING', 'text/html'],
  },
  'Firefox: a table': {
    offered: { 'text/html': TABLE, UTF8_STRING: 'Ünï\t2', 'text/x-moz-url-priv': Buffer.from(PAGE, 'utf16le') },
    stored: { type: 'html', metadata: { sourceUrl: PAGE } },
    back: ['UTF8_STRING', 'text/html'],
  },
  'LibreOffice Writer: a letter': {
    offered: { 'text/rtf': '{\\rtf1 If a < b}', 'text/html': LETTER_HTML, UTF8_STRING: LETTER },
    stored: { type: 'richtext', content: LETTER },
    back: ['UTF8_STRING', 'text/html'],
  },
  'LibreOffice Calc: cells': {
    offered: async () => ({ 'image/png': await photo(60, 20), 'text/html': CELLS, UTF8_STRING: '12\tb\n' }),
    stored: { type: 'html', metadata: { plainText: '12\tb\n' } },
    back: ['UTF8_STRING', 'text/html'],
  },
  'a drawing program: SVG': { offered: { 'image/svg+xml': SVG }, stored: { type: 'image', metadata: { svg: true } } },
  'an image editor: a picture': {
    offered: async () => ({ 'image/png': await photo(200, 100) }),
    stored: { type: 'image' },
  },
  'a screenshot of 3840 × 2160': {
    offered: async () => ({ 'image/png': await photo(3840, 2160) }),
    stored: { type: 'image', metadata: { width: 3840 } },
  },
  'a text editor: a picture written as text': {
    offered: async () => ({ UTF8_STRING: `data:image/png;base64,${(await photo(40, 40)).toString('base64')}` }),
    stored: { type: 'image', metadata: { fromText: true } },
  },
  'a file manager: files': {
    offered() {
      const folder = join(display.home, 'a folder')
      mkdirSync(folder)
      writeFileSync(`${folder}.txt`, 'words')
      const uris = [folder, `${folder}.txt`].map((path) => pathToFileURL(path).href)
      return {
        'x-special/gnome-copied-files': ['copy', ...uris].join('\n'),
        'text/uri-list': uris.map((uri) => `${uri}\n`).join(''),
        UTF8_STRING: `${folder}\n${folder}.txt`,
      }
    },
    stored: { type: 'file', metadata: { count: 2 } },
  },
}

it('keeps what was copied while it was off', async () => {
  await until(() => expect(newest()?.content).toBe('copied before the start'))
})

it('misses none of twenty copies within a second', async () => {
  const texts = Array.from({ length: 20 }, (_, at) => `quick copy ${at}`)
  for (const text of texts) {
    await program.copy({ UTF8_STRING: text })
    // On a busy machine nobody can read what is replaced before its turn comes.
    await Promise.all([program.fetched(), new Promise((resolve) => setTimeout(resolve, 45))])
  }
  await until(() => expect(newest()?.content).toBe(texts.at(-1)))
  expect(database.getAllItems(20).map(({ content }) => content)).toEqual(texts.toReversed())
})

it('keeps what is copied right before a paste', async () => {
  await program.copy({ UTF8_STRING: 'first' })
  await until(() => expect(newest()?.content).toBe('first'))
  for (const text of ['hasty', 'hastier', 'hastiest']) {
    await program.copy({ UTF8_STRING: text })
    await writeToClipboard(clipboard, { type: 'text', content: `pasted behind ${text}` })
    await until(() => expect(newest()?.content).toBe(text))
  }
})

it.each(Object.entries(copies))('%s is stored once and given back as it was', async (_, { offered, stored, back }) => {
  const flavours = typeof offered === 'function' ? await offered() : offered
  const before = count()
  await program.copy(flavours)
  await until(() => expect(count()).toBe(before + 1))
  await until(() => expect(newest()).toMatchObject({ ...stored, sourceApp: 'gjs' }))
  const clip = database.getItem(newest()!.id)!

  await program.copy({ UTF8_STRING: `between ${before}` })
  await until(() => expect(newest()?.content).toBe(`between ${before}`))
  const after = count()
  expect(await writeToClipboard(clipboard, clip)).toBe(true)
  for (const target of back ?? Object.keys(flavours))
    expect((await program.paste(target))?.equals(Buffer.from(flavours[target]!)), target).toBe(true)
  await new Promise((resolve) => setTimeout(resolve, 250))
  expect(count()).toBe(after)
})

it('knows the page of what is copied in a real browser', async () => {
  const page = createServer((_, response) => {
    response.setHeader('content-type', 'text/html').end('<title>News</title><p>Some <b>bold</b> words')
  }).listen(0, '127.0.0.1')
  await once(page, 'listening')
  const address = `http://127.0.0.1:${(page.address() as AddressInfo).port}/today`
  const flags = ['--no-first-run', '--disable-gpu', '--disable-sync', '--disable-background-networking']
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  const browser = display.open('chromium', ...flags, ...asRoot, `--user-data-dir=${display.home}/browser`, address)
  try {
    await until(
      async () => {
        expect(await display.run('xdotool', 'getactivewindow', 'getwindowname')).toContain('News')
        await display.run('xdotool', 'key', '--delay', '50', 'ctrl+a', 'ctrl+c')
        expect(newest()).toMatchObject({ content: 'Some bold words', metadata: { sourceUrl: address } })
      },
      60_000,
      300,
    )
  } finally {
    const ended = once(browser, 'exit')
    browser.kill()
    await ended
    page.close()
  }
})

it('keeps nothing that bears the mark of a password manager', async () => {
  await program.copy({ UTF8_STRING: 'correct horse', 'x-kde-passwordManagerHint': 'secret' })
  await until(() =>
    expect(database.listRecentlyDeletedLocal(1)).toMatchObject([{ preview: 'correct horse', sensitive: true }]),
  )
  expect(newest()).not.toMatchObject({ content: 'correct horse' })
})

it('keeps what is copied while its helper is lost, all that follows, and its own copy on the clipboard', async () => {
  const loseHelper = async () =>
    process.kill(Number(await display.run('pgrep', '-P', String(process.pid), '-x', 'vellumate')), 'SIGKILL')
  await loseHelper()
  for (const text of ['copied at once', 'copied next', 'copied last']) {
    await program.copy({ UTF8_STRING: text })
    await until(() => expect(newest()?.content).toBe(text))
  }
  expect(await writeToClipboard(clipboard, database.getAllItems(3)[2]!)).toBe(true)
  const pasted = async () => String(await program.paste('UTF8_STRING'))
  expect(await pasted()).toBe('copied at once')
  const written = clipboard.port.writtenSerial!
  await loseHelper()
  await until(() => expect(clipboard.port.writtenSerial).toBeGreaterThan(written))
  expect(await pasted()).toBe('copied at once')
})

import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { ClipboardItem } from '../../packages/shared/clip.ts'
import type { Desktop } from '../../platform/desktop.ts'
import { createLinuxDesktop } from '../../platform/linux/linux-desktop.ts'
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

const all = () => database.getAllItems()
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
  desktop = createLinuxDesktop()
  await desktop.app.ready()
  program = await OtherProgram.open()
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
const copies: [string, ClipboardItem['type'], () => Flavours | Promise<Flavours>][] = [
  ['text', 'text', () => ({ UTF8_STRING: 'Grüße, 世界 🌍\n' })],
  ['formatted text', 'text', () => ({ 'text/html': '<b>bold</b> words', UTF8_STRING: 'bold words' })],
  ['a table', 'html', () => ({ 'text/html': TABLE, UTF8_STRING: 'Ünï\t2' })],
  ['5 MB of text', 'text', () => ({ UTF8_STRING: 'All work and no play. '.repeat(240_000) })],
  ['an SVG drawing', 'image', () => ({ 'image/svg+xml': SVG })],
  ['a picture', 'image', async () => ({ 'image/png': await photo(200, 100) })],
  ['a picture of 3840 × 2160', 'image', async () => ({ 'image/png': await photo(3840, 2160) })],
  [
    'files',
    'file',
    () => {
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
  ],
]

it('misses none of twenty copies within a second', async () => {
  const texts = Array.from({ length: 20 }, (_, at) => `quick copy ${at}`)
  for (const text of texts) {
    await program.copy({ UTF8_STRING: text })
    await new Promise((resolve) => setTimeout(resolve, 45))
  }
  await vi.waitFor(() => expect(all()[0]?.content).toBe(texts.at(-1)))
  expect(
    all()
      .slice(0, 20)
      .map(({ content }) => content),
  ).toEqual(texts.toReversed())
})

it.each(copies)('stores %s from another program once, and gives it back as it was', async (_, type, make) => {
  const flavours = await make()
  const before = all().length
  await program.copy(flavours)
  await vi.waitFor(() => expect(all()).toHaveLength(before + 1), 5000)
  await vi.waitFor(() => expect(all()[0]).toMatchObject({ type, sourceApp: 'gjs' }))
  const clip = database.getItem(all()[0]!.id)!

  await program.copy({ UTF8_STRING: `between ${before}` })
  await vi.waitFor(() => expect(all()[0]?.content).toBe(`between ${before}`))
  const count = all().length
  expect(await writeToClipboard(clipboard, clip)).toBe(true)
  for (const [target, bytes] of Object.entries(flavours))
    expect((await program.paste(target))?.equals(Buffer.from(bytes)), target).toBe(true)
  await new Promise((resolve) => setTimeout(resolve, 250))
  expect(all()).toHaveLength(count)
})

it('marks what a password manager copies', async () => {
  await program.copy({ UTF8_STRING: 'correct horse', 'x-kde-passwordManagerHint': 'secret' })
  await vi.waitFor(() => expect(all()[0]).toMatchObject({ content: 'correct horse', metadata: { sensitive: true } }))
})

import { randomBytes } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import sharp from 'sharp'
import { getSettings, updateSettings } from '../main/core/settings-store.ts'
import { launch } from '../main/shell/start/start.ts'
import { programFolder } from '../platform/folders.ts'
import { createMemoryDesktop } from '../platform/memory/memory-desktop.ts'
import { freePort } from '../test/free-port.ts'
import { fillLibrary } from './written-library.ts'
import type { Figure } from './figure.ts'

const CLIPS = 100_000
/** What the search field and the list wait for after the last letter, so that they ask once for a word. */
const PAUSE_MS = 90 + 150
const CARD_PX = 280
const FRAME_MS = 1000 / 60
const SEARCHES = ['report', 'table', 'maricon', 'perstive', 'qu', 'anta', 'reportma', 'isner', 'st', 'venport']

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]!
const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** What a new program has to do in the background must not be measured. */
async function untilIdle() {
  let before = performance.eventLoopUtilization()
  for (let calm = 0; calm < 5;) {
    await wait(1000)
    calm = performance.eventLoopUtilization(before).utilization < 0.1 ? calm + 1 : 0
    before = performance.eventLoopUtilization()
  }
}

/** Each of its own kind, so that the library takes none for another's copy. */
const thumbnails = () =>
  Promise.all(
    Array.from({ length: 200 }, async () => {
      const noise = sharp(randomBytes(6 * 4 * 3), { raw: { width: 6, height: 4, channels: 3 } })
      const picture = await noise.resize(480, 320).jpeg().toBuffer()
      return `data:image/jpeg;base64,${picture.toString('base64')}`
    }),
  )

/** From the last letter typed to the frame that shows its cards, in ms. */
async function search(page: Page, text: string): Promise<number> {
  await page.getByRole('textbox', { name: 'Search clips' }).fill('')
  await wait(600)
  const shown = page.evaluate<number>('timeNextCards()')
  await page.keyboard.type(text, { delay: 60 })
  return shown
}

const scroll = (page: Page, distance: number, step: number) =>
  page.evaluate<number[]>(`scrollCards(${distance}, ${step})`)

const dropped = (frames: readonly number[]) =>
  frames.reduce((sum, frame) => sum + Math.max(0, Math.round(frame / FRAME_MS) - 1), 0)

async function measure(page: Page) {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable')
  const metrics = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return Object.fromEntries(metrics.map(({ name, value }) => [name, value])) as Record<string, number>
  }
  const memory = async () => {
    await session.send('HeapProfiler.collectGarbage')
    return (await metrics()).JSHeapUsedSize! / 2 ** 20
  }

  const times: number[] = []
  for (const text of SEARCHES) times.push((await search(page, text)) - PAUSE_MS)
  await page.getByRole('textbox', { name: 'Search clips' }).fill('')
  await wait(1000)

  const fresh = await memory()
  // As fast as a flick of two fingers: 17 cards a second.
  const first = await scroll(page, 300 * CARD_PX, CARD_PX / 3.5)
  await scroll(page, -300 * CARD_PX, CARD_PX)
  const before = await metrics()
  const second = await scroll(page, 300 * CARD_PX, CARD_PX / 3.5)
  const work = ((await metrics()).TaskDuration! - before.TaskDuration!) * 1000

  // As many cards as go by in ten minutes of reading on.
  for (let way = 0; way < 5; way++) await scroll(page, (way % 2 ? -1000 : 1000) * CARD_PX, 1.5 * CARD_PX)
  const used = await memory()
  const figures: Figure[] = [
    { name: 'last letter to new cards, after the pause', value: median(times), unit: 'ms', aim: 50 },
    { name: 'the slowest of 10 searches', value: Math.max(...times), unit: 'ms' },
    { name: 'dropped on the first way past 300 cards', value: dropped(first), unit: 'frames' },
    { name: 'dropped on the second way', value: dropped(second), unit: 'frames', aim: 0 },
    { name: 'work of the page for a frame', value: work / second.length, unit: 'ms', aim: 8 },
    {
      name: "the page's memory after 6,000 cards",
      value: used,
      unit: 'MB',
      note: `${fresh.toFixed(0)} MB before`,
    },
  ]
  return figures.map((figure) => ({ ...figure, name: `${CLIPS.toLocaleString('en')} clips: ${figure.name}` }))
}

/** The real pages in a browser on the real core, which runs here on a desktop of plain data. */
export default async function measureShelf(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'vellumate-bench-'))
  Object.assign(process.env, { HOME: folder, XDG_CONFIG_HOME: folder, VELLUMATE_RENDERER_PORT: await freePort() })
  fillLibrary(CLIPS, await thumbnails())
  updateSettings({ hasOnboarded: true })
  const desktop = createMemoryDesktop()
  await launch(desktop)
  await untilIdle()

  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: ['--no-sandbox'] })
  try {
    const page = await browser.newPage({ viewport: { width: 1536, height: 378 } })
    const window = desktop.windows.all.find(({ kind }) => kind === 'overlay')!
    await page.addInitScript(window.pageScript)
    await page.addInitScript({ path: join(programFolder(), 'bench/shelf-timing.js') })
    await page.goto(window.url)
    // The page draws its cards once it is summoned.
    desktop.shortcuts.press(getSettings().globalShortcut)
    await page.locator('.clip-card').first().waitFor()
    return await measure(page)
  } finally {
    await browser.close()
    desktop.app.quit()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

import { readFileSync } from 'node:fs'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import sharp from 'sharp'
import { ClipboardMonitor } from '../main/capture/clipboard-monitor.ts'
import { SharedClipboard } from '../main/capture/clipboard/shared-clipboard.ts'
import { ClipboardDatabase } from '../main/library/clipboard-database.ts'
import type { LinuxClipboard } from '../platform/linux/linux-clipboard.ts'
import { OtherProgram } from '../test/other-program.ts'
import { startTestDisplay } from '../test/virtual-display.ts'
import type { Figure } from './figure.ts'

const TEXT_COPIES = 40
const IDLE_MS = 60_000
const TICKS_PER_SECOND = 100

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** Processor seconds of this process and the helper that it started. */
function processorSeconds(): number {
  const children = readFileSync(`/proc/self/task/${process.pid}/children`, 'utf8').trim().split(' ')
  return [process.pid, ...children].reduce<number>((sum, pid) => {
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8')
    // The name before the last ")" may hold anything.
    const fields = status.slice(status.lastIndexOf(')') + 2).split(' ')
    const isOurs = /node|vellumate/.test(status.slice(0, status.lastIndexOf(')')))
    return isOurs ? sum + (Number(fields[11]) + Number(fields[12])) / TICKS_PER_SECOND : sum
  }, 0)
}

/** What a screen of 3840 × 2160 full of windows looks like to a compressor. */
async function screenshot(): Promise<Buffer> {
  const letters = Array.from({ length: 90 }, (_, line) => {
    const words = Array.from({ length: 60 }, (__, at) => ((line * 7919 + at * 104729) % 99991).toString(36)).join(' ')
    return `<text x="${(line % 3) * 1280 + 20}" y="${line * 23 + 30}" font-size="18" fill="#123">${words}</text>`
  })
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="3840" height="2160">
    <rect width="3840" height="2160" fill="#eef"/>${letters.join('')}</svg>`
  return sharp(Buffer.from(svg)).png().toBuffer()
}

export default async function measureCapture(): Promise<Figure[]> {
  const display = await startTestDisplay()
  const desktop = display.createDesktop()
  await desktop.app.ready()
  const program = await OtherProgram.open()
  const database = new ClipboardDatabase()
  const monitor = new ClipboardMonitor({ database, clipboard: new SharedClipboard(desktop.clipboard) })
  let stored = (_now: number) => {}
  monitor.setOnCapture(({ sourceApp }) => {
    if (!sourceApp) stored(performance.now())
  })
  monitor.start()

  const blocks = monitorEventLoopDelay({ resolution: 1 })
  blocks.enable()
  const timeCopy = async (flavours: Record<string, string | Buffer>, watchMs = 150 + Math.random() * 100) => {
    const done = new Promise<number>((resolve) => (stored = resolve))
    await program.copy(flavours)
    const copied = performance.now()
    blocks.reset() // Handing megabytes to the other program was this process's work too.
    const took = (await done) - copied
    await pause(watchMs)
    return { took, block: blocks.max / 1e6 }
  }
  await timeCopy({ UTF8_STRING: 'warm up' })
  await pause(500)

  const texts: { took: number; block: number }[] = []
  for (let at = 0; at < TEXT_COPIES; at++) texts.push(await timeCopy({ UTF8_STRING: `Copy number ${at} of a text` }))
  texts.sort((a, b) => a.took - b.took)
  const longText = await timeCopy({ UTF8_STRING: 'All work and no play. '.repeat(240_000) }, 1000)
  const png = await screenshot()
  const picture = await timeCopy({ 'image/png': png }, 1000)
  blocks.disable()

  await pause(3000)
  const before = processorSeconds()
  await pause(IDLE_MS)
  const idle = ((processorSeconds() - before) / (IDLE_MS / 1000)) * 100

  monitor.stop()
  program.end()
  // Losing its display, it would take this process for one whose user has logged out.
  ;(desktop.clipboard as LinuxClipboard).helper.endNow()
  database.close()
  await display.stop()
  return [
    { name: 'copied text stored, median', value: texts[TEXT_COPIES / 2]!.took, unit: 'ms', aim: 150 },
    { name: 'copied text stored, slowest of 40', value: texts.at(-1)!.took, unit: 'ms', aim: 150 },
    { name: '5 MB of text stored', value: longText.took, unit: 'ms' },
    { name: `screenshot of 3840 × 2160 (${(png.length / 1e6).toFixed(1)} MB) stored`, value: picture.took, unit: 'ms' },
    { name: 'longest block, texts', value: Math.max(...texts.map(({ block }) => block)), unit: 'ms', aim: 30 },
    { name: 'longest block, 5 MB of text', value: longText.block, unit: 'ms', aim: 30 },
    { name: 'longest block, screenshot', value: picture.block, unit: 'ms', aim: 30 },
    { name: 'one minute idle, of one core', value: idle, unit: '%', aim: 0.5 },
  ]
}

import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startBridge } from '../main/bridge/bridge-transport.ts'
import { loadWindow, startRendererServer, stopRendererServer } from '../main/bridge/page-server.ts'
import { freePort } from '../test/free-port.ts'
import { memoryByProcess } from '../test/process-memory.ts'
import { startTestDisplay } from '../test/virtual-display.ts'
import type { Figure } from './figure.ts'

const SHORTCUT = 'CommandOrControl+Shift+V'
/** A page about as heavy as a shelf, which tells the core when a frame of it has been drawn. */
const SCRIPT = `
for (let i = 0; i < 40; i++) document.body.insertAdjacentHTML('beforeend', '<article><h2>Clip ' + i + '</h2><p>text</p></article>')
const painted = () => requestAnimationFrame(() => requestAnimationFrame(() => vellumate.overlay.getVisible()))
document.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && painted())`
const PAGE = `<!doctype html><title>Shelf</title><style>
body { display: flex; gap: 12px; background: transparent }
article { flex: none; width: 268px; height: 220px; border-radius: 16px; background: #fffd; box-shadow: 0 4px 24px #0004 }
</style><body><script src="page.js"></script>`

const median = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1]!

async function repeat(times: number, work: () => Promise<unknown>): Promise<number> {
  const taken: number[] = []
  for (let i = 0; i < times; i++) {
    const start = performance.now()
    await work()
    taken.push(performance.now() - start)
  }
  return median(taken)
}

export default async function measure(): Promise<Figure[]> {
  const display = await startTestDisplay()
  const pages = join(display.home, 'pages')
  mkdirSync(pages)
  writeFileSync(join(pages, 'index.html'), PAGE)
  writeFileSync(join(pages, 'page.js'), SCRIPT)
  process.env.VELLUMATE_RENDERER_PORT = String(await freePort())

  const begin = performance.now()
  const desktop = display.createDesktop()
  const bridge = startBridge(desktop)
  await Promise.all([startRendererServer(pages), desktop.app.ready()])
  const bounds = { x: 144, y: 522, width: 1152, height: 378 }
  const overlay = desktop.windows.create('overlay', { bounds })
  const loaded = new Promise<void>((resolve) => overlay.once('page-loaded', resolve))
  void loadWindow(overlay)
  await loaded
  const start = performance.now() - begin

  let painted = () => {}
  bridge.handle('overlay:getVisible', () => {
    painted()
    return true
  })
  let pressedAt = 0
  desktop.shortcuts.on('pressed', () => {
    pressedAt = performance.now()
    void overlay.show()
  })
  await desktop.shortcuts.register(SHORTCUT)
  const showOnce = async () => {
    const frame = new Promise<void>((resolve) => (painted = resolve))
    await display.run('xdotool', 'key', 'ctrl+shift+v')
    await frame
    const taken = performance.now() - pressedAt
    await overlay.hide()
    return taken
  }
  const cold = await showOnce()
  const warm: number[] = []
  for (let i = 0; i < 15; i++) warm.push(await showOnce())

  let answer = ''
  bridge.handle('clipboard:resolveImage', () => answer)
  const roundTrips = (size: number, times: number) => {
    answer = 'x'.repeat(size)
    return overlay.evaluate(`(async () => {
      // The page's clock ticks in whole milliseconds: only many together can be timed.
      const start = performance.now()
      for (let i = 0; i < ${times}; i++) await vellumate.clipboard.resolveImage('1')
      return (performance.now() - start) / ${times}
    })()`) as Promise<number>
  }
  const small = await roundTrips(1024, 200)
  const large = await roundTrips(1024 * 1024, 30)

  const change = await repeat(50, () => {
    const told = new Promise((resolve) => desktop.clipboard.once('changed', resolve))
    void desktop.clipboard.write({ text: 'copied' })
    return told
  })
  const helper = Number(await display.run('pgrep', '-P', String(process.pid), '-x', 'vellumate'))
  const memory = [...memoryByProcess(helper).values()].reduce((sum, part) => sum + part)

  stopRendererServer()
  await overlay.destroy()
  await display.stop()
  return [
    { name: 'start to a loaded overlay page', value: start, unit: 'ms' },
    { name: 'shortcut to painted overlay, first', value: cold, unit: 'ms' },
    { name: 'shortcut to painted overlay, again', value: median(warm), unit: 'ms', aim: 100 },
    { name: 'bridge round trip, 1 KB', value: small, unit: 'ms', aim: 1 },
    { name: 'bridge round trip, 1 MB', value: large, unit: 'ms', aim: 15 },
    { name: 'clipboard write to its event', value: change, unit: 'ms' },
    { name: 'memory of the helper and its page', value: memory, unit: 'MB' },
  ]
}

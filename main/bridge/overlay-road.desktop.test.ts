import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { until } from '../../test/until.ts'
import type { Desktop } from '../../platform/desktop.ts'
import type { DesktopWindow } from '../../platform/windows.ts'
import { freePort } from '../../test/free-port.ts'
import { startTestDisplay, type TestDisplay } from '../../test/virtual-display.ts'
import { type Bridge, startBridge } from './bridge-transport.ts'
import { loadWindow, startRendererServer, stopRendererServer } from './page-server.ts'

const PAGE = `<!doctype html><title>Shelf</title>
<body style="background: transparent"><h1 style="background: gold">Vellumate</h1><p></p><script src="page.js"></script>`
const SCRIPT = `
const line = document.querySelector('p')
vellumate.overlay.onVisibility(async (visible) => {
  if (visible) line.textContent = (await vellumate.clipboard.get('1')).content
})
addEventListener('keydown', ({ key }) => key === 'Enter' && vellumate.clipboard.paste('1'))`

let display: TestDisplay
let desktop: Desktop
let bridge: Bridge
let overlay: DesktopWindow
const shelf = { x: 144, y: 522, width: 1152, height: 378 }

async function openOverlay(): Promise<void> {
  overlay = desktop.windows.create('overlay', { bounds: shelf })
  const loaded = new Promise<void>((resolve) => overlay.once('page-loaded', resolve))
  await loadWindow(overlay)
  await loaded
}

const activeWindow = () => display.run('xdotool', 'getactivewindow', 'getwindowname')
const line = () => overlay.evaluate('document.querySelector("p").textContent')

beforeAll(async () => {
  display = await startTestDisplay()
  const pages = join(display.home, 'pages')
  mkdirSync(pages)
  writeFileSync(join(pages, 'index.html'), PAGE)
  writeFileSync(join(pages, 'page.js'), SCRIPT)
  process.env.VELLUMATE_RENDERER_PORT = String(await freePort())
  await startRendererServer(pages)

  desktop = display.createDesktop()
  bridge = startBridge(desktop)
  await desktop.app.ready()
  await openOverlay()
})
afterAll(async () => {
  stopRendererServer()
  await display?.stop()
})

it('goes from the shortcut over the shelf to a paste in the program that was in front', async () => {
  const other = await display.openTextField()
  await until(async () => expect(await activeWindow()).toBe('Another program'))

  desktop.shortcuts.on('pressed', () => {
    void overlay.setBounds({ ...shelf, y: desktop.screen.lastLook.primary.bounds.height })
    void overlay.show()
    void overlay.setBounds(shelf)
    bridge.send(overlay, 'overlay:visibility', true)
  })
  bridge.handle('clipboard:get', (asking) => {
    expect(asking).toBe(overlay)
    return { content: 'Copied yesterday' } as never
  })
  bridge.handle('clipboard:paste', async () => {
    await desktop.clipboard.write({ text: 'Copied yesterday' })
    void overlay.yieldFocus()
    await overlay.hide()
    await display.run('xdotool', 'key', 'ctrl+v')
    return null
  })
  expect(await desktop.shortcuts.register('CommandOrControl+Shift+V')).toBe(true)

  await display.run('xdotool', 'key', 'ctrl+shift+v')
  await until(async () => expect(await line()).toBe('Copied yesterday'))
  await until(async () => expect(await activeWindow()).toBe('Vellumate'))
  expect(await display.run('xdotool', 'getactivewindow', 'getwindowgeometry')).toContain('Position: 144,522')

  await display.run('xdotool', 'key', 'Return')
  await until(() => expect(other.text()).toBe('Copied yesterday'))
  expect(await activeWindow()).toBe('Another program')
  expect(await overlay.isVisible()).toBe(false)
})

it('gives frames and foreign pages no bridge', async () => {
  const own = 'document.body.appendChild(document.createElement("iframe"))'
  expect(await overlay.evaluate(`[typeof vellumate, typeof ${own}.contentWindow.vellumate]`)).toEqual([
    'object',
    'undefined',
  ])
  // A page may not leave our address, whoever asks for it.
  await overlay.evaluate('void (location.href = "http://127.0.0.1:" + location.port + "/?elsewhere")')
  await overlay.evaluate('new Promise((done) => setTimeout(done, 100))')
  expect(await overlay.evaluate('location.hostname')).toBe('localhost')
})

it('stands again after its helper was killed', async () => {
  const told: unknown[] = []
  desktop.app.on('child-gone', ({ type, reason }) => told.push(type, reason))
  const old = overlay
  const rebuilt = new Promise<void>((resolve) => {
    old.on('page-gone', ({ reason }) => {
      told.push(reason)
      void old.destroy()
      void openOverlay().then(resolve)
    })
  })
  const pid = await display.run('pgrep', '-P', String(process.pid), 'vellumate')
  process.kill(Number(pid), 'SIGKILL')
  await rebuilt
  expect(told).toEqual(['helper', 'killed', 'crashed'])
  expect(old.isDestroyed).toBe(true)

  // The shortcut is held again without anybody asking for it.
  await until(async () => {
    await display.run('xdotool', 'key', 'ctrl+shift+v')
    expect(await line()).toBe('Copied yesterday')
  })
})

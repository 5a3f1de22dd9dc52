import { writeFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, it } from 'vitest'
import { createLinuxDesktop } from '../platform/linux/linux-desktop.ts'
import { ClipboardDatabase } from '../main/library/clipboard-database.ts'
import { ClipboardMonitor } from '../main/capture/clipboard-monitor.ts'
import { SharedClipboard } from '../main/capture/clipboard/shared-clipboard.ts'
import { writeToClipboard } from '../main/capture/clipboard/write-clipboard.ts'
import { startTestDisplay, type TestDisplay } from './virtual-display.ts'
import type { Desktop } from '../platform/desktop.ts'

let display: TestDisplay, desktop: Desktop, database: ClipboardDatabase, clipboard: SharedClipboard, monitor: ClipboardMonitor
const pause = (ms: number) => new Promise((r) => setTimeout(r, ms))
beforeAll(async () => {
  display = await startTestDisplay()
  desktop = createLinuxDesktop()
  await desktop.app.ready()
  database = new ClipboardDatabase()
  clipboard = new SharedClipboard(desktop.clipboard)
  monitor = new ClipboardMonitor({ database, clipboard })
  monitor.start()
}, 60000)
afterAll(async () => { monitor?.stop(); database?.close(); await display?.stop() })

async function flavours() {
  const s = await desktop.clipboard.snapshot()
  await desktop.clipboard.load(s, s.formats)
  return Object.fromEntries(s.formats.map((f) => [f, s.bytes(f)]))
}
async function waitWindow(name: string) {
  for (let i = 0; i < 150; i++) {
    const id = await display.run('xdotool', 'search', '--onlyvisible', '--name', name).catch(() => '')
    if (id) { const w = id.split('\n').at(-1)!; await display.run('xdotool', 'windowactivate', '--sync', w).catch(()=>{}); return w }
    await pause(200)
  }
  throw new Error('no window ' + name)
}
async function report(label: string, note = '') {
  await pause(1500)
  const before = await flavours()
  const item = database.getAllItems(1)[0]
  console.log('=====', label, note)
  console.log('formats:', Object.entries(before).map(([f, b]) => `${f}(${b.length})`).join(' '))
  if (!item) return console.log('NOTHING STORED')
  const { thumbnail, searchContext, html, ...meta } = item.metadata as any
  console.log('stored:', item.type, JSON.stringify(item.content.slice(0, 160)), 'app', item.sourceApp, 'n', database.countActiveItems())
  console.log('meta:', JSON.stringify({ url: meta.sourceUrl, title: meta.sourceWindowTitle, page: meta.pageTitle, html: html?.length, plain: meta.plainText?.slice(0, 60), paths: meta.paths, w: meta.width }))
  const clip = database.getItem(item.id)!
  await writeToClipboard(clipboard, clip)
  const after = await flavours()
  for (const [f, b] of Object.entries(after)) console.log('  back', f, b.length, before[f]?.equals(b) ? 'SAME' : before[f] ? 'DIFFERS ' + JSON.stringify(String(before[f]).slice(0,80)) + ' / ' + JSON.stringify(String(b).slice(0,80)) : 'new')
}
const key = (...k: string[]) => display.run('xdotool', 'key', '--delay', '60', ...k)

const only = process.env.ONLY
const run = (name: string, work: () => Promise<void>) => it.runIf(!only || only.split(',').includes(name))(name, work, 90000)

run('mousepad', async () => {
  const f = join(display.home, 'page.html')
  writeFileSync(f, '<!DOCTYPE html>\n<html><head><title>T</title></head>\n<body><p>Hi &amp; bye</p></body></html>\n')
  display.open('mousepad', f)
  await waitWindow('page.html')
  await pause(700)
  await key('ctrl+a', 'ctrl+c')
  await report('mousepad html source')
})
run('chromium', async () => {
  const f = join(display.home, 'p.html')
  writeFileSync(f, '<!DOCTYPE html><title>My page</title><body><h1>Head</h1><p>Some <b>bold</b> words</p><ul><li>one<li>two</ul>')
  const { createServer } = await import('node:http')
  const { readFileSync } = await import('node:fs')
  const server = createServer((_, r) => r.setHeader('content-type', 'text/html').end(readFileSync(f))).listen(0)
  const port = (server.address() as any).port
  display.open('chromium', '--no-sandbox', '--disable-gpu', '--no-first-run', '--disable-background-networking', '--disable-sync', `--user-data-dir=${display.home}/chr`, `http://localhost:${port}/a/b?q=1#x`)
  await waitWindow('My page')
  await pause(2000)
  await display.run('xdotool', 'mousemove', '700', '600', 'click', '1')
  await key('ctrl+a', 'ctrl+c')
  await report('chromium page')
  server.close()
})
run('firefox', async () => {
  const f = join(display.home, 'p.html')
  writeFileSync(f, '<!DOCTYPE html><title>My fox</title><body><h1>Head</h1><p>Some <b>bold</b> words</p>')
  const { createServer } = await import('node:http')
  const { readFileSync } = await import('node:fs')
  const server = createServer((_, r) => r.setHeader('content-type', 'text/html').end(readFileSync(f))).listen(0)
  const port = (server.address() as any).port
  mkdirSync(join(display.home, 'ff'))
  display.open('firefox-esr', '--no-remote', '--profile', join(display.home, 'ff'), `http://localhost:${port}/a/b?q=1#x`)
  await waitWindow('My fox')
  await pause(2500)
  await display.run('xdotool', 'mousemove', '700', '600', 'click', '1')
  await key('ctrl+a', 'ctrl+c')
  await report('firefox page')
  server.close()
})
run('writer', async () => {
  display.open('soffice', '--writer', '--norestore', '--nologo')
  await waitWindow('LibreOffice Writer')
  await pause(4000)
  await key('Escape')
  await display.run('xdotool', 'type', '--delay', '30', 'First line a < b > c')
  await key('Return')
  await display.run('xdotool', 'type', '--delay', '30', 'Second line')
  await key('ctrl+a', 'ctrl+c')
  await report('writer text')
})
run('calc', async () => {
  display.open('soffice', '--calc', '--norestore', '--nologo')
  await waitWindow('LibreOffice Calc')
  await pause(4000)
  await key('Escape')
  await display.run('xdotool', 'type', '--delay', '30', '12')
  await key('Tab')
  await display.run('xdotool', 'type', '--delay', '30', 'b')
  await key('Return')
  await key('ctrl+a', 'ctrl+c')
  await report('calc cells')
})
run('pcmanfm', async () => {
  const d = join(display.home, 'files')
  mkdirSync(d)
  writeFileSync(join(d, 'a b.txt'), 'x')
  writeFileSync(join(d, 'ü.txt'), 'x')
  writeFileSync(Buffer.concat([Buffer.from(join(d, 'caf')), Buffer.from([0xe9])]), 'x')
  display.open('pcmanfm', d)
  await waitWindow('files')
  await pause(1500)
  await key('ctrl+a', 'ctrl+c')
  await report('pcmanfm files')
})
run('xterm', async () => {
  display.open('xterm', '-xrm', 'XTerm*VT100.translations: #override Ctrl Shift <Key>C: copy-selection(CLIPBOARD)', '-e', 'echo "C:\\Users\\ann is the folder"; sleep 60')
  await waitWindow('echo|xterm')
  await pause(500)
  const g = await display.run('xdotool', 'getactivewindow', 'getwindowgeometry', '--shell')
  const x = Number(/X=(\d+)/.exec(g)![1]), y = Number(/Y=(\d+)/.exec(g)![1])
  await display.run('xdotool', 'mousemove', String(x + 20), String(y + 10), 'click', '--repeat', '3', '--delay', '80', '1')
  await pause(300)
  await key('ctrl+shift+c')
  await report('xterm')
})

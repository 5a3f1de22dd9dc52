import { once } from 'node:events'
import { connect } from 'node:net'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { until } from '../../test/until.ts'
import { WebSocket } from 'ws'
import type { BridgeLaunch } from '../../packages/shared/bridge-messages.ts'
import { BridgeConnection } from '../../pages/bridge/bridge-connection.ts'
import { buildBridgeObject } from '../../pages/bridge/bridge-object.ts'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import type { MemoryWindow } from '../../platform/memory/memory-windows.ts'
import { freePort } from '../../test/free-port.ts'
import { type Bridge, startBridge } from './bridge-transport.ts'
import { startRendererServer, stopRendererServer } from './page-server.ts'

const desktop = createMemoryDesktop({ info: { platform: 'win32' } })
let bridge: Bridge
let overlay: MemoryWindow
let settings: MemoryWindow

vi.mock('node:fs', async (original) => ({
  ...(await original<object>()),
  readFileSync: () => '/* the bridge script */',
}))

/** What the window's page would be launched with. */
function launchOf(window: MemoryWindow): BridgeLaunch {
  return JSON.parse(/vellumateLaunch = (.*);/.exec(window.pageScript)![1]!) as BridgeLaunch
}

/** Opens the line as a page of that origin does. */
function openPage(launch: BridgeLaunch, origin = launch.origin) {
  vi.stubGlobal(
    'WebSocket',
    class extends WebSocket {
      constructor(address: string) {
        super(address, { origin })
        // In a page nobody needs to hear of a line that could not be opened, as when the server ends meanwhile.
        this.on('error', () => {})
      }
    },
  )
  return buildBridgeObject(new BridgeConnection(launch.address), launch)
}

beforeAll(async () => {
  vi.stubEnv('VELLUMATE_RENDERER_PORT', String(await freePort()))
  await startRendererServer()
  bridge = startBridge(desktop)
  overlay = desktop.windows.create('overlay', { bounds: { x: 0, y: 0, width: 9, height: 9 } })
  settings = desktop.windows.create('settings', {
    width: 820,
    height: 600,
    minWidth: 680,
    minHeight: 460,
    title: 'Vellumate Settings',
    background: '#00000000',
    material: 'mica',
  })
})
afterAll(() => {
  stopRendererServer()
  // The pages go on trying to connect again.
  vi.stubGlobal('WebSocket', class {})
})

it('tells each page its window, and the core which page asks', async () => {
  expect(openPage(launchOf(settings)).app).toMatchObject({
    platform: 'win32',
    windowKind: 'settings',
    windowMaterial: 'mica',
  })
  const page = openPage(launchOf(overlay))
  expect(page.app).toMatchObject({ windowKind: 'overlay', windowMaterial: 'none' })

  const asked: unknown[] = []
  bridge.handle('clipboard:pasteMany', async (asking, ids, separator, paste) => {
    asked.push(asking, ids, separator, paste)
    return { ok: true, text: 'joined', count: ids.length }
  })
  const answer = await page.clipboard.pasteMany(['a', 'b'], undefined, true)
  expect(answer).toEqual({ ok: true, text: 'joined', count: 2 })
  expect(asked).toEqual([overlay, ['a', 'b'], undefined, true])
})

it('refuses with the channel and the kind of error', async () => {
  const page = openPage(launchOf(overlay))
  bridge.handle('snippets:create', () => {
    throw new Error('Trigger is required')
  })
  bridge.handle('feedback:create', async () => {
    throw new RangeError('Too long')
  })
  await expect(page.snippets.create('', '')).rejects.toThrow(
    "Error invoking remote method 'snippets:create': Error: Trigger is required",
  )
  await expect(page.feedback.create({ title: '', body: '', tags: [] })).rejects.toThrow(
    "Error invoking remote method 'feedback:create': RangeError: Too long",
  )
  await expect(page.updates.check()).rejects.toThrow("No handler registered for 'updates:check'")
})

it('brings events to one page or all, each listener on its own', async () => {
  const [first, second] = [openPage(launchOf(overlay)), openPage(launchOf(settings))]
  const heard: unknown[] = []
  const stop = first.overlay.onVisibility((visible) => heard.push(['stopped', visible]))
  first.overlay.onVisibility((visible) => heard.push(['overlay', visible]))
  second.overlay.onVisibility((visible) => heard.push(['settings', visible]))
  second.sync.onSyncSkip((skip) => heard.push(skip))
  bridge.handle('overlay:getVisible', () => true)
  await Promise.all([first.overlay.getVisible(), second.overlay.getVisible()])

  stop()
  stop()
  bridge.send(overlay, 'overlay:visibility', true)
  bridge.send(undefined, 'overlay:visibility', true)
  bridge.sendAll('overlay:visibility', false)
  bridge.sendAll('sync:skipped', 'storage full' as never)
  await until(() => expect(heard).toHaveLength(4))
  expect(heard.filter((one) => Array.isArray(one) && one[0] === 'overlay')).toEqual([
    ['overlay', true],
    ['overlay', false],
  ])
  expect(heard).toContainEqual(['settings', false])
  expect(heard).toContainEqual({ reason: 'storage full' })
})

it('brings a page that is still being loaded what was sent to it meanwhile', async () => {
  const window = desktop.windows.create('overlay', { bounds: { x: 0, y: 0, width: 9, height: 9 } })
  bridge.send(window, 'overlay:visibility', true)
  const visible = new Promise((resolve) => openPage(launchOf(window)).overlay.onVisibility(resolve))
  expect(await visible).toBe(true)
})

it('opens to nobody without the secret, from another origin or after the window is closed', async () => {
  const gone = desktop.windows.create('overlay', { bounds: { x: 0, y: 0, width: 9, height: 9 } })
  const { address, origin } = launchOf(gone)
  const opens = (url: string, from: string) =>
    new Promise<boolean>((resolve) => {
      const socket = new WebSocket(url, { origin: from })
      socket.on('open', () => resolve(true)).on('error', () => resolve(false))
    })
  expect(await opens(address, origin)).toBe(true)
  expect(await opens(address, 'http://localhost:1')).toBe(false)
  // Messages that no page sends are skipped; they once ended the program.
  const socket = new WebSocket(address, { origin })
  await new Promise((resolve) => socket.on('open', resolve))
  for (const text of ['{', 'null', '{"id":1}']) socket.send(text)
  const answer = new Promise((resolve) => socket.on('message', (text) => resolve(JSON.parse(String(text)))))
  socket.send(JSON.stringify({ id: 2, channel: 'nowhere', args: [] }))
  expect(await answer).toMatchObject({ id: 2 })
  expect(await opens(address.replace(/.$/, 'x'), origin)).toBe(false)
  expect(await opens(address.replace(/bridge.*/, ''), origin)).toBe(false)
  await gone.destroy()
  expect(await opens(address, origin)).toBe(false)
  // A window for signing in shows other people's pages.
  expect(desktop.windows.openPopup().pageScript).toBe('')
})

it('is not disturbed by those who knock and run', async () => {
  const { port, hostname } = new URL(launchOf(overlay).address)
  const request = 'GET /bridge/x HTTP/1.1\r\nhost: x\r\nconnection: upgrade\r\nupgrade: websocket\r\n\r\n'
  // An error that nobody hears fails this run.
  for (let times = 0; times < 20; times++) {
    const socket = connect(Number(port), hostname)
    await once(socket, 'connect')
    socket.write(request)
    socket.resetAndDestroy()
  }
})

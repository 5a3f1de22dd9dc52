import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest'
import { until } from '../../test/until.ts'
import { freePort } from '../../test/free-port.ts'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import { readRange, serveMediaOverHttp, mediaAddress } from './media-route.ts'
import {
  answerPath,
  loadRendererRoute,
  loadWindow,
  rendererPort,
  serverUrl,
  startRendererServer,
  stopRendererServer,
} from './page-server.ts'

const home = mkdtempSync(join(tmpdir(), 'vellumate-pages-'))
const pages = join(home, 'pages')

beforeAll(() => {
  mkdirSync(join(pages, 'assets'), { recursive: true })
  mkdirSync(join(home, 'pages-old'))
  writeFileSync(join(pages, 'index.html'), 'entry')
  writeFileSync(join(pages, 'assets/logo.png'), 'logo')
  writeFileSync(join(home, 'notes.txt'), 'private')
  writeFileSync(join(home, 'pages-old/notes.txt'), 'private')
})
afterEach(() => {
  stopRendererServer()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})
afterAll(() => rmSync(home, { recursive: true }))

it.each([
  ['/', 200, 'text/html; charset=utf-8', 'entry'],
  ['/assets/logo.png?v=3', 200, 'image/png', 'logo'],
  ['/settings/sync', 200, 'text/html; charset=utf-8', 'entry'],
  ['/assets', 200, 'text/html; charset=utf-8', 'entry'],
  ['/%E0%A4%A', 200, 'text/html; charset=utf-8', 'entry'],
  ['/../notes.txt', 403, 'text/plain', 'forbidden'],
  ['/%2e%2e/pages-old/notes.txt', 403, 'text/plain', 'forbidden'],
])('answers %s', (url, status, type, body) => {
  const answer = answerPath(pages, url)
  expect({ ...answer, body: String(answer.body) }).toEqual({ status, type, body })
})

it('has nothing to show without an entry page', () => {
  expect(answerPath(join(home, 'pages-old'), '/')).toMatchObject({ status: 404, body: 'not found' })
})

it('moves to another port when its own is taken, and loads windows from there', async () => {
  const other = createServer().listen(0, '127.0.0.1')
  await new Promise((resolve) => other.once('listening', resolve))
  const { port } = other.address() as AddressInfo
  vi.stubEnv('VELLUMATE_RENDERER_PORT', String(port))
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { windows } = createMemoryDesktop()
  const window = windows.create('overlay', { bounds: { x: 0, y: 0, width: 1, height: 1 } })

  await loadWindow(window)
  expect(window.url).toMatch(/^file:.*index\.html$/)
  await startRendererServer(pages)
  other.close()
  expect(warn.mock.calls[0]![0]).toContain(`renderer port ${port} unavailable`)
  expect(serverUrl).toMatch(/^http:\/\/localhost:\d+\/$/)
  expect(serverUrl).not.toContain(`:${port}/`)
  expect(await (await fetch(serverUrl!)).text()).toBe('entry')

  for (const route of ['settings', '/settings']) {
    await loadRendererRoute(window, route)
    expect(window.url).toBe(`${serverUrl}#/settings`)
  }
})

it('goes on serving the pages of its own version when an upgrade replaces them', async () => {
  vi.stubEnv('VELLUMATE_RENDERER_PORT', String(await freePort()))
  const installed = join(home, 'installed')
  cpSync(pages, installed, { recursive: true })
  await startRendererServer(installed)
  rmSync(join(installed, 'assets'), { recursive: true })
  writeFileSync(join(installed, 'index.html'), 'newer entry')
  const served = ['', 'assets/logo.png'].map(async (path) => (await fetch(serverUrl + path)).text())
  expect(await Promise.all(served)).toEqual(['entry', 'logo'])
})

it.each([
  ['53999', 53999],
  ['abc', 53170],
  ['0', 53170],
])('takes the port from the environment: %s', (text, port) => {
  vi.stubEnv('VELLUMATE_RENDERER_PORT', text)
  expect(rendererPort()).toBe(port)
})

it('plays media in pieces, for those who know the address', async () => {
  vi.stubEnv('VELLUMATE_RENDERER_PORT', String(await freePort()))
  await startRendererServer(pages)
  const film = join(home, 'film.mp4')
  writeFileSync(film, '0123456789')
  serveMediaOverHttp('clip-media', async ({ url }) =>
    url === 'clip-media://play/a%20b' ? { status: 200, body: { file: film } } : { status: 404 },
  )
  const url = `${mediaAddress()}play/a%20b`
  const part = await fetch(url, { headers: { range: 'bytes=2-4' } })
  expect([part.status, part.headers.get('content-type'), await part.text()]).toEqual([206, 'video/mp4', '234'])
  expect(await (await fetch(url)).text()).toBe('0123456789')
  expect((await fetch(`${mediaAddress()}play/other`)).status).toBe(404)
  expect((await fetch(`${serverUrl}media/guess/play/a%20b`)).status).toBe(403)
})

it.each([
  ['bytes=7-', { start: 7, end: 9 }],
  ['bytes=-3', { start: 7, end: 9 }],
  ['bytes=5-99', { start: 5, end: 9 }],
  ['bytes=10-', null],
  ['pages=1', undefined],
])('reads the range %s of ten bytes', (header, range) => expect(readRange(header, 10)).toEqual(range))

it('goes on serving pages while somebody fills it with idle connections', async () => {
  vi.stubEnv('VELLUMATE_RENDERER_PORT', String(await freePort()))
  await startRendererServer(pages)
  let open = 0
  const idle = Array.from({ length: 600 }, () => {
    const socket = connect(rendererPort(), '127.0.0.1', () => void open++)
    return socket.on('error', () => {}).on('close', () => void open--)
  })
  await until(() => expect(open).toBe(256))
  expect(await (await fetch(serverUrl!)).text()).toBe('entry')
  for (const socket of idle) socket.destroy()
})

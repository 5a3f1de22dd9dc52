import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import type { Tools } from '../../core/processes.ts'
import { readMacBundleIconPng, renderMacIconViaJxa } from './app-icons-mac.ts'
import type { Icon } from './favicons.ts'
import {
  appIconCacheKey,
  handleIconRequest,
  SourceIconStore,
  type SourceIconStoreOptions,
} from './source-icon-store.ts'

const folder = mkdtempSync(join(tmpdir(), 'vellumate-source-icons-'))
afterAll(() => rmSync(folder, { recursive: true }))

const MINUTE = 60_000
const PNG = Buffer.from('\x89PNG and more', 'latin1')
const icon = (text: string, mime = 'image/png'): Icon => ({ data: Buffer.from(text), mime })

let stores = 0
/** A store of an imaginary system, whose clock the test turns. */
function newStore(options: Partial<SourceIconStoreOptions> = {}) {
  const cacheDir = options.cacheDir ?? join(folder, `store${stores++}`)
  const clock = { ahead: 0 }
  const store = new SourceIconStore({ platform: 'linux', now: () => Date.now() + clock.ahead, ...options, cacheDir })
  const files = (kind: string) => readdirSync(join(cacheDir, kind)).toSorted()
  return { store, clock, cacheDir, files }
}

it('finds an icon once for all who ask, in this run and the next', async () => {
  const findLinuxIcon = vi.fn(async () => icon('editor', 'image/svg+xml'))
  const { store, cacheDir, files } = newStore({ findLinuxIcon })
  const app = { appName: 'Editor', appPath: '/usr/bin/editor' }
  const answers = await Promise.all([store.appIcon(app), store.appIcon({ ...app, appName: ' EDITOR ' })])
  expect(answers).toEqual([icon('editor', 'image/svg+xml'), icon('editor', 'image/svg+xml')])
  expect(await newStore({ cacheDir, findLinuxIcon }).store.appIcon(app)).toEqual(answers[0])
  expect(findLinuxIcon).toHaveBeenCalledExactlyOnceWith('Editor', '/usr/bin/editor')
  expect(files('apps')).toEqual([expect.stringMatching(/^n-[0-9a-f]{20}\.svg$/)])
})

it('looks for four icons at a time', async () => {
  let running = 0
  let most = 0
  const fetchSiteIcon = async () => {
    most = Math.max(most, ++running)
    await new Promise((resolve) => setTimeout(resolve, 10))
    running--
    return null
  }
  const { store } = newStore({ fetchSiteIcon })
  await Promise.all(Array.from('abcdef', (letter) => store.siteIcon(`${letter}.example.com`)))
  expect([running, most]).toEqual([0, 4])
})

it('believes for a day that a site has no icon, also after a restart', async () => {
  const fetchSiteIcon = vi.fn(async () => icon('bitmap', 'image/bmp'))
  const { store, clock, cacheDir, files } = newStore({ fetchSiteIcon })
  expect(await store.siteIcon('Example.com')).toBeNull()
  expect(files('sites')).toEqual(['example.com.none'])
  clock.ahead = 61 * MINUTE
  expect(await store.siteIcon('example.com')).toBeNull()
  const next = newStore({ cacheDir, fetchSiteIcon })
  await next.store.siteIcon('example.com')
  expect(fetchSiteIcon).toHaveBeenCalledTimes(1)
  clock.ahead = 25 * 60 * MINUTE
  await store.siteIcon('example.com')
  expect(fetchSiteIcon).toHaveBeenCalledTimes(2)
  expect(await store.siteIcon('printer.local')).toBeNull()
  expect(fetchSiteIcon).toHaveBeenCalledTimes(2)
})

it('asks again for a missing application after ten minutes', async () => {
  const findLinuxIcon = vi.fn(async () => null)
  const { store, clock, files } = newStore({ findLinuxIcon })
  await store.appIcon({ appName: 'new' })
  clock.ahead = 9 * MINUTE
  await store.appIcon({ appName: 'new' })
  expect(findLinuxIcon).toHaveBeenCalledTimes(1)
  clock.ahead = 10 * MINUTE
  await store.appIcon({ appName: 'new' })
  expect(findLinuxIcon).toHaveBeenCalledTimes(2)
  expect(files('apps')).toEqual([])
})

it('serves an old icon while there is no newer one', async () => {
  const fetchSiteIcon = vi.fn<() => Promise<Icon | null>>()
  const { store, cacheDir, files } = newStore({ fetchSiteIcon })
  mkdirSync(join(cacheDir, 'sites'), { recursive: true })
  const path = join(cacheDir, 'sites', 'example.co.png')
  const old = new Date(Date.now() - 15 * 24 * 60 * MINUTE)
  for (const file of [path, join(cacheDir, 'sites', 'example.com.png')]) writeFileSync(file, file)
  utimesSync(path, old, old)
  fetchSiteIcon.mockRejectedValueOnce(new Error('offline'))
  expect(await store.siteIcon('example.co')).toEqual(icon(path))
  expect(files('sites')).toEqual(['example.co.png', 'example.com.png'])
  fetchSiteIcon.mockResolvedValueOnce(icon('new', 'image/gif'))
  expect(await newStore({ cacheDir, fetchSiteIcon }).store.siteIcon('example.co')).toEqual(icon('new', 'image/gif'))
  expect(files('sites')).toEqual(['example.co.gif', 'example.com.png'])
})

it('forgets the icon stored first when it holds 400', async () => {
  const fetchSiteIcon = vi.fn(async (domain: string) => icon(domain))
  const { store, cacheDir } = newStore({ fetchSiteIcon })
  for (let site = 0; site <= 400; site++) await store.siteIcon(`s${site}.example.com`)
  rmSync(cacheDir, { recursive: true })
  await store.siteIcon('s1.example.com')
  expect(fetchSiteIcon).toHaveBeenCalledTimes(401)
  await store.siteIcon('s0.example.com')
  expect(fetchSiteIcon).toHaveBeenCalledTimes(402)
})

it('names icons by bundle id, then name, then path', () => {
  const none = { bundleId: '', appName: '', appPath: '' }
  expect(appIconCacheKey({ ...none, bundleId: 'Com.Example.App', appName: 'x' })).toBe('b-com.example.app')
  expect(appIconCacheKey({ ...none, bundleId: 'no bundle', appName: 'X' })).toMatch(/^n-[0-9a-f]{20}$/)
  const path = appIconCacheKey({ ...none, appPath: '/A' })
  expect(path).toMatch(/^p-[0-9a-f]{20}$/)
  expect(appIconCacheKey({ ...none, appPath: '/a' })).not.toBe(path)
})

it('ignores fields that no system gives', async () => {
  const findLinuxIcon = vi.fn(async () => null)
  const { store } = newStore({ findLinuxIcon })
  expect(await store.appIcon({ appName: 'x'.repeat(513), appPath: '/a\nb' })).toBeNull()
  expect(findLinuxIcon).not.toHaveBeenCalled()
})

it('asks Windows only about programs that are there', async () => {
  const getFileIcon = vi.fn(async () => PNG)
  const { store } = newStore({ platform: 'win32', getFileIcon })
  const program = join(folder, 'Editor.EXE')
  writeFileSync(program, '')
  expect(await store.appIcon({ appPath: program })).toEqual({ data: PNG, mime: 'image/png' })
  for (const appPath of ['Editor.exe', join(folder, 'gone.exe'), folder])
    expect(await store.appIcon({ appPath })).toBeNull()
  expect(getFileIcon).toHaveBeenCalledTimes(1)
})

it('draws macOS icons, or takes them from the bundle', async () => {
  const bundle = join(folder, 'Editor.app')
  mkdirSync(bundle)
  const calls: string[][] = []
  const answers: Record<string, (args: readonly string[]) => string> = {
    osascript: (args) => (args[5] === 'com.example.drawn' ? (writeFileSync(args[7]!, PNG), bundle) : ''),
    plutil: () => JSON.stringify({ CFBundleIconFile: 'AppIcon' }),
    sips: (args) => (writeFileSync(args.at(-1)!, PNG), ''),
  }
  const tools: Tools = {
    platform: 'darwin',
    run: async (file, args) => {
      calls.push([file, ...args])
      return { ok: true, stdout: Buffer.from(answers[file]!(args)) }
    },
  }
  const { store } = newStore({
    platform: 'darwin',
    renderMacIcon: (request) => renderMacIconViaJxa(request, tools),
    readMacBundleIcon: (path) => readMacBundleIconPng(path, 128, tools),
  })
  const found = { data: PNG, mime: 'image/png' }
  expect(await store.appIcon({ bundleId: 'com.example.drawn' })).toEqual(found)
  const output = calls[0]![8]!
  expect(existsSync(output)).toBe(false)
  expect(calls[0]!.slice(5)).toEqual(['', 'com.example.drawn', '', output, '128'])
  expect(await store.appIcon({ appPath: `${bundle}/Contents/MacOS/Editor` })).toEqual(found)
  expect(calls.at(-1)!.slice(0, 7)).toEqual([
    'sips',
    '-s',
    'format',
    'png',
    '-Z',
    '128',
    join(bundle, 'Contents/Resources/AppIcon.icns'),
  ])
  expect(existsSync(calls.at(-1)!.at(-1)!)).toBe(false)
  expect(await store.appIcon({ appPath: '/Applications/Gone.app' })).toBeNull()
})

it('answers the icon addresses of the pages', async () => {
  const store = { appIcon: vi.fn(async () => icon('app')), siteIcon: vi.fn(async () => null) }
  const ask = (address: string) => handleIconRequest(store, new URL(`clip-media://icon/${address}`))
  expect(await ask('app?b=com.example&n=My+App')).toEqual({ status: 200, ...icon('app') })
  expect(store.appIcon).toHaveBeenCalledWith({ bundleId: 'com.example', appPath: null, appName: 'My App' })
  expect(await ask('site?d=example.com')).toEqual({ status: 404 })
  expect(await ask('other')).toEqual({ status: 400 })
})

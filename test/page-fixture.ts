import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium, type Browser } from 'playwright-core'
import { build } from 'vite'
import { BRIDGE_MEMBERS, type EventPayloads } from '../packages/shared/bridge-members.ts'
import type { AppConstants, WindowKind } from '../packages/shared/vellumate-api.ts'
import { APP_CONSTANTS, installBridge, PageCore, type CoreOptions } from './page-core.ts'

const root = fileURLToPath(new URL('..', import.meta.url))
const TYPES: Partial<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.woff2': 'font/woff2',
}

/** Every site has this icon; applications have none and show their letters. */
const SITE_ICON =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 32 32"><path d="M4 4h24v24H4z" fill="#111"/><circle cx="16" cy="16" r="7" fill="#f55"/></svg>'

interface PageOptions extends CoreOptions {
  windowKind?: WindowKind
  platform?: string
  /** What the core tells the page of itself, where it differs from a program with accounts. */
  app?: Partial<AppConstants>
  /** The window's size: the horizontal shelf on a full-HD screen unless told otherwise. */
  size?: { width: number; height: number }
  route?: string
  /** What lies behind the see-through window. */
  desktop?: string
  colorScheme?: 'light' | 'dark'
  reducedMotion?: 'reduce' | 'no-preference'
}

/** The built pages, in memory. */
async function buildPages() {
  const built = await build({
    root: `${root}/pages`,
    configFile: `${root}/vite.config.ts`,
    logLevel: 'error',
    build: { write: false, minify: false },
  })
  const files = new Map<string, string | Uint8Array>()
  for (const result of Array.isArray(built) ? built : [built]) {
    if (!('output' in result)) continue
    for (const file of result.output) files.set(`/${file.fileName}`, file.type === 'chunk' ? file.code : file.source)
  }
  return files
}

/**
 * Pages in Debian's Chromium without a core: builds them once, then opens as many as wanted.
 * Call `close` at the end.
 */
export async function startPages() {
  const files = await buildPages()
  const server = createServer((request, response) => {
    const path = request.url!.split('?')[0]!.replace(/^\/$/, '/index.html')
    const body = files.get(path)
    response.writeHead(body === undefined ? 404 : 200, { 'content-type': TYPES[extname(path)] ?? 'text/plain' })
    response.end(body)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const browser: Browser = await chromium.launch({
    executablePath: '/usr/bin/chromium',
    args: ['--no-sandbox', '--font-render-hinting=none'],
  })

  /**
   * A page that one test after another uses: a new one takes the browser more than a second of a processor. What its
   * opening at the moment wants stands in `current`, and, for the scripts inside, in the address.
   */
  async function createPage() {
    const context = await browser.newContext()
    const page = await context.newPage()
    const current = { core: new PageCore(), problems: [] as string[] }
    page.on('pageerror', (error) => current.problems.push(String(error)))
    page.on('console', (message) => {
      // A missing icon is an answer like any other.
      const isIcon = message.location().url.startsWith('clip-media:')
      if (message.type() === 'error' && !isIcon) current.problems.push(message.text())
    })
    await page.route(/^clip-media:/, (route) =>
      route.fulfill(
        route.request().url().includes('icon/site')
          ? { contentType: 'image/svg+xml', body: SITE_ICON }
          : { status: 404, body: '' },
      ),
    )
    await page.exposeFunction('askCore', (channel: string, args: unknown[]) => current.core.reply(channel, args))
    const app = `JSON.parse(decodeURIComponent(location.search.slice(1)) || '{}')`
    await page.addInitScript(`(${installBridge})({ members: ${JSON.stringify(BRIDGE_MEMBERS)}, app: ${app} })`)
    return { page, current, context }
  }
  const idle: Awaited<ReturnType<typeof createPage>>[] = []

  async function open(options: PageOptions = {}) {
    const core = new PageCore(options)
    const problems: string[] = []
    const opened = idle.pop() ?? (await createPage())
    const { page } = opened
    Object.assign(opened.current, { core, problems })
    await page.setViewportSize(options.size ?? { width: 1536, height: 378 })
    const { colorScheme = 'light', reducedMotion = 'no-preference' } = options
    await page.emulateMedia({ colorScheme, reducedMotion })
    const app = {
      ...APP_CONSTANTS,
      platform: options.platform ?? 'linux',
      windowKind: options.windowKind ?? 'overlay',
      ...options.app,
    }
    await page.goto(`${address}?${encodeURIComponent(JSON.stringify(app))}#${options.route ?? '/'}`)
    if (options.desktop) await page.addStyleTag({ content: `html { background: ${options.desktop} !important }` })
    /** Sends an event of the core to the page. */
    const push = <Channel extends keyof EventPayloads>(channel: Channel, payload?: EventPayloads[Channel]) =>
      page.evaluate(
        ([name, data]) => (globalThis as unknown as { pushEvent: (...args: unknown[]) => void }).pushEvent(name, data),
        [channel, payload] as const,
      )
    async function close() {
      // A clock that a test has set stays with its page.
      const isAsNew = await page.evaluate<boolean>(
        "localStorage.clear(), sessionStorage.clear(), !('__pwClock' in globalThis)",
      )
      if (!isAsNew) return opened.context.close()
      await page.goto('about:blank')
      await page.mouse.move(-1, -1)
      idle.push(opened)
    }
    return { page, core, push, problems, close }
  }

  return {
    open,
    async close() {
      await browser.close()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}

import { chromium, type Browser } from 'playwright-core'
import { inject } from 'vitest'
import { BRIDGE_MEMBERS, type EventPayloads } from '../packages/shared/bridge-members.ts'
import type { AppConstants, WindowKind } from '../packages/shared/vellumate-api.ts'
import { APP_CONSTANTS, installBridge, PageCore, type CoreOptions } from './page-core.ts'

declare module 'vitest' {
  interface ProvidedContext {
    /** Where `serve-pages.ts` serves the built pages. */
    pagesAddress: string
  }
}

/** For what hangs, never for what is slow. */
const LIMIT_MS = 120_000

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

/**
 * Pages in Debian's Chromium without a core: opens as many as wanted.
 * Call `close` at the end.
 */
export async function startPages() {
  const address = inject('pagesAddress')
  const browser: Browser = await chromium.launch({
    executablePath: '/usr/bin/chromium',
    args: ['--no-sandbox', '--font-render-hinting=none'],
    timeout: LIMIT_MS,
  })

  /**
   * A page that one test after another uses: a new one takes the browser more than a second of a processor. What its
   * opening at the moment wants stands in `current`, and, for the scripts inside, in the address.
   */
  async function createPage() {
    const context = await browser.newContext()
    context.setDefaultTimeout(LIMIT_MS)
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
    const answer = await page.goto(`${address}?${encodeURIComponent(JSON.stringify(app))}#${options.route ?? '/'}`)
    if (!answer?.ok()) throw new Error(`The pages could not be built: ${await answer?.text()}`)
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
    close: () => browser.close(),
  }
}

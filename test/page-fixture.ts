import { createServer } from 'node:http'
import { extname } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium, type Browser, type Page } from 'playwright-core'
import { build, type Plugin } from 'vite'
import { DEFAULT_SETTINGS, type AppSettings } from '../packages/shared/app-settings.ts'
import { BRIDGE_MEMBERS, type EventPayloads, type RequestChannels } from '../packages/shared/bridge-members.ts'
import type { ClipboardListItem } from '../packages/shared/clip.ts'
import type { Collection } from '../packages/shared/search-filters.ts'
import { SIGNED_OUT_STATE } from '../packages/shared/sync-records.ts'
import type { WindowKind } from '../packages/shared/vellumate-api.ts'
import { SAMPLE_COLLECTIONS, sampleClips } from './sample-library.ts'

const root = fileURLToPath(new URL('..', import.meta.url))
const TYPES: Partial<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.woff2': 'font/woff2',
}

type Answers = {
  [Channel in keyof RequestChannels]: (
    ...args: Parameters<RequestChannels[Channel]>
  ) => Awaited<ReturnType<RequestChannels[Channel]>> | ReturnType<RequestChannels[Channel]>
}

/** A core of plain data behind the bridge of a page: change `clips`, `settings` or `answers` and the page sees it. */
export class PageCore {
  clips: ClipboardListItem[]
  settings: AppSettings
  collections: Collection[]
  /** Every request and message of the page, in order. */
  readonly calls: { channel: string; args: unknown[] }[] = []
  answers: Partial<Answers>

  constructor(options: PageOptions) {
    this.clips = options.clips ?? sampleClips()
    this.settings = { ...DEFAULT_SETTINGS, hasOnboarded: true, ...options.settings }
    this.collections = options.collections ?? SAMPLE_COLLECTIONS
    this.answers = options.answers ?? {}
  }

  private clip = (id: string) => this.clips.find((clip) => clip.id === id) ?? null

  private bump = (id: string) => {
    const clip = this.clip(id)
    if (!clip) return null
    const now = Date.now()
    const bumped = { ...clip, updatedAt: now, metadata: { ...clip.metadata, contentEventAt: now } }
    this.clips = [bumped, ...this.clips.filter((one) => one !== clip)]
    return bumped
  }

  private change = (id: string, patch: (clip: ClipboardListItem) => Partial<ClipboardListItem>) => {
    this.clips = this.clips.map((clip) => (clip.id === id ? { ...clip, ...patch(clip) } : clip))
    return this.clip(id)
  }

  private readonly defaults: Partial<Answers> = {
    'settings:get': () => this.settings,
    'settings:update': (patch) => (this.settings = { ...this.settings, ...patch }),
    'settings:openWindow': () => true,
    'clipboard:search': ({ query, kind, collectionId }, limit = 50, offset = 0) => {
      const words = query.toLowerCase().split(/\s+/).filter(Boolean)
      const found = this.clips.filter((clip) => {
        const text = `${clip.title} ${clip.preview} ${clip.sourceApp}`.toLowerCase()
        if (collectionId === 'pinned' && !clip.isPinned) return false
        if (collectionId === 'favorites' && !clip.isFavorite) return false
        if (collectionId && !['all', 'pinned', 'favorites'].includes(collectionId)) {
          if (!clip.collectionIds.includes(collectionId)) return false
        }
        return (!kind || clip.metadata.provenance?.kind === kind) && words.every((word) => text.includes(word))
      })
      return found.slice(offset, offset + limit)
    },
    'clipboard:get': (id) => this.clip(id),
    'clipboard:getCurrent': () => this.clips[0]?.id ?? null,
    'clipboard:paste': this.bump,
    'clipboard:pastePlain': this.bump,
    'clipboard:copy': this.bump,
    'clipboard:copyPlain': this.bump,
    'clipboard:pasteMany': (ids) => ({ ok: true, text: '', count: ids.length }),
    'clipboard:togglePin': (id) => this.change(id, ({ isPinned }) => ({ isPinned: !isPinned })),
    'clipboard:toggleFavorite': (id) => this.change(id, ({ isFavorite }) => ({ isFavorite: !isFavorite })),
    'clipboard:deleteMany': (ids) => {
      this.clips = this.clips.filter((clip) => !ids.includes(clip.id))
      return true
    },
    'clipboard:quickLook': () => ({ ok: true }),
    'clipboard:countActive': () => this.clips.length,
    'clipboard:devices': () => [],
    'collections:list': () => this.collections,
    'snippets:expand': () => ({ ok: false, error: 'No snippet' }),
    'snippets:list': () => [],
    'overlay:getVisible': () => true,
    'sync:getState': () => SIGNED_OUT_STATE,
    'queue:get': () => ({ ids: [], position: 0, total: 0, canUndo: false }),
    'launch:getConfig': () => ({ waitlistMode: false, mobileWaitlistMode: true, affiliatesEnabled: false }),
    'ai:lastError': () => null,
  }

  async answer(channel: string, args: unknown[]): Promise<unknown> {
    this.calls.push({ channel, args })
    const handler = { ...this.defaults, ...this.answers }[channel as keyof Answers] as
      ((...args: unknown[]) => unknown) | undefined
    return handler?.(...args)
  }

  /** The arguments of each call on a channel so far. */
  callsOf = (channel: string) => this.calls.filter((call) => call.channel === channel).map((call) => call.args)
}

interface PageOptions {
  windowKind?: WindowKind
  platform?: string
  /** The window's size: the horizontal shelf on a full-HD screen unless told otherwise. */
  size?: { width: number; height: number }
  route?: string
  clips?: ClipboardListItem[]
  collections?: Collection[]
  settings?: Partial<AppSettings>
  answers?: Partial<Answers>
  /** What lies behind the see-through window. */
  desktop?: string
  colorScheme?: 'light' | 'dark'
  reducedMotion?: 'reduce' | 'no-preference'
}

/** Runs in the page before its own scripts: the bridge object, answered by the test's process. */
function installBridge({ members, app }: { members: typeof BRIDGE_MEMBERS; app: object }) {
  interface PageGlobals {
    askCore: (channel: string, args: unknown[]) => Promise<{ value?: unknown; error?: string }>
    pushEvent: (channel: string, payload: unknown) => void
    vellumate: Record<string, unknown>
  }
  const page = globalThis as unknown as PageGlobals
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  page.pushEvent = (channel, payload) => listeners.get(channel)?.forEach((listener) => listener(payload))
  const make = ({ kind, channel }: { kind: string; channel: string }) => {
    if (kind === 'hear') {
      return (listener: (payload: unknown) => void) => {
        const own = (payload: unknown) => listener(payload)
        listeners.set(channel, (listeners.get(channel) ?? new Set()).add(own))
        return () => listeners.get(channel)?.delete(own)
      }
    }
    return async (...args: unknown[]) => {
      const { value, error } = await page.askCore(channel, args)
      if (error !== undefined) throw new Error(`Error invoking remote method '${channel}': Error: ${error}`)
      return value
    }
  }
  const spaces = Object.entries(members).map(([space, all]) => [
    space,
    Object.fromEntries(Object.entries(all).map(([name, member]) => [name, make(member)])),
  ])
  const { 'team.board': board, 'team.boards': boards, ...bridge } = Object.fromEntries(spaces)
  page.vellumate = { ...bridge, app: { ...bridge.app, ...app }, team: { ...bridge.team, board, boards } }
}

/** The built pages, in memory. */
async function buildPages(plugins: Plugin[]) {
  const built = await build({
    root: `${root}/pages`,
    configFile: `${root}/vite.config.ts`,
    logLevel: 'error',
    plugins,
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
export async function startPages({ plugins = [] }: { plugins?: Plugin[] } = {}) {
  const files = await buildPages(plugins)
  const server = createServer((request, response) => {
    const path = request.url === '/' ? '/index.html' : (request.url ?? '').split('?')[0]!
    const body = files.get(path)
    response.writeHead(body === undefined ? 404 : 200, { 'content-type': TYPES[extname(path)] ?? 'text/plain' })
    response.end(body)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const address = server.address()
  const port = typeof address === 'object' ? address?.port : 0
  const browser: Browser = await chromium.launch({
    executablePath: '/usr/bin/chromium',
    args: ['--no-sandbox', '--font-render-hinting=none'],
  })

  async function open(options: PageOptions = {}) {
    const core = new PageCore(options)
    const context = await browser.newContext({
      viewport: options.size ?? { width: 1536, height: 378 },
      colorScheme: options.colorScheme,
      reducedMotion: options.reducedMotion,
    })
    const page: Page = await context.newPage()
    const problems: string[] = []
    page.on('pageerror', (error) => problems.push(String(error)))
    page.on('console', (message) => {
      if (message.type() === 'error') problems.push(message.text())
    })
    await page.exposeFunction('askCore', async (channel: string, args: unknown[]) => {
      try {
        return { value: await core.answer(channel, args) }
      } catch (error) {
        return { error: error instanceof Error ? error.message : String(error) }
      }
    })
    const app = {
      platform: options.platform ?? 'linux',
      windowKind: options.windowKind ?? 'overlay',
      windowMaterial: 'none',
    }
    await page.addInitScript(installBridge, { members: BRIDGE_MEMBERS, app })
    await page.goto(`http://127.0.0.1:${port}/#${options.route ?? '/'}`)
    if (options.desktop) await page.addStyleTag({ content: `html { background: ${options.desktop} !important }` })
    /** Sends an event of the core to the page. */
    const push = <Channel extends keyof EventPayloads>(channel: Channel, payload?: EventPayloads[Channel]) =>
      page.evaluate(
        ([name, data]) => (globalThis as unknown as { pushEvent: (...args: unknown[]) => void }).pushEvent(name, data),
        [channel, payload] as const,
      )
    return { page, core, push, problems, close: () => context.close() }
  }

  return {
    open,
    async close() {
      await browser.close()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}

import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readFile, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { extname, isAbsolute, join, win32 } from 'node:path'
import { normalizeSiteDomain } from '../../../packages/shared/source-identity.ts'
import { findLinuxDesktopIcon } from './app-icons-linux.ts'
import { ICON_PX, readMacBundleIconPng, renderMacIconViaJxa } from './app-icons-mac.ts'
import type { Icon } from './favicons.ts'
import { resolveMacAppBundlePath } from './foreground-mac.ts'
import { EXT_BY_MIME, MIME_BY_EXT } from './icon-types.ts'
import { Limiter } from '../../core/limiter.ts'
import { makeWhole } from '../../core/whole-files.ts'

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS
const MEM_LIMIT = 400
const MAX_RESOLUTIONS = 4
/** Longer fields come from no system. */
const MAX_FIELD = 512
const MISS_EXTENSION = '.none'

/** How long icons and misses of a kind are believed. */
interface IconKind {
  name: 'app' | 'site'
  folder: string
  diskTtl: number
  missMemTtl: number
  /** 0: misses are not kept on disk, since an application may be installed at any time. */
  missDiskTtl: number
}

const APPS: IconKind = { name: 'app', folder: 'apps', diskTtl: 14 * DAY_MS, missMemTtl: 10 * MINUTE_MS, missDiskTtl: 0 }
const SITES: IconKind = {
  name: 'site',
  folder: 'sites',
  diskTtl: 14 * DAY_MS,
  missMemTtl: 60 * MINUTE_MS,
  missDiskTtl: DAY_MS,
}

interface AppIconRequest {
  bundleId?: string | null
  appPath?: string | null
  appName?: string | null
}

interface IconResolvers {
  renderMacIcon?: typeof renderMacIconViaJxa
  readMacBundleIcon?: typeof readMacBundleIconPng
  /** Windows: PNG bytes of a file's large icon. */
  getFileIcon?: (path: string) => Promise<Uint8Array | null | undefined>
  findLinuxIcon?: typeof findLinuxDesktopIcon
  fetchSiteIcon?: (domain: string) => Promise<Icon | null>
}

export interface SourceIconStoreOptions extends IconResolvers {
  cacheDir: string
  platform?: NodeJS.Platform
  now?: () => number
}

const shortSha1 = (text: string, digits: number) =>
  createHash('sha1').update(text, 'utf8').digest('hex').slice(0, digits)

function clean(field: string | null | undefined): string {
  const text = typeof field === 'string' ? field.trim() : ''
  return text.length <= MAX_FIELD && !/[\0\r\n]/.test(text) ? text : ''
}

/** The name under which an application's icon is kept; null when nothing is known of it. Fields come cleaned. */
export function appIconCacheKey({ bundleId, appName, appPath }: Record<keyof AppIconRequest, string>): string | null {
  if (/^[\w.-]+$/.test(bundleId)) return `b-${bundleId.toLowerCase()}`
  if (appName) return `n-${shortSha1(appName.toLowerCase(), 20)}`
  return appPath ? `p-${shortSha1(appPath, 20)}` : null
}

/** Only the key and an exact ending: "example.co" must not find the files of "example.com". */
const isCacheFileFor = (file: string, key: string): boolean =>
  file.startsWith(key) && [MISS_EXTENSION, ...MIME_BY_EXT.keys()].includes(file.slice(key.length))

const png = (data: Uint8Array | null | undefined): Icon | null =>
  data?.length ? { data: Buffer.from(data), mime: 'image/png' } : null

/** The icons of the applications and web sites that clips came from, found once and kept for a fortnight. */
export class SourceIconStore {
  readonly #cacheDir: string
  readonly #platform: NodeJS.Platform
  readonly #now: () => number
  readonly #resolvers: IconResolvers
  readonly #mem = new Map<string, { icon: Icon | null; at: number }>()
  readonly #inflight = new Map<string, Promise<Icon | null>>()
  readonly #limiter = new Limiter(MAX_RESOLUTIONS)

  constructor({ cacheDir, platform = process.platform, now = Date.now, ...resolvers }: SourceIconStoreOptions) {
    this.#cacheDir = cacheDir
    this.#platform = platform
    this.#now = now
    this.#resolvers = resolvers
  }

  /** Never rejects. */
  async appIcon(request: AppIconRequest): Promise<Icon | null> {
    const app = { bundleId: clean(request.bundleId), appPath: clean(request.appPath), appName: clean(request.appName) }
    const key = appIconCacheKey(app)
    return key ? this.#cached(APPS, key, () => this.#resolveApp(app)) : null
  }

  /** Never rejects. */
  async siteIcon(domain: string): Promise<Icon | null> {
    const host = normalizeSiteDomain(domain)
    const fetchSiteIcon = this.#resolvers.fetchSiteIcon
    return host && fetchSiteIcon ? this.#cached(SITES, host, () => fetchSiteIcon(host)) : null
  }

  async #cached(kind: IconKind, key: string, resolve: () => Promise<Icon | null>): Promise<Icon | null> {
    const memKey = `${kind.name}:${key}`
    const known = this.#mem.get(memKey)
    if (known?.icon || (known && this.#now() - known.at < kind.missMemTtl)) return known.icon
    this.#mem.delete(memKey)
    const running =
      this.#inflight.get(memKey) ?? this.#find(kind, key, resolve).finally(() => this.#inflight.delete(memKey))
    this.#inflight.set(memKey, running)
    return running
  }

  async #find(kind: IconKind, key: string, resolve: () => Promise<Icon | null>): Promise<Icon | null> {
    const stored = await this.#readDisk(kind, key)
    if (stored?.isFresh) return this.#remember(kind, key, stored.icon)
    const found = await this.#limiter.run(resolve).catch(() => null)
    const icon = found && EXT_BY_MIME.has(found.mime) ? found : null
    // An old icon is better than none, and stays until a new one is found.
    if (!icon && stored) return this.#remember(kind, key, stored.icon)
    this.#remember(kind, key, icon)
    await this.#writeDisk(kind, key, icon)
    return icon
  }

  #remember(kind: IconKind, key: string, icon: Icon | null): Icon | null {
    const [oldest] = this.#mem.keys()
    if (this.#mem.size >= MEM_LIMIT && oldest !== undefined) this.#mem.delete(oldest)
    this.#mem.set(`${kind.name}:${key}`, { icon, at: this.#now() })
    return icon
  }

  async #readDisk(kind: IconKind, key: string): Promise<{ icon: Icon | null; isFresh: boolean } | null> {
    const folder = join(this.#cacheDir, kind.folder)
    let expired: { icon: Icon; isFresh: false } | null = null
    try {
      for (const file of await readdir(folder)) {
        if (!isCacheFileFor(file, key)) continue
        const path = join(folder, file)
        const age = this.#now() - (await stat(path)).mtimeMs
        const mime = MIME_BY_EXT.get(extname(file))
        if (!mime) {
          if (age < kind.missDiskTtl) return { icon: null, isFresh: true }
          continue
        }
        const data = await readFile(path)
        if (data.length === 0) continue
        if (age <= kind.diskTtl) return { icon: { data, mime }, isFresh: true }
        expired = { icon: { data, mime }, isFresh: false }
      }
    } catch {
      // No folder yet, or a file that just went: what was found before it counts.
    }
    return expired
  }

  async #writeDisk(kind: IconKind, key: string, icon: Icon | null): Promise<void> {
    const folder = join(this.#cacheDir, kind.folder)
    try {
      await mkdir(folder, { recursive: true })
      for (const file of await readdir(folder))
        if (isCacheFileFor(file, key)) await rm(join(folder, file), { force: true }).catch(() => {})
      if (icon) {
        const path = join(folder, key + EXT_BY_MIME.get(icon.mime))
        await makeWhole(path, (unfinished) => writeFile(unfinished, icon.data))
      } else if (kind.missDiskTtl > 0) await writeFile(join(folder, key + MISS_EXTENSION), '')
    } catch {
      // A full disk costs a second look after the next start.
    }
  }

  async #resolveApp({ bundleId, appPath, appName }: Record<keyof AppIconRequest, string>): Promise<Icon | null> {
    const { getFileIcon, findLinuxIcon } = this.#resolvers
    if (this.#platform === 'darwin') return this.#resolveMacApp(bundleId, appPath, appName)
    if (this.#platform === 'linux') return (await findLinuxIcon?.(appName, appPath)) ?? null
    const isProgram = /\.exe$/i.test(appPath) && win32.isAbsolute(appPath) && existsSync(appPath)
    return this.#platform === 'win32' && isProgram ? png(await getFileIcon?.(appPath)) : null
  }

  async #resolveMacApp(bundleId: string, appPath: string, name: string): Promise<Icon | null> {
    const { renderMacIcon, readMacBundleIcon } = this.#resolvers
    const bundle = resolveMacAppBundlePath(appPath).replace(/\/$/, '')
    const path = isAbsolute(bundle) && /\.app$/i.test(bundle) && existsSync(bundle) ? bundle : ''
    const unique = shortSha1([bundleId, name, path, Math.random()].join('|'), 12)
    const output = join(tmpdir(), `vellumate-icon-${process.pid}-${unique}.png`)
    try {
      if (await renderMacIcon?.({ path, bundleId, name, output, size: ICON_PX })) {
        const drawn = await readFile(output)
        if (drawn.length > 8 && drawn[0] === 0x89 && drawn[1] === 0x50) return png(drawn)
      }
    } catch {
      // Nothing was drawn after all; the bundle may still have an icon file.
    } finally {
      await rm(output, { force: true })
    }
    return path ? png(await readMacBundleIcon?.(path)) : null
  }
}

/** The store of the running program, with the ways to an icon that its system has. */
export const createSourceIconStore = ({
  cacheDir,
  getFileIcon,
  fetchSiteIcon,
}: Pick<SourceIconStoreOptions, 'cacheDir' | 'getFileIcon' | 'fetchSiteIcon'>): SourceIconStore =>
  new SourceIconStore({
    cacheDir,
    renderMacIcon: renderMacIconViaJxa,
    readMacBundleIcon: readMacBundleIconPng,
    getFileIcon: process.platform === 'win32' ? getFileIcon : undefined,
    findLinuxIcon: findLinuxDesktopIcon,
    fetchSiteIcon,
  })

/** Answers an icon address of the pages: "app" with what is known of an application, or "site" with a domain. */
export async function handleIconRequest(
  store: Pick<SourceIconStore, 'appIcon' | 'siteIcon'>,
  url: URL,
): Promise<{ status: number } & Partial<Icon>> {
  const kind = url.pathname.replace(/^\/+/, '')
  const field = (name: string) => url.searchParams.get(name)
  if (kind !== 'app' && kind !== 'site') return { status: 400 }
  const icon =
    kind === 'app'
      ? await store.appIcon({ bundleId: field('b'), appPath: field('p'), appName: field('n') })
      : await store.siteIcon(field('d') ?? '')
  return icon ? { status: 200, ...icon } : { status: 404 }
}

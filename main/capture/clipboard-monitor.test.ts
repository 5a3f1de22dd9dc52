import { Readable } from 'node:stream'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import sharp from 'sharp'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { until } from '../../test/until.ts'
import type { ClipboardItem } from '../../packages/shared/clip.ts'
import type { ClipboardFlavours } from '../../platform/clipboard.ts'
import { PIXEL } from '../../test/library-fixture.ts'
import { createMemoryDesktop, type MemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import { dataUrlBytes } from '../core/pictures.ts'
import { ClipboardDatabase } from '../library/clipboard-database.ts'
import type { Lookups } from './capture-enrichment.ts'
import { ClipboardMonitor } from './clipboard-monitor.ts'
import type { ForegroundSource } from './sources/foreground-source.ts'
import { SharedClipboard } from './clipboard/shared-clipboard.ts'
import { rememberClipId } from './clipboard/last-clipboard.ts'
import { type WritableClip, writeToClipboard } from './clipboard/write-clipboard.ts'

const { fetchPublic } = vi.hoisted(() => ({ fetchPublic: vi.fn() }))
vi.mock('./sources/guarded-fetch.ts', async (original) => ({ ...(await original<object>()), fetchPublic }))

const EDITOR: ForegroundSource = {
  appName: 'Editor',
  processName: 'editor',
  appPath: '/usr/bin/editor',
  bundleId: null,
  appIcon: null,
  sourceUrl: null,
  windowTitle: 'notes.txt',
}

let folder = ''
let desktop: MemoryDesktop
let database: ClipboardDatabase
let clipboard: SharedClipboard
let monitor: ClipboardMonitor
let source: ForegroundSource
let lookups: Lookups
let captured: ClipboardItem[]
const monitors: ClipboardMonitor[] = []

const newMonitor = () => {
  monitor = new ClipboardMonitor({ database, clipboard, lookups })
  monitors.push(monitor)
  captured = []
  monitor.setOnCapture((clip) => {
    captured.push(clip)
    rememberClipId(clip.id)
  })
  return monitor
}
/** What the library holds, newest first. */
const stored = () =>
  database.getAllItems().map(({ content, copyCount }) => (copyCount > 1 ? [content, copyCount] : content))
const copy = async (text: string) => {
  desktop.clipboard.copy({ text })
  await monitor.captureNow()
}
const settled = () => new Promise((resolve) => setTimeout(resolve, 30))

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vellumate-capture-'))
  process.env.XDG_CONFIG_HOME = folder
  desktop = createMemoryDesktop()
  database = new ClipboardDatabase()
  clipboard = new SharedClipboard(desktop.clipboard)
  source = EDITOR
  lookups = {
    foregroundSource: async () => source,
    entities: async () => null,
    unfurl: async () => null,
    picture: async () => null,
  }
  newMonitor()
})
afterEach(async () => {
  for (const one of monitors.splice(0)) one.stop()
  await settled()
  database.close()
  rmSync(folder, { recursive: true, force: true })
  vi.restoreAllMocks()
})

describe('a running monitor', () => {
  it('stores each copy once, with what it is and where it came from', async () => {
    monitor.start()
    desktop.clipboard.copy({ text: 'Mail ann@a.example', html: '<b>Mail</b> ann@a.example' })
    await until(() => expect(captured).toHaveLength(2))
    const [first, enriched] = captured
    expect(first).toMatchObject({ type: 'text', sourceApp: null })
    expect(enriched).toMatchObject({ id: first!.id, sourceApp: 'Editor' })
    expect(enriched?.metadata).toMatchObject({
      entities: { emails: ['ann@a.example'] },
      entityKinds: ['email'],
      clipboardFormats: ['rich text', 'text'],
      devicePlatform: process.platform,
      sourceAppPath: '/usr/bin/editor',
      sourceWindowTitle: 'notes.txt',
      searchContext: { source: 'heuristic', facets: { apps: ['Editor'] } },
    })
    desktop.clipboard.copy({ text: 'Mail ann@a.example' })
    await settled()
    expect(stored()).toEqual(['Mail ann@a.example'])
  })

  it('keeps up with copies in quick succession', async () => {
    monitor.start()
    await monitor.captureNow()
    const texts = Array.from({ length: 20 }, (_, at) => `copy ${at}`)
    for (const text of texts) desktop.clipboard.copy({ text })
    await until(() => expect(stored()).toEqual(texts.toReversed()))
  })

  it('stops when told', async () => {
    monitor.start()
    desktop.clipboard.copy({ text: 'a' })
    await until(() => expect(stored()).toEqual(['a']))
    monitor.stop()
    desktop.clipboard.copy({ text: 'b' })
    await new Promise((resolve) => setTimeout(resolve, 150))
    expect(stored()).toEqual(['a'])
  })

  it('asks next to nothing of an unchanged clipboard', async () => {
    monitor.start()
    desktop.clipboard.copy({ text: 'a' })
    await until(() => expect(stored()).toEqual(['a']))
    const asked = desktop.calls.made.length
    await new Promise((resolve) => setTimeout(resolve, 350))
    expect(desktop.calls.made).toHaveLength(asked)
  })
})

describe('the user’s rules', () => {
  it('leave out what was copied during a pause, unless it is kept', async () => {
    await copy('before')
    monitor.setCapturePolicy({ pausedUntil: -1 })
    await copy('in the pause')
    monitor.setCapturePolicy({ pausedUntil: 0 })
    await monitor.captureNow()
    await monitor.captureNow()
    expect(stored()).toEqual(['before'])
    expect(clipboard.seen.isLastClipThere).toBe(true)
    monitor.setCapturePolicy({ pausedUntil: -1 })
    await monitor.keepCurrent()
    expect(stored()).toEqual(['in the pause', 'before'])
  })

  it('let in what is copied in the moment in which a pause ends, and nothing that was copied in it', async () => {
    monitor.start()
    await copy('before')
    monitor.setCapturePolicy({ pausedUntil: -1 })
    for (const text of ['first secret', 'second secret']) desktop.clipboard.copy({ text })
    await new Promise((resolve) => setTimeout(resolve, 150))
    monitor.setCapturePolicy({ pausedUntil: 0 })
    desktop.clipboard.copy({ text: 'after' })
    await until(() => expect(stored()).toEqual(['after', 'before']))
  })

  it('store nothing in manual mode but what is kept, a repeat included', async () => {
    monitor.setCapturePolicy({ mode: 'manual' })
    await copy('a')
    expect(stored()).toEqual([])
    await monitor.keepCurrent()
    await monitor.keepCurrent()
    expect(stored()).toEqual([['a', 2]])
  })

  it.each([{ mode: 'manual' as const }, { pausedUntil: -1 }])(
    'name the program of a copy that is kept later, from the shelf: %o',
    async (policy) => {
      monitor.setCapturePolicy(policy)
      await copy('a')
      source = { ...EDITOR, appName: 'Vellumate' }
      await monitor.keepCurrent()
      await until(() => expect(database.getAllItems()[0]?.sourceApp).toBe('Editor'))
    },
  )

  it('mark or leave out secrets', async () => {
    await copy('password: hunter2-Kq9!')
    expect(database.getAllItems()[0]?.metadata.sensitive).toBe(true)
    monitor.setPersistSensitiveContent(false)
    await copy('password: other-Kq9!x')
    expect(stored()).toHaveLength(1)
  })

  it('cap the size of all but pictures', async () => {
    monitor.setMaxItemBytes(4)
    await copy('ééé')
    expect(await monitor.keepCurrent()).toMatchObject({ ok: false, error: /larger/ })
    expect(stored()).toEqual([])
    monitor.setMaxItemBytes(0)
    await monitor.keepCurrent()
    expect(stored()).toEqual(['ééé'])
  })

  it('take back a copy from an ignored application, but no older clip that it merged into', async () => {
    const rejected: string[] = []
    monitor.setOnRejectedCapture(({ id }) => rejected.push(id))
    await copy('shared')
    await copy('between')
    await settled()
    source = { ...EDITOR, appName: null, processName: 'KEEPASSXC', sourceUrl: 'https://a.example/' }
    await copy('secret')
    await copy('shared')
    await settled()
    expect(stored()).toEqual([['shared', 2], 'between'])
    expect(rejected).toEqual([captured.find(({ content }) => content === 'secret')?.id])
    expect(database.listRecentlyDeletedLocal()).toMatchObject([{ id: rejected[0], sensitive: true }])

    await copy('wanted')
    await settled()
    source = EDITOR
    const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 5000)
    await copy('wanted')
    now.mockRestore()
    expect(stored()).toEqual([['shared', 2], 'between'])
    expect(await monitor.keepCurrent()).toEqual({ ok: true })
    await settled()
    expect(stored()[0]).toBe('wanted')
  })
})

describe('what is a new copy', () => {
  beforeEach(() => {
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() })
    return () => vi.useRealTimers()
  })
  const later = () => vi.advanceTimersByTime(1500)

  it('is the last clip copied once more, after it was deleted or only pasted', async () => {
    await copy('old')
    await copy('last')
    database.softDeleteItem(captured.at(-1)!.id)
    await monitor.captureNow()
    desktop.clipboard.copy({ text: 'last' }) // A clipboard manager takes it over.
    await monitor.captureNow()
    expect(stored()).toEqual(['old'])
    later()
    // It has ended, and its desktop keeps what it offered.
    for (const left of [{}, { text: 'last' }]) desktop.clipboard.copy(left)
    for (let look = 0; look < 2; look++) await monitor.captureNow()
    expect(stored()).toEqual(['old'])
    later()
    desktop.clipboard.copy({ text: 'last', raw: { 'x-other': Buffer.from('1') } })
    await monitor.captureNow()
    expect(stored()).toEqual(['last', 'old'])

    await writeToClipboard(clipboard, { type: 'text', content: 'old' })
    later()
    await monitor.captureNow()
    expect(stored()).toEqual(['last', 'old'])
    later()
    await desktop.clipboard.write({ text: 'old' }) // Put back after a crash of the desktop's helper.
    await monitor.captureNow()
    expect(stored()).toEqual(['last', 'old'])
    await copy('old')
    later()
    await copy('old')
    expect(stored()).toEqual([['old', 2], 'last'])
    database.planDelete([database.getAllItems()[0]!.id]) // The shelf deletes it once that can't be taken back any more.
    later()
    await copy('old')
    expect(stored()).toEqual([['old', 3], 'last'])
  })

  it('is no deleted picture that its desktop goes on offering when its program ends', async () => {
    const image = dataUrlBytes(PIXEL)!
    desktop.clipboard.copy({ image })
    await monitor.captureNow()
    expect(captured).toHaveLength(1)
    database.softDeleteItem(captured[0]!.id)
    later()
    desktop.clipboard.copy({ image, raw: { MULTIPLE: Buffer.alloc(0) } })
    await monitor.captureNow()
    expect(stored()).toEqual([])
    later()
    desktop.clipboard.copy({ image })
    await monitor.captureNow()
    expect(stored()).toHaveLength(1)
  })

  it('is the deleted last clip, copied once more in a program that empties the clipboard before', async () => {
    const copyInOffice = async () => {
      for (const flavours of [{}, { text: 'words', html: '<p>words</p>' }]) desktop.clipboard.copy(flavours)
      for (let look = 0; look < 2; look++) await monitor.captureNow()
    }
    await copyInOffice()
    database.softDeleteItem(captured[0]!.id)
    later()
    await copyInOffice()
    expect(stored()).toEqual(['words'])
  })

  it('is what was copied right before a paste', async () => {
    for (const text of ['pasted', 'last']) {
      await copy(text)
      later()
    }
    desktop.clipboard.copy({ text: 'new' })
    await writeToClipboard(clipboard, { type: 'text', content: 'pasted' })
    for (let look = 0; look < 3; look++) await monitor.captureNow()
    desktop.clipboard.copy({ text: 'pasted' }) // A clipboard manager takes it over.
    await monitor.captureNow()
    expect(stored()).toEqual(['new', 'last', 'pasted'])
  })

  it('is another link with the same words: still one clip, with the newest link', async () => {
    const copyLink = async (html?: string) => {
      desktop.clipboard.copy({ text: 'Download', ...(html && { html }) })
      await monitor.captureNow()
      return database.getAllItems().map(({ copyCount, metadata }) => [copyCount, metadata.html])
    }
    expect(await copyLink('<a href="https://a.example/">Download</a>')).toHaveLength(1)
    const second = '<a href="https://b.example/">Download</a>'
    expect(await copyLink(second)).toEqual([[2, second]])
    later()
    expect(await copyLink()).toEqual([[2, second]])
    expect(await copyLink(second)).toEqual([[2, second]])
  })

  it('is the same file or folder after something in it was edited, however soon', async () => {
    const path = join(folder, 'notes/2024/may.txt')
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, 'first')
    for (const [at, copied] of [path, join(folder, 'notes')].entries()) {
      const copyAfter = async (ms: number) => {
        vi.setSystemTime(Date.now() + ms)
        desktop.clipboard.copy({ raw: { 'text/uri-list': Buffer.from(`file://${copied}`) } })
        await monitor.captureNow()
        return database.getAllItems()[0]?.copyCount
      }
      expect(await copyAfter(5000)).toBe(1)
      expect(await copyAfter(5000)).toBe(1)
      expect(await clipboard.seen.wereFilesEdited()).toBe(false)
      writeFileSync(path, `edited ${at}`)
      expect(await copyAfter(300)).toBe(2)
      expect(await copyAfter(5000)).toBe(2)
    }
  })

  it('is no second clip, and no second download, for the same picture of a page', async () => {
    const image = await sharp({ create: { width: 200, height: 200, channels: 3, background: 'teal' } })
      .png()
      .toBuffer()
    const fetched = fetchPublic.mockImplementation(async () =>
      Object.assign(Readable.from([image]), { statusCode: 200, headers: {} }),
    )
    const html = '<img src="https://a.example/photo.png" alt="A photo">'
    for (const between of ['x', 'y', 'z']) {
      desktop.clipboard.copy({ html })
      await monitor.captureNow()
      await until(() => expect(database.getAllItems()[0]?.metadata.width).toBe(200))
      await copy(between)
    }
    expect(database.countActiveItems()).toBe(4)
    expect(fetched).toHaveBeenCalledOnce()
  })

  it('is each of two large pictures, however soon they follow each other', async () => {
    const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const
    const create = { width: 900, height: 900, channels: 3, background: '#000', noise } as const
    const pictures = await Promise.all([1, 2].map(() => sharp({ create }).png().toBuffer()))
    monitor.start()
    for (const [at, image] of pictures.entries()) {
      desktop.clipboard.copy({ image })
      await until(() => expect(database.countActiveItems()).toBe(at + 1))
    }
  })
})

describe('what is no new copy', () => {
  it('is what the program wrote itself', async () => {
    await copy('a')
    await writeToClipboard(clipboard, { type: 'text', content: 'pasted', metadata: { html: '<b>pasted</b>' } })
    await monitor.captureNow()
    desktop.clipboard.copy({ text: 'suppressed' })
    await clipboard.takeNote()
    await monitor.captureNow()
    expect(stored()).toEqual(['a'])
  })

  it('is the newest clip when it still lies on the clipboard at the next start', async () => {
    await copy('old')
    await copy('kept')
    const { id } = captured.at(-1)!
    monitor.stop()
    const later = Date.now() + 1000
    database.upsertItem({ type: 'text', content: 'remote', metadata: { deviceId: 'phone' }, remote: true }, later)
    const stillThere = vi.fn()
    newMonitor().setOnStillThere(stillThere)
    monitor.start()
    await monitor.captureNow()
    expect(stored()).toEqual(['remote', 'kept', 'old'])
    expect(stillThere.mock.calls).toEqual([[id]])

    // What was copied while the program was off does count.
    monitor.stop()
    desktop.clipboard.copy({ text: 'old' })
    newMonitor().start()
    await monitor.captureNow()
    expect(stored()).toEqual(expect.arrayContaining([['old', 2], 'kept']))
  })

  describe('is what lay there when the program ended:', () => {
    const restart = async (flavours?: ClipboardFlavours) => {
      monitor.stop()
      if (flavours) desktop.clipboard.copy(flavours)
      clipboard = new SharedClipboard(desktop.clipboard)
      newMonitor().start()
      await monitor.captureNow()
    }
    const path = () => join(folder, 'kept.txt')
    const write = (clip: WritableClip) => writeToClipboard(clipboard, clip)

    it.each<[string, lay: () => Promise<unknown>, left?: ClipboardFlavours]>([
      ['a text that the program wrote, such as a snippet', () => write({ type: 'text', content: 'Kind regards\n' })],
      ['a picture', () => write({ type: 'image', content: PIXEL })],
      ['a file', () => write({ type: 'file', content: JSON.stringify([path()]) })],
      [
        'the text of a table',
        () => write({ type: 'html', content: '<table><tr><td>a<td>b</table>', metadata: { plainText: 'a\tb' } }),
        { text: 'a\tb' },
      ],
      [
        'what it was writing',
        async () => {
          desktop.calls.refuse('clipboard.snapshot')
          await write({ type: 'text', content: 'half' })
          desktop.calls.allow('clipboard.snapshot')
        },
      ],
    ])('%s', async (_, lay, left) => {
      writeFileSync(path(), 'text')
      await copy('before')
      await lay()
      await restart(left)
      expect(stored()).toEqual(['before'])
      await restart({ text: 'copied while the program was off' })
      expect(stored()).toHaveLength(2)
    })

    it('at the first start of this version, a clip of the library', async () => {
      await copy('old')
      await copy('newest')
      rmSync(join(folder, 'Vellumate/last-clipboard.json'))
      await restart({ text: 'old' })
      expect(stored()).toEqual(['newest', 'old'])
      rmSync(join(folder, 'Vellumate/last-clipboard.json'))
      await restart({ text: 'new' })
      expect(stored()).toEqual(['new', 'newest', 'old'])
    })
  })

  it.each<[string, refuse: () => Promise<unknown>]>([
    [
      'during a pause',
      async () => {
        monitor.setCapturePolicy({ pausedUntil: -1 })
        await copy('1234')
      },
    ],
    [
      'from an excluded program',
      async () => {
        await settled()
        monitor.setIgnoredApps(['Vault'])
        source = { ...EDITOR, appName: 'Vault' }
        await copy('1234')
        await until(() => expect(database.countRecentlyDeleted()).toBe(1))
      },
    ],
  ])('is what was copied %s, at the next start, of which no hash is left', async (_, refuse) => {
    await copy('kept')
    await refuse()
    source = EDITOR
    for (let start = 0; start < 2; start++) {
      expect(readFileSync(join(folder, 'Vellumate/last-clipboard.json'), 'utf8')).toContain('"hashes": []')
      monitor.stop()
      newMonitor().start()
      await monitor.captureNow()
      expect(stored()).toEqual(['kept'])
    }
    await copy('new')
    expect(stored()).toEqual(['new', 'kept'])
  })

  it.each<[string, ClipboardFlavours]>([
    ['a table', { text: 'a\tb', html: '<table><tr><td>a<td>b</table>' }],
    ['a letter', { text: 'Dear Ann', raw: { 'text/rtf': Buffer.from('{\\rtf1 Dear Ann}') } }],
    ['a file', { text: import.meta.filename, raw: { 'text/uri-list': Buffer.from(import.meta.url) } }],
  ])('is the text of %s, which is left when its program has ended', async (_, offered) => {
    desktop.clipboard.copy(offered)
    await monitor.captureNow()
    const before = stored()
    const onStillThere = vi.fn()
    monitor.setOnStillThere(onStillThere)
    desktop.clipboard.copy({})
    await monitor.captureNow()
    desktop.clipboard.copy({ text: offered.text })
    await monitor.captureNow()
    expect(stored()).toEqual(before)
    expect(onStillThere).toHaveBeenCalledWith(captured[0]!.id)
    desktop.clipboard.copy({ text: 'other' })
    await monitor.captureNow()
    expect(stored()).toEqual(['other', ...before])
  })

  it('is an older clip that the desktop puts back when the program behind a newer one ends', async () => {
    const onStillThere = vi.fn()
    monitor.setOnStillThere(onStillThere)
    await copy('older')
    await copy('newer')
    desktop.clipboard.copy({ text: 'older', raw: { 'application/x-kde-onlyReplaceEmpty': Buffer.from('1') } })
    await monitor.captureNow()
    expect(stored()).toEqual(['newer', 'older'])
    expect(onStillThere).toHaveBeenLastCalledWith(captured.find(({ content }) => content === 'older')!.id)
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 1500)
    await copy('older')
    expect(stored()).toEqual([['older', 2], 'newer'])
  })

  it('is a clip that the user deleted and that still lies on the clipboard at the next start', async () => {
    await copy('deleted')
    database.softDeleteItem(captured[0]!.id)
    monitor.stop()
    newMonitor().start()
    await monitor.captureNow()
    expect(stored()).toEqual([])
    await copy('other')
    await copy('deleted')
    expect(stored()).toEqual(['deleted', 'other'])

    database.softDeleteItem(captured.at(-1)!.id)
    monitor.stop()
    desktop.clipboard.copy({})
    newMonitor().start()
    await monitor.captureNow()
    await copy('deleted')
    expect(stored()).toEqual(['deleted', 'other'])
  })

  it.each([
    [90_000, 0],
    [150_000, 1],
  ])('is a picture that was copied on another device %d ms ago: %d new', async (age, expected) => {
    const noise = await sharp({
      create: {
        width: 64,
        height: 64,
        channels: 3,
        noise: { type: 'gaussian', mean: 128, sigma: 60 },
        background: '#000',
      },
    })
      .png()
      .toBuffer()
    desktop.clipboard.copy({ image: noise })
    const clip = (await clipboard.read())!
    const at = Date.now() - age
    const metadata = { ...clip.metadata, deviceId: 'phone' }
    await database.receiveClip({ ...clip, metadata, hash: 'there', createdAt: at, updatedAt: at })
    desktop.clipboard.copy({ image: await sharp(noise).png({ compressionLevel: 1 }).toBuffer() })
    await monitor.captureNow()
    expect(captured).toHaveLength(expected)
    await monitor.keepCurrent()
    expect(captured[0]).toMatchObject({ type: 'image', metadata: { width: 64 } })
    expect(existsSync(captured[0]!.metadata.imagePath!)).toBe(true)
  })

  it('is a picture that was pasted, and no other one that resembles it', async () => {
    const screenshot = (time: string) => {
      const clock = `<rect width="800" height="600" fill="#fff"/><text x="700" y="20" font-size="16">${time}</text>`
      return sharp(Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="800" height="600">${clock}</svg>`))
    }
    const copyPicture = async (image: Buffer) => {
      desktop.clipboard.copy({ image })
      await monitor.captureNow()
    }
    await copyPicture(await screenshot('12:01').png().toBuffer())
    const [old] = database.getAllItems()
    await writeToClipboard(clipboard, database.getItem(old!.id)!)
    await copyPicture(await screenshot('12:01').png({ compressionLevel: 1 }).toBuffer())
    expect(database.getAllItems()).toMatchObject([{ copyCount: 1 }])
    await copyPicture(await screenshot('12:02').png().toBuffer())
    await copyPicture(await screenshot('12:03').png().toBuffer())
    expect(database.countActiveItems()).toBe(3)
  })
})

describe('trouble', () => {
  const fullDisk = async () => ({
    discard() {},
    store(): never {
      throw new Error('disk full')
    },
  })
  beforeEach(() => void vi.spyOn(console, 'error').mockReturnValue())

  it('loses no copy when the library or the clipboard fails for a moment', async () => {
    const failing = vi.spyOn(database, 'prepareCopy').mockImplementationOnce(fullDisk)
    monitor.start()
    desktop.clipboard.copy({ text: 'a' })
    await until(() => expect(stored()).toEqual(['a']))
    expect(failing).toHaveBeenCalledTimes(2)

    desktop.calls.refuse('clipboard.load')
    desktop.clipboard.copy({ text: 'b' })
    await new Promise((resolve) => setTimeout(resolve, 30))
    desktop.calls.allow('clipboard.load')
    await until(() => expect(stored()).toEqual(['b', 'a']))
  })

  it('keeps what is copied while the disk is full, and says so once', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const onDiskFull = vi.fn()
    monitor.setOnDiskFull(onDiskFull)
    const full = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
    const prepare = vi.spyOn(database, 'prepareCopy').mockResolvedValue({
      discard() {},
      store: () => {
        throw full
      },
    })
    monitor.setIgnoredApps(['Vault'])
    source = { ...EDITOR, appName: 'Vault' }
    await copy('from an excluded program')
    source = EDITOR
    for (const text of ['a', 'b']) await copy(text)
    await vi.advanceTimersByTimeAsync(11_000)
    expect(stored()).toEqual([])
    prepare.mockRestore()
    await vi.advanceTimersByTimeAsync(10_000)
    await until(() => expect(stored()).toEqual(['b', 'a']))
    expect(onDiskFull).toHaveBeenCalledOnce()
    vi.useRealTimers()
  })

  it('ends after three attempts for one state', async () => {
    const failing = vi.spyOn(database, 'prepareCopy').mockImplementation(fullDisk)
    monitor.start()
    desktop.clipboard.copy({ text: 'a' })
    await until(() => expect(failing).toHaveBeenCalledTimes(3))
    await new Promise((resolve) => setTimeout(resolve, 300))
    expect(failing).toHaveBeenCalledTimes(3)
  })

  it('reads what changed while it was read again', async () => {
    const release = desktop.calls.hold('clipboard.load')
    desktop.clipboard.copy({ text: 'a' })
    const polled = monitor.captureNow()
    await settled()
    desktop.clipboard.copy({ text: 'b' })
    release()
    await polled
    monitor.start()
    await until(() => expect(stored()).toEqual(['b']))
  })

  it('never reaches a closed library', async () => {
    const release = desktop.calls.hold('clipboard.load')
    desktop.clipboard.copy({ text: 'a' })
    const polled = monitor.captureNow()
    await settled()
    monitor.stop()
    release()
    await polled
    expect(stored()).toEqual([])
  })
})

it('stores a recording that never was on the clipboard', async () => {
  const path = join(folder, 'a.webm')
  await monitor.captureFileFromDisk(path)
  writeFileSync(path, 'x')
  await monitor.captureFileFromDisk(path)
  expect(captured).toHaveLength(1)
  expect(captured[0]).toMatchObject({
    type: 'file',
    sourceApp: 'Screen Recordings',
    metadata: { captureKind: 'screen-recording', paths: [path] },
  })
})

import { createServer, type Server } from 'node:http'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import sharp from 'sharp'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { CapturedClip, ClipboardItem, ItemMetadata } from '../../packages/shared/clip.ts'
import { ClipboardDatabase } from '../library/clipboard-database.ts'
import { AssetStore } from './files/asset-store.ts'
import type { CaptureCallbacks, ClipProgress } from './capture-context.ts'
import { enrichCapture, type EnrichmentContext } from './capture-enrichment.ts'
import { clearCopiesFolder, writeClearCopy } from './clipboard/clear-copies.ts'
import { eraseFilesWithClips, keepDuplicatedFiles, reconcileStuckFileTransfers } from './file-transfers.ts'
import { withKeptPictures } from './files/pictures-in-text.ts'
import { UNKNOWN_SOURCE } from './sources/foreground-record.ts'
import { DEFAULT_IGNORE_SETTINGS, shouldIgnoreCopy, type IgnoreSettings } from './ignore-rules.ts'
import { hydratePendingImages } from './pending-images.ts'
import { sweepClearCopies } from './clipboard/sweep-clear-copies.ts'
import { until } from '../../test/until.ts'

// The servers of these tests stand on this computer, where no copied page may send the program.
vi.mock('./sources/public-addresses.ts', () => ({ isPrivateAddress: () => false }))

let folder = ''
let database: ClipboardDatabase
let heard: [keyof CaptureCallbacks, unknown][]
let context: EnrichmentContext
let asked: string[]

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vellumate-enrich-'))
  process.env.XDG_CONFIG_HOME = folder
  database = new ClipboardDatabase()
  heard = []
  asked = []
  context = {
    database,
    assetStore: new AssetStore({ rootDir: join(folder, 'assets') }),
    isOver: () => false,
    tell: (name, ...args) => void heard.push([name, args[0]]),
    settings: {
      ignore: DEFAULT_IGNORE_SETTINGS,
      aiEnabled: true,
      aiImageCaptions: true,
      detectSensitiveContent: true,
      linkPreviews: false,
    },
    lookups: {
      foregroundSource: async () => ({ ...UNKNOWN_SOURCE }),
      entities: async () => null,
      unfurl: async () => null,
      picture: async () => null,
    },
    cloud: {
      aiComplete: async ({ text }) => {
        asked.push(text)
        return ' Yes, it is.'
      },
      captionLater: (id) => void asked.push(`caption ${id}`),
      searchContextLater: (id) => void asked.push(`context ${id}`),
    },
  }
})
afterEach(() => {
  database.close()
  rmSync(folder, { recursive: true, force: true })
})

const textClip = (content: string, metadata: ItemMetadata = {}): CapturedClip => ({
  type: 'text',
  content,
  preview: content,
  title: content,
  metadata,
})
const store = async (clip: CapturedClip) => (await database.prepareCopy(clip)).store()
async function enrich(
  clip: CapturedClip,
  { sensitive = false, formats = [] as string[] } = {},
): Promise<ClipboardItem> {
  const item = await store(clip)
  const front = () => context.lookups.foregroundSource()
  await enrichCapture(context, { item, clip, formats, sensitive, front })
  return database.getItem(item.id)!
}

describe('a stored copy', () => {
  it('gets what the system and the cloud find in its text', async () => {
    context.lookups.entities = async () => ({ phones: ['1', '2'], addresses: ['Long Lane 3'] })
    const entities = { emails: ['a@b.example'], phones: ['2', '3'] }
    const { id, metadata } = await enrich(textClip('call 1', { entities }))
    expect(metadata).toMatchObject({
      entities: { emails: ['a@b.example'], phones: ['1', '2', '3'], addresses: ['Long Lane 3'] },
      entityKinds: ['address', 'phone', 'email'],
      sensitive: true,
    })
    expect(asked.toSorted()).toEqual(['call 1', `context ${id}`])
    asked = []
    await enrich(textClip('known secret'), { sensitive: true })
    expect(asked).not.toContain('known secret')

    // Copied once more, a clip that the user has marked is no less secret.
    const link: CapturedClip = { ...textClip('https://a.example/reset'), type: 'url' }
    database.toggleSensitive((await store(link)).id)
    asked = []
    context.lookups.unfurl = async (url) => {
      asked.push(url)
      return null
    }
    await enrich(link)
    expect(asked).toEqual([])
  })

  it('is kept from the cloud while it looks secret, also where the shelf shows secrets openly', async () => {
    context.settings.detectSensitiveContent = false
    context.lookups.unfurl = async () => ({ pageTitle: 'Reset', thumbnailUrl: 'https://a.example/p.png' })
    context.lookups.picture = async () => 'data:image/png;base64,eA=='
    const key = `AKIA${'7'.repeat(16)}`
    for (const text of ['Tr0ub4dor&3', '4111 1111 1111 1111', key]) await enrich(textClip(text))
    await enrich({ ...textClip(`https://a.example/?key=${key}`), type: 'url' })
    await enrich(textClip('from a password manager'), { formats: ['org.nspasteboard.ConcealedType'] })
    expect(asked).toEqual([])
  })

  it('gets title and picture of the page that it links to, in this order of worth', async () => {
    context.settings.detectSensitiveContent = false
    const url = 'https://a.example/page'
    const link: CapturedClip = { ...textClip(url), type: 'url' }
    context.lookups.foregroundSource = async () => ({
      ...UNKNOWN_SOURCE,
      appName: 'Firefox',
      sourceUrl: url,
      windowTitle: 'By its window — Firefox',
    })
    expect((await enrich(link)).metadata.pageTitle).toBe('By its window')
    context.lookups.unfurl = async () => ({ pageTitle: ' By the page ', thumbnailUrl: 'https://a.example/p.png' })
    const refused = await enrich({ ...link, content: `${url}1` })
    // A picture that could not be had is not left for the shelf's page to load.
    expect(refused.metadata).not.toHaveProperty('thumbnail')
    context.lookups.picture = async () => 'data:image/png;base64,eA=='
    const second = await enrich({ ...link, content: `${url}2` })
    expect(second.metadata).toMatchObject({ pageTitle: 'By the page', thumbnail: 'data:image/png;base64,eA==' })
    expect(asked).toContain(`caption ${second.id}`)
  })

  it('outlives the files that it lists, and takes its copies of them along', async () => {
    eraseFilesWithClips(context)
    const kept = join(folder, 'kept.txt')
    writeFileSync(kept, 'words')
    const paths = [kept, join(folder, 'gone.txt')]
    const clip: CapturedClip = { ...textClip(JSON.stringify(paths), { paths }), type: 'file' }
    const { id, metadata } = await enrich(clip)
    expect(metadata.fileTransfers).toMatchObject([
      { name: 'kept.txt', state: 'ready' },
      { assetId: '1', name: 'gone.txt', state: 'source-missing' },
    ])
    rmSync(kept)
    expect(readFileSync(metadata.localAssets![0]!.snapshotPath, 'utf8')).toBe('words')
    expect(metadata.fileInfos).toMatchObject([{ name: 'kept.txt', size: 5 }])
    database.purgeDeletedItemLocal(id)
    await until(() => expect(!existsSync(join(folder, 'assets', id))).toBeTruthy())
  })

  it('from an application that the user excludes leaves nothing here or in the cloud', async () => {
    context.lookups.foregroundSource = async () => ({ ...UNKNOWN_SOURCE, appName: 'KeePassXC' })
    const path = join(folder, 'secret.txt')
    writeFileSync(path, 'words')
    const file: CapturedClip = { ...textClip(JSON.stringify([path]), { paths: [path] }), type: 'file' }
    const ids = [(await enrich(textClip('a secret'))).id, (await enrich(file)).id]
    expect(ids.map((id) => database.isTrashed(id))).toEqual([true, true])
    expect(heard.flatMap(([name, value]) => (name === 'onRejectedCapture' ? [value] : []))).toMatchObject(
      ids.map((id) => ({ id })),
    )
    expect(existsSync(join(folder, 'assets', ids[1]!))).toBe(false)
    expect(asked).toEqual([])
  })

  it('with the mark of a password manager is taken back at once, whatever window is in front', async () => {
    const formats = ['text/plain', 'x-kde-passwordManagerHint']
    const known = await store(textClip('known'))
    context.lookups.unfurl = async () => expect.unreachable()
    const link: CapturedClip = { ...textClip('https://private.example/'), type: 'url' }
    const { id } = await enrich(link, { formats })
    await enrich(textClip('known'), { formats })
    expect([id, known.id].map((one) => database.isTrashed(one))).toEqual([true, false])
    expect(database.getItem(known.id)?.metadata.sensitive).toBe(true)
    expect(asked).toEqual([])
  })

  it('gets nothing more once it is in Recently Deleted', async () => {
    const clip = textClip('call 1')
    const item = await store(clip)
    context.lookups.entities = async () => {
      database.softDeleteItem(item.id)
      return { phones: ['1'] }
    }
    const front = async () => {
      await new Promise(setImmediate)
      return { ...UNKNOWN_SOURCE, appName: 'Editor' }
    }
    await enrichCapture(context, { item, clip, formats: [], sensitive: true, front })
    expect(heard).toEqual([])
    expect(database.getItem(item.id)).toMatchObject({ sourceApp: null, metadata: item.metadata })
  })
})

it('leaves a duplicate its files, and the pictures in its text, when the first clip is erased', async () => {
  const temporary = join(folder, 'lu1.tmp')
  mkdirSync(temporary)
  const paths = ['plan.txt', 'a.png'].map((name) => join(temporary, name))
  for (const path of paths) writeFileSync(path, 'words')
  const duplicate = async (clip: CapturedClip) => {
    const first = await enrich(clip)
    const copy = database.duplicateItem(first.id)!
    await keepDuplicatedFiles(context, copy, first)
    await context.assetStore.removeClip(first.id)
    return database.getItem(copy.id)!
  }
  const file = await duplicate({ ...textClip(JSON.stringify([paths[0]]), { paths: [paths[0]!] }), type: 'file' })
  const text = await duplicate({ ...textClip(`<img src="${pathToFileURL(paths[1]!)}">`), type: 'html' })
  rmSync(temporary, { recursive: true })
  expect(file.metadata.localAssets).toMatchObject([{ sourcePath: paths[0] }])
  expect(readFileSync(file.metadata.localAssets![0]!.snapshotPath, 'utf8')).toBe('words')
  expect(await withKeptPictures(text)).toBe(`<img src="data:image/png;base64,${btoa('words')}">`)
})

it('takes up snapshots that an earlier run left unfinished', async () => {
  const paths = ['new.txt', 'old.txt', 'gone.txt', 'ahead.txt'].map((name) => join(folder, name))
  for (const at of [1, 3]) writeFileSync(paths[at]!, 'words')
  const ago = (minutes: number) => Date.now() - minutes * 60_000
  const fileTransfers = [4, 5, 6, -60].map((minutes, index) => ({
    assetId: String(index),
    name: 'x',
    state: 'preparing' as const,
    updatedAt: ago(minutes),
  }))
  const item = await store({ ...textClip(JSON.stringify(paths), { paths, fileTransfers }), type: 'file' })
  expect(await reconcileStuckFileTransfers(context)).toBe(1)
  const { metadata } = database.getItem(item.id)!
  expect(metadata.fileTransfers?.map(({ state }) => state)).toEqual(['preparing', 'ready', 'source-missing', 'ready'])
  expect(metadata.localAssets).toHaveLength(2)
  expect(await reconcileStuckFileTransfers(context)).toBe(0)
})

describe('pictures that a copied page only names', () => {
  let server: Server
  let address = ''
  beforeEach(async () => {
    const png = await sharp({ create: { width: 50, height: 20, channels: 3, background: 'teal' } })
      .png()
      .toBuffer()
    server = createServer(({ url }, response) =>
      url?.includes('gone') ? response.writeHead(404).end() : response.end(png),
    )
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
    address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  })
  afterEach(() => void server.close())

  const storeNamed = (type: 'image' | 'file', pendingImageSrcs: string[]) =>
    store({ ...textClip(''), type, metadata: { pendingImageSrcs }, rawHash: pendingImageSrcs.join() })
  const progress = () => heard.flatMap(([name, value]) => (name === 'onClipProgress' ? [value as ClipProgress] : []))

  it('become the clip’s picture', async () => {
    const { id } = await storeNamed('image', [`${address}/a.png`])
    await hydratePendingImages(context, id, [`${address}/a.png`], false)
    const { content, metadata } = database.getItem(id)!
    expect(content).toMatch(/^data:image\/png;base64,/)
    expect(metadata).toMatchObject({
      width: 50,
      height: 20,
      pendingImageSrcs: [],
      dupKey: expect.stringMatching('dhash:'),
    })
    expect(existsSync(metadata.imagePath!)).toBe(true)
    expect(progress().at(0)).toMatchObject({ id, phase: 'hydrate', loaded: 1, total: 100 })
    expect(progress().at(-1)).toMatchObject({ loaded: 100, done: true })
  })

  it('become the clip’s files, those that can be had', async () => {
    const sources = ['a.png', 'gone.png', 'b.png'].map((name) => `${address}/${name}`)
    const { id } = await storeNamed('file', sources)
    await hydratePendingImages(context, id, sources, true)
    const { content, metadata } = database.getItem(id)!
    expect(JSON.parse(content)).toEqual(metadata.paths)
    expect(metadata.paths?.map((path) => path.slice(-6))).toEqual(['-0.png', '-2.png'])
    expect(metadata).toMatchObject({ count: 2, isImageFiles: true })
  })

  it('leave a mark when there are none, and a deleted clip as it was', async () => {
    const { id } = await storeNamed('image', [`${address}/gone.png`])
    await hydratePendingImages(context, id, [`${address}/gone.png`], false)
    expect(database.getItem(id)?.metadata).toMatchObject({ pendingImageSrcs: [], pendingImageError: true })
    database.softDeleteItem(id)
    heard = []
    await hydratePendingImages(context, id, [`${address}/a.png`], false)
    expect(database.getItem(id)?.content).toBe('')
    expect(heard.at(-1)).toMatchObject(['onClipProgress', { loaded: 0, clear: true }])
  })
})

it('removes pictures in the clear that no clip lists, after a day', async () => {
  const folder = await clearCopiesFolder('remote')
  const [kept, trashed, unlisted] = await Promise.all(
    ['kept', 'trashed', 'unlisted'].map((name) => writeClearCopy(folder, `${name}.png`, Buffer.from('x'))),
  )
  const storeFile = (path: string) => store({ ...textClip(JSON.stringify([path]), { paths: [path] }), type: 'file' })
  await storeFile(kept!)
  database.softDeleteItem((await storeFile(trashed!)).id)
  expect(await sweepClearCopies(database)).toBe(0)
  expect(await sweepClearCopies(database, Date.now() + 25 * 60 * 60_000)).toBe(1)
  expect([kept, trashed, unlisted].map((path) => existsSync(path!))).toEqual([true, true, false])
})

describe('the ignore rules', () => {
  const source = { appName: 'Slack', processName: null, sourceUrl: 'https://www.bank.example/x' }
  const cases: [string, Partial<IgnoreSettings>, boolean][] = [
    ['no rule', {}, false],
    ['a blank entry', { apps: [' '], formats: [''], fileTypes: ['.'] }, false],
    ['a part of the application’s name', { apps: ['sLaC'] }, true],
    ['a file type with a dot', { fileTypes: ['.PDF'] }, true],
    ['a file type without', { fileTypes: ['pdf'] }, true],
    ['a format', { formats: ['SECRET'] }, true],
    ['a blocked site', { blockedWebsites: ['bank.example'] }, true],
    ['a site that is not allowed', { websiteCaptureMode: 'allowlist', allowedWebsites: ['a.example'] }, true],
  ]
  it.each(cases)('%s', (_, rules, ignored) => {
    const clip = { type: 'file' as const, metadata: { paths: ['/a.txt', '/B.Pdf'] } }
    expect(shouldIgnoreCopy({ ...DEFAULT_IGNORE_SETTINGS, ...rules }, source, clip, ['x-secret-hint'])).toBe(ignored)
  })
})

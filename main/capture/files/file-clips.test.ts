import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { runTool, type Tools } from '../../core/processes.ts'
import { buildFileClipFromPaths, enrichFileClip, extractCompanionClipboardText, fileInfosOf } from './file-clips.ts'
import { mediaMetadata } from './media-previews.ts'
import { detectEntitiesNative, mightContainEntities } from '../native-entities.ts'
import { readMultipleImagesMac } from '../clipboard/pasteboard-pictures.ts'

const folder = mkdtempSync(join(tmpdir(), 'vellumate-file-clips-'))
const at = (name: string) => join(folder, name)

beforeAll(async () => {
  process.env.XDG_CONFIG_HOME = folder
  for (const name of ['a.jpg', 'b.JPG', 'c.jpeg'])
    writeFileSync(
      at(name),
      await sharp({ create: { width: 60, height: 40, channels: 3, background: 'red' } })
        .jpeg()
        .toBuffer(),
    )
  writeFileSync(at('paper.pdf'), 'x'.repeat(10))
})
afterAll(() => {
  delete process.env.XDG_CONFIG_HOME
  rmSync(folder, { recursive: true })
})

/** macOS as far as its tools answer. */
const mac = (answer: (file: string, args: readonly string[], input: unknown) => string): Tools => ({
  platform: 'darwin',
  run: async (file, args, { input }) => ({ ok: true, stdout: Buffer.from(answer(file, args, input)) }),
})

it('names files and photos copied together', async () => {
  const photos = await buildFileClipFromPaths([at('a.jpg'), at('b.JPG'), at('c.jpeg')])
  expect(photos).toMatchObject({
    type: 'file',
    title: '3 photos',
    preview: 'a.jpg, b.JPG, c.jpeg',
    metadata: { count: 3, imageCount: 3, isImageFiles: true, sourceLocation: at('a.jpg') },
  })
  expect(photos.metadata.thumbnail).toMatch(/^data:image\/jpeg/)
  const mixed = await buildFileClipFromPaths([at('paper.pdf'), at('a.jpg')], { thumbnail: 'own' })
  expect(mixed).toMatchObject({ title: '2 files', metadata: { imageCount: 1, thumbnail: 'own' } })
  expect(await buildFileClipFromPaths(['C:\\a\\film.mp4'])).toMatchObject({ title: 'film.mp4' })
})

it.each([
  ['a.jpg\r\n b.pdf ', '', {}],
  ['/home/me/a.jpg\n/home/me/b.pdf', '', {}],
  ['Look at these', '', { companionPlainText: 'Look at these' }],
  ['a.jpg', '<b>a.jpg</b>', { companionHtml: '<b>a.jpg</b>' }],
  ['Words', 'Words', { companionPlainText: 'Words' }],
  ['', '  ', {}],
])('keeps of "%s" and "%s" what is no file name', (text, html, expected) => {
  expect(extractCompanionClipboardText(['/home/me/a.jpg', '/home/me/b.pdf'], text, html)).toEqual(expected)
})

it('tells sizes, and counts what is in folders', async () => {
  mkdirSync(at('folder/inner'), { recursive: true })
  writeFileSync(at('folder/one'), '')
  expect(await enrichFileClip([at('paper.pdf'), at('folder'), at('gone')], false)).toEqual({
    fileInfos: [
      { name: 'paper.pdf', kind: 'file', ext: 'pdf', size: 10 },
      { name: 'folder', kind: 'directory', ext: '', size: 2 },
    ],
    totalSize: 10,
    folderCount: 1,
  })
  // Only some of many are listed, but all of them counted.
  const many = await enrichFileClip(
    Array.from({ length: 30 }, () => at('paper.pdf')),
    false,
  )
  expect([many.fileInfos?.length, many.totalSize]).toEqual([20, 300])
})

it('shows and measures a single film or song', async () => {
  const make = (name: string, ...args: string[]) =>
    execFileSync('ffmpeg', [
      '-v',
      'error',
      '-f',
      'lavfi',
      '-i',
      ...args,
      '-t',
      '3',
      '-metadata',
      'title=A Title',
      at(name),
    ])
  make('film.mkv', 'testsrc=size=640x360:rate=5')
  make('song.flac', 'sine', '-metadata', 'artist=Someone')
  const run: Tools['run'] = (file, args, options) => runTool(file, args, { ...options, limit: 0 })
  const patient = { tools: { platform: 'linux', run } } as const
  const film = await enrichFileClip([at('film.mkv')], false, patient)
  expect(film).toMatchObject({ mediaDuration: 3 })
  expect(film.mediaTitle).toBeUndefined()
  expect(await sharp(Buffer.from(film.thumbnail!.split(',')[1]!, 'base64')).metadata()).toMatchObject({
    width: 480,
    height: 270,
  })
  const song = await enrichFileClip([at('song.flac')], true, patient)
  expect(song).toMatchObject({ mediaDuration: 3, mediaTitle: 'A Title', mediaArtist: 'Someone' })

  // Cut and pasted while its copy was taken.
  const found = fileInfosOf([at('song.flac')])
  await found
  renameSync(at('song.flac'), at('kept.flac'))
  const moved = await enrichFileClip([at('song.flac')], true, { ...patient, found, previewPaths: [at('kept.flac')] })
  expect(moved).toEqual(song)
})

it('draws documents on macOS, but none that are huge', async () => {
  const asked: string[] = []
  const tools = mac((file, args) => {
    asked.push(file)
    writeFileSync(join(args[4]!, 'paper.pdf.png'), 'png')
    return ''
  })
  expect(await enrichFileClip([at('paper.pdf')], false, { tools })).toMatchObject({
    thumbnail: 'data:image/png;base64,cG5n',
  })
  writeFileSync(at('huge.pdf'), '')
  truncateSync(at('huge.pdf'), 150 * 1024 * 1024)
  expect(await enrichFileClip([at('huge.pdf')], false, { tools })).not.toHaveProperty('thumbnail')
  expect(asked).toEqual(['qlmanage'])
})

it('reads what macOS knows of a song', async () => {
  const answers = { kMDItemDurationSeconds: '61.7', kMDItemTitle: '(null)', kMDItemAuthors: '(\n    "The Band"\n)\n' }
  const tools = mac((_, args) => answers[args[1] as keyof typeof answers])
  expect(await mediaMetadata('/song.m4a', 'm4a', tools)).toEqual({ mediaDuration: 62, mediaArtist: 'The Band' })
})

it('finds phone numbers, and on macOS street addresses', async () => {
  expect(await detectEntitiesNative('Call (213)  373-4253 or (213)  373-4253, not 12.')).toEqual({
    phones: ['(213) 373-4253'],
  })
  expect(await detectEntitiesNative('Nothing here 7')).toBeNull()
  const tools = mac((_file, _args, input) => JSON.stringify({ addresses: [input, input], phones: [] }))
  expect(await detectEntitiesNative(' -e 1 Main St ', tools)).toEqual({ addresses: ['-e 1 Main St'] })
  expect(
    await detectEntitiesNative(
      '1 Main St',
      mac(() => 'no JSON'),
    ),
  ).toBeNull()
  expect(['no digit', `1${'x'.repeat(10_000)}`, '1'].map(mightContainEntities)).toEqual([false, false, true])
})

it('keeps the pictures of one macOS copy when the next one comes', async () => {
  let copies = 0
  const tools = mac((_file, args) => {
    const paths = ['one', 'two'].map((name) => join(args.at(-1)!, `new-${copies}${name}.png`))
    for (const path of paths) writeFileSync(path, `${copies} ${path.slice(-7)}`)
    copies++
    return `${paths.join('\n')}\n/gone.png\n`
  })
  const first = await readMultipleImagesMac(tools)
  const second = await readMultipleImagesMac(tools)
  expect(new Set([...first, ...second]).size).toBe(4)
  expect(first.map((path) => readFileSync(path, 'utf8'))).toEqual(['0 one.png', '0 two.png'])
  expect(await readMultipleImagesMac()).toEqual([])
})

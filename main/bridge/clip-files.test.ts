import { mkdirSync, readdirSync, readFileSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { appFolders } from '../../platform/folders.ts'
import { freeBytes } from '../core/whole-files.ts'
import { until } from '../../test/until.ts'
import { PIXEL, textClip } from '../../test/library-fixture.ts'
import { startCore, type TestCore } from '../../test/handler-fixture.ts'

let core: TestCore
let home: string
beforeEach(() => {
  core = startCore()
  home = join(core.home, '..')
  vi.stubEnv('HOME', home)
  vi.spyOn(console, 'log').mockImplementation(() => {})
})
afterEach(() => {
  core.stop()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

function write(name: string, content = name, mode = 0o644): string {
  const path = join(home, name)
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, content, { mode })
  return path
}
const fileClip = (...paths: string[]) =>
  core.library.upsertItem({ ...textClip(JSON.stringify(paths)), type: 'file' }).id
const link = (content: string) => core.library.upsertItem({ ...textClip(content), type: 'url' }).id
const calls = (name: string) => core.desktop.calls.of(`dialogs.${name}`).map(([first]) => first)

it('saves files without losing any that is there', async () => {
  write('Downloads/report.pdf', 'older')
  const id = fileClip(write('a/report.pdf', 'newer'))
  const saved = join(home, 'Downloads', 'report (2).pdf')
  expect(await core.ask('clipboard:downloadFile', id, { skipConfirm: true })).toEqual({ ok: true, path: saved })
  expect(readFileSync(saved, 'utf8')).toBe('newer')

  write('b/photos/inside/one.txt')
  const many = fileClip(join(home, 'a/report.pdf'), write('c/report.pdf', 'third'), join(home, 'b/photos'))
  const folder = join(home, 'chosen')
  mkdirSync(folder)
  core.desktop.dialogs.answers.push(1, folder)
  expect(await core.ask('clipboard:downloadFile', many)).toEqual({ ok: true, path: folder })
  expect(readdirSync(folder, { recursive: true }).toSorted()).toEqual(
    ['photos', 'photos/inside', 'photos/inside/one.txt', 'report (2).pdf', 'report.pdf'].toSorted(),
  )
})

it('asks before a download, and takes no for an answer', async () => {
  const id = fileClip(write('a.txt', 'new'))
  const cancelled = { ok: false, error: 'cancelled' }
  expect(await core.ask('clipboard:downloadFile', id)).toEqual(cancelled)
  core.desktop.dialogs.answers.push(1, undefined)
  expect(await core.ask('clipboard:downloadFile', id)).toEqual(cancelled)

  // The dialog itself asked whether to replace it.
  const chosen = write('Documents/a.txt', 'old')
  core.desktop.dialogs.answers.push(1, chosen)
  expect(await core.ask('clipboard:downloadFile', id)).toEqual({ ok: true, path: chosen })
  expect(readFileSync(chosen, 'utf8')).toBe('new')

  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const lost = await core.ask('clipboard:downloadFile', fileClip('/gone/b.txt'), { skipConfirm: true })
  expect(lost).toMatchObject({ ok: false, error: expect.stringContaining('original source is missing') })

  const film = write('films/film.mp4')
  truncateSync(film, 2 * freeBytes(home))
  const tooLarge = await core.ask('clipboard:downloadFile', fileClip(dirname(film)), { skipConfirm: true })
  expect(tooLarge).toMatchObject({ ok: false, error: expect.stringContaining('not enough space') })
})

it('looks at a program without starting it', async () => {
  const text = write('notes.txt')
  const programs = [write('setup.sh'), write('tool', 'x', 0o755)]
  for (const path of [text, ...programs])
    expect(await core.ask('clipboard:quickLook', fileClip(path))).toEqual({ ok: true })
  expect(calls('quickPreview')).toEqual([text])
  expect(calls('reveal')).toEqual(programs)
  expect(await core.ask('clipboard:quickLook', link('https://a.example'))).toMatchObject({
    error: 'Nothing to preview',
  })
})

it('opens links and files, and says why it cannot', async () => {
  expect(await core.ask('clipboard:openItem', link('https://a.example/x y'))).toEqual({ ok: true })
  expect(calls('openExternal')).toEqual(['https://a.example/x%20y'])
  const script = await core.ask('clipboard:openItem', link('javascript:alert(1)'))
  expect(script).toEqual({ ok: false, error: 'This link type cannot be opened.' })
  core.desktop.dialogs.openError = 'No application is set for this'
  const id = fileClip(write('odd.xyz'))
  expect(await core.ask('clipboard:openItem', id)).toEqual({ ok: false, error: 'No application is set for this' })
  expect(await core.ask('clipboard:openItem', 'gone')).toEqual({ ok: false, error: 'Clip not found' })
})

it('lets other programs change no copy that only the library has, but what they are given to keep', async () => {
  const mode = (path: string) => statSync(path).mode & 0o777
  const kept = join(appFolders().data, 'notes.txt')
  writeFileSync(kept, 'x', { mode: 0o640 })
  const own = write('own.txt')
  for (const path of [kept, own]) expect(await core.ask('clipboard:openItem', fileClip(path))).toEqual({ ok: true })
  expect([kept, own].map(mode)).toEqual([0o440, 0o644])
  await core.ask('clipboard:downloadFile', fileClip(kept), { skipConfirm: true })
  expect(mode(join(home, 'Downloads/notes.txt'))).toBe(0o640)
})

it('drags and opens also the pictures that others shared', async () => {
  const shared = {
    ...core.library.upsertItem({ type: 'image', content: PIXEL }),
    id: 'from-bob',
    metadata: { shared: true },
  }
  Object.assign(core.services.sharing, { getItem: (id: string) => (id === shared.id ? shared : null) })
  expect(await core.ask('clipboard:openItem', shared.id)).toEqual({ ok: true })
  await core.ask('clipboard:dragStart', [shared.id])
  await until(() => expect(core.desktop.calls.of('drag.startFileDrag')).toHaveLength(1))
  expect(core.desktop.calls.of('drag.startFileDrag')[0]![1]).toEqual([expect.stringContaining('from-bob.png')])
})

it('finds what plays a video, but no secret one', async () => {
  const id = link('https://youtu.be/abcdefghijk')
  const url = (answer: { url: string } | null) => answer?.url
  expect(url(await core.ask('clipboard:resolveMedia', id))).toContain('controls=0')
  expect(url(await core.ask('clipboard:resolveMedia', id, 'preview'))).not.toContain('controls=0')
  await core.ask('clipboard:toggleSensitive', id)
  expect(await core.ask('clipboard:resolveMedia', id, 'preview')).toBeNull()

  const paths = [write('film.mp4')]
  const film = core.library.upsertItem({ ...textClip(JSON.stringify(paths), { title: 'film.mp4' }), type: 'file' }).id
  expect(await core.ask('clipboard:resolveMedia', film)).toEqual({ kind: 'file', url: `clip-media://play/${film}` })
})

it('drags the files that are here, each once', async () => {
  const path = write('a.txt')
  const picture = core.library.upsertItem({ type: 'image', content: PIXEL, title: 'Image', preview: '[Image]' }).id
  const deleted = fileClip('/deleted.txt')
  const kept = { id: 'a', kind: 'file', sourcePath: '/deleted.txt', snapshotPath: write('kept/deleted.txt') }
  core.library.mergeItemMetadata(deleted, { localAssets: [kept as never] })
  const ids = [fileClip(path, '/gone.txt'), 'unknown', picture, fileClip(path), deleted]
  await core.ask('clipboard:dragStart', ids)
  await until(() => expect(core.desktop.calls.of('drag.startFileDrag')).toHaveLength(1))
  const [window, paths, icon] = core.desktop.calls.of('drag.startFileDrag')[0]!
  expect(window).toBe(core.page)
  expect(paths).toEqual([path, expect.stringMatching(/\.png$/), kept.snapshotPath])
  expect((icon as Uint8Array).length).toBeGreaterThan(0)

  core.desktop.drag.emit('drag-ended', core.page)
  expect(core.told.at(-1)).toEqual(['asking', 'clipboard:dragEnded'])
})

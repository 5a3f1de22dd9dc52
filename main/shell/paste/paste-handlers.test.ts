import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import sharp from 'sharp'
import { afterAll, beforeEach, expect, it, vi } from 'vitest'
import { until } from '../../../test/until.ts'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import { AssetStore } from '../../capture/files/asset-store.ts'
import { SharedClipboard } from '../../capture/clipboard/shared-clipboard.ts'
import { sharedClipToClipboardItem } from '../../../packages/shared/cloud-clips.ts'
import { pngDataUrl } from '../../core/pictures.ts'
import { resetSettings, updateSettings } from '../../core/settings-store.ts'
import { libraryFolder, PIXEL, textClip } from '../../../test/library-fixture.ts'
import { createShareSync } from '../../sharing/share-sync.ts'
import { createAccountlessSync } from '../../sync/accountless-sync.ts'
import { CurrentClip } from './current-clip.ts'
import { createForegroundPaste } from './foreground-paste.ts'
import { createPasteHandlers } from './paste-handlers.ts'
import { PasteTurns } from './paste-turns.ts'
import type { Overlay } from '../overlay/overlay.ts'

const folder = libraryFolder()
const library = folder.open()
afterAll(() => folder.remove())

function shell() {
  const desktop = createMemoryDesktop()
  const overlay = { isOverlayVisible: vi.fn(() => true), hideOverlay: vi.fn() }
  const pasteAutomation = { simulatePaste: vi.fn(), isOutdated: vi.fn(() => false) }
  const events = { toOverlay: vi.fn(), toEveryWindow: vi.fn(), toWindow: vi.fn() }
  const syncEngine = createAccountlessSync({ library, assets: new AssetStore({ rootDir: folder.folder }) })
  const deps = {
    desktop,
    events,
    library,
    clipboard: new SharedClipboard(desktop.clipboard),
    syncEngine,
    sharing: createShareSync({ syncEngine, library }),
    overlay: overlay as unknown as Overlay,
    pasteAutomation: pasteAutomation as never,
    pasteTurns: new PasteTurns(desktop.keyboard),
    currentClip: new CurrentClip(),
    remoteCopies: { noteLocalCopy: vi.fn() },
  }
  const read = async () => {
    const snapshot = await desktop.clipboard.snapshot()
    await desktop.clipboard.load(snapshot, ['text/plain', 'text/html'])
    return snapshot
  }
  return { ...deps, overlay, pasteAutomation, read, deps, handlers: createPasteHandlers(deps) }
}

beforeEach(() => void resetSettings())

/** As the shelf waits for it. */
const isPasted = ({ pasteTurns }: { pasteTurns: PasteTurns }) =>
  pasteTurns.handOver(
    async () => {},
    async () => {},
  )

it('pastes a clip, moves it to the front and sends the keys once the overlay is gone', async () => {
  const { id } = library.upsertItem(textClip('first'))
  library.upsertItem(textClip('second'))
  const { handlers, read, overlay, pasteAutomation, currentClip, deps } = shell()
  const toOtherDevices = vi.spyOn(deps.syncEngine, 'publishCopyEvent')
  expect(await handlers.handleClipboardPaste(id)).toMatchObject({ id, copyCount: 2 })
  expect(toOtherDevices).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id }))
  expect((await read()).text()).toBe('first')
  expect(library.getQuickPasteItems('recent')[0]?.id).toBe(id)
  expect([overlay.hideOverlay, deps.remoteCopies.noteLocalCopy].map((call) => call.mock.calls.length)).toEqual([1, 1])
  expect(currentClip.getCurrentClipboardId()).toBe(id)
  expect(pasteAutomation.simulatePaste).not.toHaveBeenCalled()
  await until(() => expect(pasteAutomation.simulatePaste).toHaveBeenCalled())

  updateSettings({ closeOverlayOnPaste: false })
  await handlers.handleClipboardPaste(id)
  expect(overlay.hideOverlay).toHaveBeenCalledTimes(1)
  expect(await handlers.handleClipboardPaste('gone')).toBeNull()
})

it('pastes also when the disk is full, and nothing when the clipboard cannot be written', async () => {
  const { id } = library.upsertItem(textClip('wanted'))
  const { handlers, read, desktop, overlay, pasteAutomation } = shell()
  const full = vi.spyOn(library, 'bumpItem').mockImplementation(() => {
    throw new Error('database or disk is full')
  })
  expect(await handlers.handleClipboardPaste(id)).toMatchObject({ id, copyCount: 1 })
  full.mockRestore()
  expect((await read()).text()).toBe('wanted')
  await until(() => expect(pasteAutomation.simulatePaste).toHaveBeenCalledOnce())

  vi.spyOn(desktop.clipboard, 'write').mockRejectedValue(new Error('The clipboard could not be taken'))
  await expect(handlers.handleClipboardPaste(id)).rejects.toThrow('could not be taken')
  await expect(handlers.handleClipboardPasteMany([id, id], undefined, true)).rejects.toThrow('could not be taken')
  await new Promise((resolve) => setTimeout(resolve, 400))
  expect([overlay.hideOverlay, pasteAutomation.simulatePaste].map((call) => call.mock.calls.length)).toEqual([1, 1])
})

it('leaves the clipboard alone for a file that is nowhere any more, and says why', async () => {
  const clip = library.upsertItem({ ...textClip('["/nowhere/report.pdf"]'), type: 'file' })
  const { handlers, read, desktop } = shell()
  for (const use of [handlers.handleClipboardPaste, handlers.handleClipboardCopy])
    await expect(use(clip.id)).rejects.toThrow('The original source is missing')
  expect((await read()).formats).toEqual([])
  expect(library.getItem(clip.id)?.copyCount).toBe(1)
  expect(desktop.calls.made.find(({ name }) => name === 'dialogs.notify')?.args[0]).toMatchObject({
    title: 'Vellumate — file not available',
  })
})

it('pastes those files of a clip that are there, and forgets none', async () => {
  const files = [join(folder.folder, 'here.txt'), '/unplugged/there.txt']
  writeFileSync(files[0]!, 'words')
  const clip = library.upsertItem({ ...textClip(JSON.stringify(files)), type: 'file' })
  const { handlers, read, desktop } = shell()
  await handlers.handleClipboardPastePlain(clip.id)
  expect(desktop.calls.of('dialogs.notify')).toMatchObject([[{ body: '1 of the copied files is not there any more.' }]])
  expect((await read()).text()).toBe(files[0])
  expect(library.getItem(clip.id)?.content).toBe(clip.content)
})

it('refuses a clip whose key is lost', async () => {
  const { id } = library.upsertItem(textClip('sealed'))
  const envelope = `enc:v1:${Buffer.alloc(40).toString('base64')}`
  const damaged = new Database(library.path)
  damaged.prepare('UPDATE clipboard_items SET content = ? WHERE id = ?').run(envelope, id)
  damaged.close()
  const { handlers, read } = shell()
  await expect(handlers.handleClipboardPaste(id)).rejects.toThrow('cannot be read any more')
  await expect(handlers.handleClipboardPasteMany([id], undefined, true)).rejects.toThrow('cannot be read any more')
  expect((await read()).formats).toEqual([])
  // A text may look like one.
  await handlers.handleClipboardPaste(library.upsertItem(textClip(envelope)).id)
  expect((await read()).text()).toBe(envelope)
})

it('pastes several clips as one text, with what they say kept as text', async () => {
  const ids = ['<b>one</b>', 'two'].map((text) => library.upsertItem(textClip(text)).id)
  const picture = library.upsertItem({ type: 'image', content: PIXEL, preview: '[Image]', title: 'Image' }).id
  const { handlers, read } = shell()
  const answer = await handlers.handleClipboardPasteMany([...ids, 'gone', picture], '\n', false)
  expect(answer).toEqual({ ok: true, text: '<b>one</b>\n\ntwo', count: 3 })
  const html = (await read()).html()
  expect(html).toContain('<p>&lt;b&gt;one&lt;/b&gt;</p><p>two</p>')
  expect(html).toMatch(/<img src="data:image\//)
  expect(await handlers.handleClipboardPasteMany(['gone'], undefined, true)).toMatchObject({ ok: false })
})

it('keeps the formatting of each of several clips, and the indentation of code', async () => {
  const clips = [
    textClip('Download', { metadata: { html: '<meta charset="utf-8"><a href="https://a.example/">Download</a>' } }),
    textClip('bold', {
      metadata: { html: '<html><head><style>p {}</style></head><body><p><b>bold</b></p></body></html>' },
    }),
    textClip('if (a) {\n  b()\n}', { type: 'code' }),
    textClip('a list\n\t- of  things'),
  ]
  const { handlers, read } = shell()
  await handlers.handleClipboardPasteMany(
    clips.map((clip) => library.upsertItem(clip).id),
    undefined,
    false,
  )
  expect((await read()).html()).toContain(
    '<p><a href="https://a.example/">Download</a></p><div><p><b>bold</b></p></div><pre>if (a) {\n  b()\n}</pre>' +
      '<p>a list<br>&nbsp;&nbsp;&nbsp;&nbsp;- of&nbsp;&nbsp;things</p>',
  )
})

it('pastes pictures alone as files, and beside a text inside it, each of them', async () => {
  const pictures = [PIXEL, `${PIXEL} `].map((content) => library.upsertItem({ type: 'image', content }).id)
  const { handlers, read } = shell()
  expect(await handlers.handleClipboardPasteMany(pictures, undefined, false)).toEqual({ ok: true, text: '', count: 2 })
  expect((await read()).formats).toContain('text/uri-list')

  const page = library.upsertItem({ type: 'html', content: `<img src="${PIXEL}"><img src="${PIXEL}">` }).id
  const text = library.upsertItem(textClip('beside')).id
  await handlers.handleClipboardPasteMany([page, text], undefined, false)
  expect((await read()).html().match(/<img/g)).toHaveLength(2)
})

it('pastes a picture of another device in full size, not the small one that came first', async () => {
  const square = async (width: number) =>
    pngDataUrl(
      await sharp({ create: { width, height: width, channels: 3, background: '#f00' } })
        .png()
        .toBuffer(),
    )
  const [small, full] = [await square(3), await square(9)]
  const { id } = library.upsertItem({ type: 'image', content: small, metadata: { storagePath: 'users/ann/full' } })
  const { deps, handlers, desktop } = shell()
  vi.spyOn(deps.syncEngine, 'resolveFullResImage').mockImplementation(async (clip) => {
    library.upgradeRemoteImageContent(clip.id, full)
    return full
  })
  await handlers.handleClipboardPaste(id)
  expect((await sharp(desktop.clipboard.now.bytes('image/png')).metadata()).width).toBe(9)
})

it('pastes no clip that was deleted meanwhile', async () => {
  const { id } = library.upsertItem(textClip('thrown away'))
  library.softDeleteItem(id)
  const { deps, read } = shell()
  expect(await createForegroundPaste(deps).pasteItemById(id)).toBe(false)
  expect((await read()).formats).toEqual([])
})

it('quick paste follows the order of the shelf and keeps it', async () => {
  const ids = ['x', 'y', 'z'].map((text) => library.upsertItem(textClip(text)).id)
  const { deps, read, currentClip } = shell()
  const paste = createForegroundPaste(deps)
  paste.setQuickPasteVisibleOrder([ids[1]!, ids[0]!])
  expect(await paste.performQuickPaste(2)).toBe(true)
  expect((await read()).text()).toBe('x')
  expect(currentClip.getCurrentClipboardId()).toBe(ids[0])
  expect(library.getItem(ids[0]!)?.copyCount).toBe(1)
  updateSettings({ quickPasteEnabled: false })
  expect(await paste.performQuickPaste(1)).toBe(false)
})

it('pastes what others shared by its number and from the queue, and keeps it out of the history', async () => {
  library.upsertItem(textClip('own secret'))
  const { deps, read } = shell()
  const clip = {
    type: 'text',
    preview: '',
    title: '',
    hash: 'h',
    sharedByUid: 'bob',
    sharedByEmail: '',
    sharedAt: 1,
  } as const
  const shared = sharedClipToClipboardItem({ ...clip, id: 'from-bob', content: 'the plan', collectionId: null })
  vi.spyOn(deps.sharing, 'getItem').mockImplementation((id) => (id === shared.id ? shared : null))
  const paste = createForegroundPaste(deps)
  paste.setQuickPasteVisibleOrder([shared.id])
  for (const act of [() => paste.performQuickPaste(1), () => paste.pasteItemById(shared.id)]) {
    deps.desktop.clipboard.copy({ text: 'before' })
    expect(await act()).toBe(true)
    expect((await read()).text()).toBe('the plan')
  }
  expect(deps.events.toOverlay).not.toHaveBeenCalled()
})

it('drops the pastes that waited until the user had answered a question of the desktop', async () => {
  const ids = ['x', 'y'].map((text) => library.upsertItem(textClip(text)).id)
  const { deps, read, pasteAutomation } = shell()
  const paste = createForegroundPaste(deps)
  pasteAutomation.simulatePaste.mockImplementation(async () => void pasteAutomation.isOutdated.mockReturnValue(true))
  expect(await Promise.all(ids.map((id) => paste.pasteItemById(id)))).toEqual([true, false])
  expect((await read()).text()).toBe('x')
})

it('opens the shelf once the paste before it is done, or takes too long', async () => {
  const { id } = library.upsertItem(textClip('first'))
  const { deps, pasteAutomation } = shell()
  void createForegroundPaste(deps).pasteItemById(id)
  await isPasted(deps)
  expect(pasteAutomation.simulatePaste).toHaveBeenCalledOnce()
  pasteAutomation.simulatePaste.mockReturnValue(new Promise(() => {}))
  void createForegroundPaste(deps).pasteItemById(id)
  await isPasted(deps)
})

it('keys pressed faster than programs paste still bring each its own clip', async () => {
  const ids = ['x', 'y', 'z'].map((text) => library.upsertItem(textClip(text)).id)
  const { deps, read, pasteAutomation } = shell()
  const pasted: string[] = []
  pasteAutomation.simulatePaste.mockImplementation(async () => void pasted.push((await read()).text()))
  const paste = createForegroundPaste(deps)
  await Promise.all(ids.map((id) => paste.pasteItemById(id)))
  await isPasted(deps)
  expect(pasted).toEqual(['x', 'y', 'z'])
  expect(deps.events.toOverlay).toHaveBeenLastCalledWith('clipboard:new', expect.objectContaining({ id: ids[2] }))
})

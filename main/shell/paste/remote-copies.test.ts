import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { until } from '../../../test/until.ts'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import { libraryFolder, textClip } from '../../../test/library-fixture.ts'
import { quiet } from '../../../test/memory-cloud.ts'
import { ClipboardMonitor } from '../../capture/clipboard-monitor.ts'
import { SharedClipboard } from '../../capture/clipboard/shared-clipboard.ts'
import { computeClipHash } from '../../core/content-hash.ts'
import { resetSettings, updateSettings } from '../../core/settings-store.ts'
import type { ClipboardDatabase } from '../../library/clipboard-database.ts'
import { CurrentClip } from './current-clip.ts'
import { unprovenHash } from '../../../packages/shared/unproven-clips.ts'
import { createRemoteCopies, type RemoteCopies } from './remote-copies.ts'

let folder: ReturnType<typeof libraryFolder>
let library: ClipboardDatabase
let desktop: ReturnType<typeof createMemoryDesktop>
let monitor: ClipboardMonitor
let copies: RemoteCopies
const materializeFileClip = vi.fn<() => Promise<string[]>>()
let seq: number
let now: number
let userId: string

beforeEach(() => {
  folder = libraryFolder()
  library = folder.open()
  desktop = createMemoryDesktop()
  const clipboard = new SharedClipboard(desktop.clipboard)
  monitor = new ClipboardMonitor({ database: library, clipboard })
  copies = createRemoteCopies({
    desktop,
    library,
    clipboard,
    monitor,
    syncEngine: { materializeFileClip, resolveFullResImage: vi.fn(), getState: () => ({ userId }) } as never,
    currentClip: new CurrentClip(),
  })
  monitor.setOnCapture((clip) => {
    if (!copies.isRemoteEcho(clip)) copies.noteLocalCopy()
  })
  seq = 0
  userId = 'ann'
  now = Date.now()
  vi.spyOn(Date, 'now').mockImplementation(() => now)
  vi.spyOn(console, 'log').mockReturnValue()
  resetSettings()
  updateSettings({ cloudSyncEnabled: true, autoCopyRemoteClipboard: true, notifyOnRemoteCopy: true })
})
afterEach(() => {
  monitor.stop()
  vi.restoreAllMocks()
  folder.remove()
})

const arrive = (
  text: string,
  { ago = 100, hash, ...metadata }: { ago?: number; sensitive?: boolean; hash?: string; html?: string } = {},
) => {
  const at = now - ago
  const clip = library.upsertItem({
    ...textClip(text, { createdAt: at, updatedAt: at }),
    hash,
    metadata: { deviceId: 'phone', deviceName: 'Phone', contentEventAt: at, ...metadata },
    remote: true,
  })
  const event = { eventId: `phone-${++seq}`, seq, hash: clip.hash, deviceId: 'phone', capturedAt: at }
  return { clip, apply: () => copies.applyHandoffAutoCopy(clip, event) }
}

it('puts a copy of another device on the clipboard once, says so, and does not take it for a copy made here', async () => {
  const { clip, apply } = arrive('from the phone 🎉')
  copies.maybeAutoCopyFromHistory(clip)
  expect(await apply()).toBe(true)
  expect(desktop.clipboard.now.text).toBe('from the phone 🎉')
  expect(desktop.dialogs.notices).toMatchObject([
    { title: 'Vellumate — Universal Clipboard', body: 'Copied from Phone: from the phone 🎉' },
  ])
  await monitor.captureNow()
  expect(library.getAllItems()).toMatchObject([{ copyCount: 1 }])
  // A clipboard manager that takes the text over copies it once more.
  expect(copies.isRemoteEcho(clip)).toBe(true)
  // They do so at once.
  now += 2001
  expect(copies.isRemoteEcho(clip)).toBe(false)
  // After another copy it is the user's own.
  await arrive('again').apply()
  const again = library.getAllItems()[0]!
  desktop.clipboard.copy({ text: 'mine' })
  await monitor.captureNow()
  expect(copies.isRemoteEcho(again)).toBe(false)
})

it('puts a text on the clipboard that lay there with another link under it', async () => {
  const links = ['<a href="https://one.example">Download</a>', '<a href="https://two.example">Download</a>']
  desktop.clipboard.copy({ text: 'Download', html: links[0]! })
  await monitor.captureNow()
  for (const html of [links[1]!, links[0]!]) {
    now += 3000
    await arrive('Download', { html }).apply()
    expect(desktop.clipboard.now.html).toBe(html)
  }
})

it('takes a copy of another device that was deleted there for one made here when it comes again', async () => {
  const { clip, apply } = arrive('from the phone')
  await apply()
  expect(copies.isRemoteEcho(clip)).toBe(true)
  // Deleted on the phone, it is wanted again by whoever copies it here.
  library.trashItemsByHash(clip.hash, now)
  expect(copies.isRemoteEcho(clip)).toBe(false)
})

it.each([
  ['copied a second ago', 1000, 'mine'],
  ['copied three seconds ago', 3000, 'theirs'],
])('what the user %s here', async (_when, ago, expected) => {
  desktop.clipboard.copy({ text: 'mine' })
  await monitor.captureNow()
  now += ago
  await arrive('theirs').apply()
  expect(desktop.clipboard.now.text).toBe(expected)
})

it.each([
  ['the program ended that it was copied in', () => desktop.clipboard.copy({})],
  [
    'something else was copied during a pause',
    () => {
      monitor.setCapturePolicy({ pausedUntil: now + 60_000 })
      desktop.clipboard.copy({ text: 'during the pause' })
    },
  ],
])('puts a text on the clipboard that lay there until %s', async (_when, change) => {
  desktop.clipboard.copy({ text: 'on both' })
  await monitor.captureNow()
  change()
  await monitor.captureNow()
  now += 10_000
  await arrive('on both').apply()
  expect(desktop.clipboard.now.text).toBe('on both')
})

it('never replaces a copy that capture has yet to see, nor one that the rules keep out of the library', async () => {
  desktop.clipboard.copy({ text: 'just now' })
  await arrive('theirs').apply()
  expect(desktop.clipboard.now.text).toBe('just now')
  expect(library.getAllItems().map(({ content }) => content)).toContain('just now')

  now += 60_000
  monitor.setMaxItemBytes(3)
  desktop.clipboard.copy({ text: 'too long to keep' })
  await arrive('theirs again').apply()
  expect(desktop.clipboard.now.text).toBe('too long to keep')
})

it.each([
  ['sensitive', { sensitive: true }, {}],
  ['readable in an encrypted account', { hash: unprovenHash('c1') }, {}],
  ['a minute old', { ago: 60_001 }, {}],
  ['unwanted', {}, { autoCopyRemoteClipboard: false }],
])('leaves the clipboard alone when a copy is %s, by both ways', async (_why, clipOptions, settings) => {
  updateSettings(settings)
  const { clip, apply } = arrive('theirs', clipOptions)
  copies.maybeAutoCopyFromHistory(clip)
  await quiet()
  expect(await apply()).toBe(true)
  expect(desktop.clipboard.now.text).toBe('')
})

it('spares a copy that the user makes while the clipboard is looked at', async () => {
  const { calls, clipboard } = desktop
  clipboard.copy({ text: 'before' })
  const goOn = calls.hold('clipboard.load')
  const applied = arrive('from the phone').apply()
  await until(() => expect(calls.of('clipboard.load')).toHaveLength(1))
  clipboard.copy({ text: 'mine' })
  goOn()
  await applied
  expect(clipboard.now.text).toBe('mine')
  expect(library.getAllItems().map(({ content }) => content)).toContain('mine')
})

it('keeps the newer of two copies whose events were missed, in whatever order they come', async () => {
  const [newer, older] = [arrive('newer', { ago: 1000 }), arrive('older', { ago: 6000 })]
  copies.maybeAutoCopyFromHistory(newer.clip)
  copies.maybeAutoCopyFromHistory(older.clip)
  await until(() => expect(desktop.clipboard.now.text).toBe('newer'))
  await older.apply()
  expect(desktop.clipboard.now.text).toBe('newer')
})

it('brings each version of a file, also of one that the user has copied from the same path here', async () => {
  const [mine, fetched] = ['notes.txt', 'fetched.txt'].map((name) => join(folder.folder, name))
  for (const path of [mine!, fetched!]) writeFileSync(path, '')
  materializeFileClip.mockResolvedValue([fetched!])
  const hash = computeClipHash('file', JSON.stringify([mine]))
  const comes = (sha256: string) => {
    now += 3000
    const metadata = { deviceId: 'phone', contentEventAt: now, files: [{ sha256 }] }
    copies.maybeAutoCopyFromHistory(library.upsertItem({ type: 'file', content: '', hash, metadata, remote: true }))
  }
  const onClipboard = () => desktop.clipboard.now.bytes('text/uri-list').toString().trim()
  comes('first')
  await until(() => expect(onClipboard()).toBe(`file://${fetched}`))
  await until(() => expect(desktop.dialogs.notices).toHaveLength(1))
  comes('edited')
  await until(() => expect(materializeFileClip).toHaveBeenCalledTimes(2))

  desktop.clipboard.copy({ raw: { 'text/uri-list': Buffer.from(`file://${mine}`) } })
  await monitor.captureNow()
  expect(copies.isRemoteEcho({ hash })).toBe(false)
  comes('edited once more')
  await until(() => expect(onClipboard()).toBe(`file://${fetched}`))
})

it('puts no file on the clipboard that was deleted while it came', async () => {
  const clip = library.upsertItem({ type: 'file', content: '', metadata: { deviceId: 'phone' }, remote: true })
  materializeFileClip.mockClear().mockImplementationOnce(async () => {
    library.softDeleteItem(clip.id)
    return [join(folder.folder, 'film.mp4')]
  })
  const event = { hash: clip.hash, deviceId: 'phone', capturedAt: now }
  for (const eventId of ['phone-1', 'phone-2'])
    await copies.applyHandoffAutoCopy(clip, { ...event, eventId, seq: ++seq })
  expect(materializeFileClip).toHaveBeenCalledOnce()
  expect(desktop.clipboard.now.text).toBeFalsy()
  expect(desktop.dialogs.notices).toEqual([])
})

it('leaves a clip of the history alone that is dated ahead: it may be of last week, by a wrong clock', async () => {
  copies.maybeAutoCopyFromHistory(arrive('of tomorrow', { ago: -86_400_000 }).clip)
  await arrive('of today').apply()
  expect(desktop.clipboard.now.text).toBe('of today')
})

it('takes later copies also after this clock was put back', async () => {
  desktop.clipboard.copy({ text: 'mine' })
  await monitor.captureNow()
  now += 3000
  await arrive('before').apply()
  now -= 3_600_000
  await arrive('afterwards').apply()
  expect(desktop.clipboard.now.text).toBe('afterwards')
})

it('takes copies also of the account that signs in next, which has had fewer of them', async () => {
  await arrive('one').apply()
  await arrive('of Ann').apply()
  userId = 'bob'
  seq = 0
  await arrive('of Bob').apply()
  expect(desktop.clipboard.now.text).toBe('of Bob')
})

it('puts only the newest of several copies on the clipboard of a device that comes back', async () => {
  for (const ago of [50_000, 40_000, 30_000]) copies.maybeAutoCopyFromHistory(arrive(`${ago} ago`, { ago }).clip)
  await until(() => expect(desktop.clipboard.now.text).toBe('30000 ago'))
  expect(desktop.dialogs.notices).toHaveLength(1)
})

it('never overwrites what the user copies while it is being put there', async () => {
  for (let turns = 0; turns < 40; turns++) {
    now += 60_000
    const applied = arrive(`theirs ${turns}`).apply()
    for (let turn = 0; turn < turns; turn++) await Promise.resolve()
    desktop.clipboard.copy({ text: `mine ${turns}` })
    await applied
    expect(desktop.clipboard.now.text).toBe(`mine ${turns}`)
  }
})

import { afterAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { SIGNED_OUT_STATE, type DeviceApproval } from '../../../packages/shared/sync-records.ts'
import { resetSettings, updateSettings } from '../../core/settings-store.ts'
import { startCore } from '../../../test/handler-fixture.ts'
import { libraryFolder, PIXEL, textClip } from '../../../test/library-fixture.ts'
import { until } from '../../../test/until.ts'
import type { ForegroundSource } from '../../capture/sources/foreground-source.ts'
import { imageCaptioner } from '../../library/ai/image-captioner.ts'
import { searchContextEnricher } from '../../library/ai/search-context-enricher.ts'
import type { CoreServices } from '../../services/core-services.ts'
import { CurrentClip } from '../paste/current-clip.ts'
import { createAccountlessSync } from '../../sync/accountless-sync.ts'
import type { SyncCallbacks } from '../../sync/sync-engine.ts'
import { CloudPushSchedule } from './cloud-push-schedule.ts'
import { createCaptureHandler, wireEvents } from './event-wiring.ts'
import { createApprovalWatch, wireSync } from './sync-wiring.ts'

const folder = libraryFolder()
const library = folder.open()
afterAll(() => folder.remove())
beforeEach(() => void resetSettings())

function capture(pushes = { scheduleSyncPush: vi.fn(), forget: vi.fn() } as unknown as CloudPushSchedule) {
  const events = { toOverlay: vi.fn(), toEveryWindow: vi.fn(), toWindow: vi.fn() }
  const currentClip = new CurrentClip()
  const services = {
    library,
    events,
    currentClip,
    syncEngine: { deleteItem: vi.fn(), noteCopy: vi.fn() },
    tray: { refreshTrayMenu: vi.fn() },
    embeddingService: { scheduleIndex: vi.fn() },
    remoteCopies: { noteLocalCopy: vi.fn(), isRemoteEcho: vi.fn(() => false) },
  } as unknown as CoreServices
  const handle = createCaptureHandler(services, pushes)
  const copy = (content: string): ClipboardItem => {
    const clip = library.upsertItem(textClip(content))
    handle(clip)
    return clip
  }
  return { ...services, handle, copy, events, currentClip, pushes }
}

it('smart mode takes back a copy that was replaced at once, but never an older clip or a pinned one', () => {
  const old = library.upsertItem(textClip('an address kept for years'))
  updateSettings({ captureMode: 'smart' })
  const { copy, events } = capture()

  const passing = copy('typed half')
  copy('typed whole')
  expect(library.getItem(passing.id)).toBeNull()
  expect(events.toOverlay).toHaveBeenCalledWith('clipboard:deleted', [passing.id])

  copy('an address kept for years')
  const pinned = copy('something else')
  library.togglePin(pinned.id)
  copy('and another')
  expect(library.getItem(old.id)).not.toBeNull()
  expect(library.getItem(pinned.id)).not.toBeNull()
})

it('sends no copy before it can be known where it comes from, and none that another one replaced at once', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  updateSettings({ captureMode: 'smart', cloudSyncEnabled: true })
  const pushItem = vi.fn(async (_clip: ClipboardItem) => {})
  const syncEngine = { pushItem, patchItemMetadata: vi.fn() }
  const { copy } = capture(new CloudPushSchedule({ library, syncEngine, isSyncOn: () => true }))
  copy('half a password')
  vi.advanceTimersByTime(1000)
  expect(pushItem).not.toHaveBeenCalled()
  const whole = copy('a whole sentence')
  vi.advanceTimersByTime(60_000)
  expect(pushItem.mock.calls).toMatchObject([[{ id: whole.id }, { handoff: true }]])
})

it('a source that becomes known late changes the clip and nothing else', () => {
  updateSettings({ captureMode: 'smart' })
  const { handle, copy, events, currentClip } = capture()
  const first = copy('first copy')
  updateSettings({ captureMode: 'automatic' })
  const second = copy('second copy')
  updateSettings({ captureMode: 'smart' })
  events.toOverlay.mockClear()
  handle(first, true)
  expect(events.toOverlay.mock.calls).toEqual([['clipboard:updated', first]])
  expect(currentClip.getCurrentClipboardId()).toBe(second.id)
  expect(library.getItem(second.id)).not.toBeNull()
})

it('sends no copy back to the account from which it came', () => {
  const { copy, events, pushes, syncEngine, remoteCopies } = capture()
  vi.mocked(remoteCopies.isRemoteEcho).mockReturnValue(true)
  copy('from the phone')
  expect(events.toOverlay).toHaveBeenCalledWith('clipboard:new', expect.anything())
  for (const tell of [pushes.scheduleSyncPush, syncEngine.noteCopy, remoteCopies.noteLocalCopy])
    expect(tell).not.toHaveBeenCalled()
})

it('sends a picture to the shelf without its content', () => {
  const { handle, events } = capture()
  handle(library.upsertItem({ type: 'image', content: PIXEL }))
  expect(events.toOverlay).toHaveBeenCalledWith(
    'clipboard:new',
    expect.objectContaining({ type: 'image', content: '' }),
  )
})

it('tells of a device once, and again when it comes back; of a flood once', () => {
  const fresh = createApprovalWatch()
  const ask = (id: string) => ({ id, approval: 'review' }) as DeviceApproval
  expect(fresh([ask('a'), ask('b'), { ...ask('c'), approval: 'waiting' }])).toHaveLength(2)
  expect(fresh([ask('a')])).toHaveLength(0)
  expect(fresh([ask('a'), ask('b')]).map(({ id }) => id)).toEqual(['b'])
  const many = (count: number) => Array.from({ length: count }, (_, i) => ask(`f${i}`))
  expect([many(50), many(90)].map((pending) => fresh(pending, true).length)).toEqual([1, 0])
  expect([fresh([]), fresh([ask('a')])].map(({ length }) => length)).toEqual([0, 1])
})

it.each([
  ['comes up with', null, 1],
  ['leaves it to the settings window, which shows', { isVisible: async () => true }, 0],
])('the shelf %s a new recovery code', async (_name, settings, shown) => {
  const overlay = { showOverlay: vi.fn() }
  const setCallbacks = vi.fn()
  wireSync({
    desktop: { dialogs: {} },
    events: { toEveryWindow: vi.fn(), toOverlay: vi.fn() },
    sharing: { startIfNeeded: vi.fn() },
    syncEngine: { setCallbacks, encryption: { qrLink: { authChanged: vi.fn() } } },
    settingsWindow: { getSettingsWindow: () => settings },
    overlay,
    remoteCopies: {},
  } as unknown as CoreServices)
  const { state } = setCallbacks.mock.lastCall![0] as { state: (state: object) => void }
  for (let time = 0; time < 2; time++) state({ ...SIGNED_OUT_STATE, e2eeRecoveryCode: 'K7QD' })
  await new Promise(setImmediate)
  expect(overlay.showOverlay).toHaveBeenCalledTimes(shown)
})

/** Capture, library, paste and shelf as the program connects them, around an account that only writes down what it gets. */
function connected() {
  let account!: SyncCallbacks
  const front = { appName: '' }
  const cloud = { pushItem: vi.fn(async () => {}), noteCopy: vi.fn(), takeBackItem: vi.fn(async () => {}) }
  const core = startCore({
    foregroundSource: () =>
      until(() => {
        expect(front.appName).not.toBe('')
        return { ...front } as ForegroundSource
      }),
    createSync: (deps) => ({
      ...createAccountlessSync(deps),
      ...cloud,
      getState: () => ({ ...SIGNED_OUT_STATE, userId: 'ann' }),
      setCallbacks: (callbacks) => void (account = callbacks),
    }),
  })
  updateSettings({ cloudSyncEnabled: true, autoCopyRemoteClipboard: true })
  const pushes = wireEvents(core.services)
  onTestFinished(() => {
    pushes.stop()
    core.stop()
  })
  const copy = async (text: string) => {
    front.appName = ''
    core.desktop.clipboard.copy({ text })
    await core.monitor.captureNow()
    return core.library.getAllItems(1)[0]!
  }
  return { ...core, account, cloud, copy, tellSource: (appName: string) => void (front.appName = appName) }
}

it('sends a copy to the account once its source is known, and none that a rule of the user takes back', async () => {
  const { cloud, copy, monitor, tellSource, library, told } = connected()
  const kept = await copy('for all my devices')
  expect(cloud.noteCopy).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id: kept.id }))
  expect(cloud.pushItem).not.toHaveBeenCalled()
  tellSource('Notes')
  await until(() =>
    expect(cloud.pushItem).toHaveBeenCalledWith(expect.objectContaining({ id: kept.id }), { handoff: true }),
  )

  monitor.setIgnoredApps(['Vault'])
  const withdrawn = await copy('for nobody')
  tellSource('Vault')
  await until(() => expect(cloud.takeBackItem).toHaveBeenCalledWith(expect.objectContaining({ id: withdrawn.id })))
  expect(library.getAllItems()).toMatchObject([{ id: kept.id }])
  expect(cloud.pushItem).toHaveBeenCalledTimes(1)

  monitor.setMaxItemBytes(10)
  await copy('longer than the user wants to keep')
  expect(
    told
      .filter(([, channel]) => channel === 'clipboard:current')
      .at(-1)
      ?.at(-1),
  ).toBeNull()
})

it('tells the shelf of what the limits erase, the search of each copy, and the user of a full disk', async () => {
  const { copy, desktop, library, monitor, services, told } = connected()
  const old = library.upsertItem(textClip('old', { updatedAt: Date.now() - 40 * 86_400_000 }))
  const { id } = await copy('new')
  expect(services.embeddingService.scheduleIndex).toHaveBeenCalledWith(undefined, id)
  monitor.setRetention({ maxDays: 30, maxCount: 1 })
  await monitor.runRetention()
  expect(told).toContainEqual(['overlay', 'clipboard:deleted', [old.id]])

  const full = Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  const store = vi.fn(() => {
    throw full
  })
  vi.spyOn(library, 'prepareCopy').mockResolvedValue({ store, discard: vi.fn() })
  await copy('while the disk is full')
  expect(desktop.dialogs.notices).toMatchObject([{ title: 'Your disk is full' }])
})

it('brings what other devices do to the shelf, this clipboard, capture and the limits of the history', async () => {
  const { account, desktop, library, monitor, told } = connected()
  const retention = vi.spyOn(monitor, 'runRetention')
  const arrive = (text: string) =>
    library.upsertItem({ ...textClip(text), metadata: { deviceId: 'phone' }, remote: true })
  const clip = arrive('came with the history')
  account.remoteItem(clip)
  expect(told).toContainEqual(['overlay', 'clipboard:new', expect.objectContaining({ id: clip.id })])
  await until(() => expect(desktop.clipboard.now.text).toBe('came with the history'))
  const live = arrive('came at once')
  const event = { eventId: 'phone-1', seq: 1, hash: live.hash, deviceId: 'phone', capturedAt: Date.now() }
  expect(await account.remoteCopy(live, event)).toBe(true)
  expect(desktop.clipboard.now.text).toBe('came at once')

  account.remoteDelete([clip.id])
  await until(() => expect(told).toContainEqual(['overlay', 'clipboard:deleted', [clip.id]]))
  account.captureRulesApplied({
    websiteCaptureMode: 'blocklist',
    blockedWebsites: ['news.example'],
    allowedWebsites: [],
  })
  const fromNews = { sourceUrl: 'https://news.example/' } as ForegroundSource
  expect(monitor.shouldIgnore(fromNews, { type: 'text', content: 'today', metadata: {} } as never, [])).toBe(true)
  await until(() => expect(retention).toHaveBeenCalledOnce())
})

it('tells every window of collections and snippets from other devices, and the user of a clip that stays here', () => {
  const { account, desktop, told } = connected()
  account.remoteCollections()
  account.remoteSnippets()
  account.skipped({ id: 'film', reason: 'too large' })
  for (const channel of ['collections:updated', 'snippets:updated']) expect(told).toContainEqual(['all', channel])
  expect(desktop.dialogs.notices).toMatchObject([{ body: expect.stringContaining('too large') }])
})

it('tells the user of a device that asks for the key, and each account once how long clips are kept', () => {
  const { account, desktop, syncEngine } = connected()
  const pushRetention = vi.spyOn(syncEngine, 'pushRetentionConfig')
  updateSettings({ historyRetentionSetAt: 9 })
  const pendingDeviceApprovals = [{ id: 'a', approval: 'review', deviceName: 'Phone' } as DeviceApproval]
  for (const userId of ['ann', 'ann', 'bob'])
    account.state({ ...SIGNED_OUT_STATE, enabled: true, userId, pendingDeviceApprovals })
  expect(pushRetention).toHaveBeenCalledTimes(2)
  expect(desktop.dialogs.notices).toMatchObject([{ title: 'Vellumate — approve a new device?' }])
})

it('asks the AI only for what the settings allow', async () => {
  const [captions, contexts] = [vi.spyOn(imageCaptioner, 'init'), vi.spyOn(searchContextEnricher, 'init')]
  const queued = vi.spyOn(imageCaptioner, 'enqueue')
  const { account, desktop, library } = connected()
  const allowed = (aiEnabled: boolean, aiImageCaptions: boolean) => {
    updateSettings({ aiEnabled, aiImageCaptions })
    return [captions, contexts].map((init) => init.mock.lastCall![0].canRun())
  }
  expect([allowed(false, true), allowed(true, false), allowed(true, true)]).toEqual([
    [false, false],
    [false, true],
    [true, true],
  ])
  // The device on which it was copied describes it.
  const metadata = { deviceId: 'phone' }
  account.remoteItem(library.upsertItem({ type: 'image', content: PIXEL, title: 'old', metadata, remote: true }))
  await until(() => expect(desktop.clipboard.now.formats).toContain('image/png'))
  expect(queued).not.toHaveBeenCalled()
})

import { afterAll, beforeEach, expect, it, vi } from 'vitest'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { SIGNED_OUT_STATE, type DeviceApproval } from '../../../packages/shared/sync-records.ts'
import { resetSettings, updateSettings } from '../../core/settings-store.ts'
import { libraryFolder, PIXEL, textClip } from '../../../test/library-fixture.ts'
import type { CoreServices } from '../../services/core-services.ts'
import { CurrentClip } from '../paste/current-clip.ts'
import { createCaptureHandler } from './event-wiring.ts'
import { createApprovalWatch, wireSync } from './sync-wiring.ts'

const folder = libraryFolder()
const library = folder.open()
afterAll(() => folder.remove())
beforeEach(() => void resetSettings())

function capture() {
  const events = { toOverlay: vi.fn(), toEveryWindow: vi.fn(), toWindow: vi.fn() }
  const pushes = { scheduleSyncPush: vi.fn(), forget: vi.fn() }
  const currentClip = new CurrentClip()
  const services = {
    library,
    events,
    currentClip,
    syncEngine: { deleteItem: vi.fn(), noteCopy: vi.fn() },
    tray: { refreshTrayMenu: vi.fn() },
    embeddingService: { scheduleIndex: vi.fn() },
    remoteCopies: { noteLocalCopy: vi.fn(), isRemoteEcho: () => false },
  } as unknown as CoreServices
  const handle = createCaptureHandler(services, pushes as never)
  const copy = (content: string): ClipboardItem => {
    const clip = library.upsertItem(textClip(content))
    handle(clip)
    return clip
  }
  return { handle, copy, events, currentClip, pushes }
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

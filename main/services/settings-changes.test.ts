import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { DEFAULT_SETTINGS, type AppSettings } from '../../packages/shared/app-settings.ts'
import { registerIpcHandlers } from '../bridge/register-handlers.ts'
import { UNKNOWN_SOURCE } from '../capture/sources/foreground-record.ts'
import type * as crashReporting from '../core/crash-reporting.ts'
import { setCrashReportingEnabled } from '../core/crash-reporting.ts'
import { PersistedStore } from '../core/persisted-store.ts'
import { getSettings, updateSettings } from '../core/settings-store.ts'
import { textClip } from '../../test/library-fixture.ts'
import { until } from '../../test/until.ts'
import { startCore, type TestCore } from '../../test/handler-fixture.ts'
import { createSettingsChanges } from './settings-changes.ts'
import { settingsChangeKeysToTrack } from './settings-tracking.ts'

vi.mock('../core/crash-reporting.ts', async (original) => ({
  ...(await original<typeof crashReporting>()),
  setCrashReportingEnabled: vi.fn(),
}))

let core: TestCore
beforeEach(() => void (core = startCore()))
afterEach(() => {
  vi.useRealTimers()
  core.stop()
})
const toldSettings = () => core.told.filter(([, channel]) => channel === 'settings:changed')

it('stores a choice, makes the services follow and tells every window', async () => {
  const changes = { cardSize: 'small', showTrayIcon: false, theme: 'light', sendCrashReports: false }
  const answer = await core.ask('settings:update', changes)
  expect(setCrashReportingEnabled).toHaveBeenLastCalledWith(false)
  expect(answer).toMatchObject({ cardSize: 'small', showTrayIcon: false, windowWidth: 0 })
  expect(core.overlay.repositionShelf).toHaveBeenCalledWith(answer)
  expect(core.syncTrayVisibility).toHaveBeenCalledWith(false)
  expect(core.settingsWindow.applyNativeTheme).toHaveBeenCalledWith('light')
  expect(core.shortcuts.registerAllShortcuts).not.toHaveBeenCalled()
  expect(toldSettings()).toEqual([['all', 'settings:changed', answer]])
  for (const change of [{ quickPasteEnabled: false }, { pasteQueueEnabled: false }, { globalShortcut: 'Alt+V' }]) {
    core.shortcuts.registerAllShortcuts.mockClear()
    await core.ask('settings:update', change)
    expect(core.shortcuts.registerAllShortcuts).toHaveBeenCalledOnce()
  }
})

it('applies what somebody else writes into the settings’ file, as a whole and once', async () => {
  const stop = createSettingsChanges(core.services).watchFile()
  const { path } = new PersistedStore('settings', {})
  const write = (change: object) => writeFileSync(path, JSON.stringify({ ...getSettings(), ...change }))
  write({ theme: 'light', globalShortcut: 'Super+V' })
  await until(() => expect(toldSettings()).toHaveLength(1))
  expect(core.settingsWindow.applyNativeTheme).toHaveBeenCalledWith('light')
  expect(core.shortcuts.registerAllShortcuts).toHaveBeenCalledOnce()

  write({ showTrayIcon: false })
  updateSettings({ runOnStartup: false })
  await until(() => expect(core.syncTrayVisibility).toHaveBeenCalledWith(false))
  expect(toldSettings()).toHaveLength(2)
  stop()
})

it('describes pictures only while that was agreed to since AI was last turned on', async () => {
  const change = async (partial: object) => {
    const { aiEnabled, aiImageCaptions } = (await core.ask('settings:update', partial)) as AppSettings
    return [aiEnabled, aiImageCaptions]
  }
  expect(await change({ aiEnabled: true, aiImageCaptions: true })).toEqual([true, true])
  expect(await change({ aiEnabled: true })).toEqual([true, true])
  expect(await change({ aiEnabled: false })).toEqual([false, false])
  expect(await change({ aiEnabled: true })).toEqual([true, false])
})

it('stores nothing that is no setting or no value for it', async () => {
  const before = getSettings()
  await core.ask('settings:update', {
    blockedWebsites: ['a.example', 7],
    shelfSizePercent: '80',
    copySound: 1,
    historyRetentionSetAt: 5,
    settingsVersion: 1,
    __proto__: { x: 1 },
    unheardOf: true,
  })
  expect(getSettings()).toEqual(before)
  await expect(core.ask('settings:update', 'theme')).rejects.toThrow('needs a record')
})

it('erases what is past a new retention at once, and stamps only real changes', async () => {
  const old = core.library.upsertItem(textClip('old', { updatedAt: Date.now() - 40 * 86_400_000 }))
  core.library.upsertItem(textClip('new'))
  const push = vi.spyOn(core.syncEngine, 'pushRetentionConfig')

  expect(await core.ask('history:retentionPreview', { maxDays: 30, maxCount: 1 })).toBe(1)
  const first = await core.ask('settings:update', { historyRetentionDays: 30, historyRetentionCount: 1 })
  await until(() => expect(core.library.getItem(old.id) === null).toBeTruthy())
  expect(push).toHaveBeenCalledWith({ maxDays: 30, maxCount: 1, setAt: first.historyRetentionSetAt })

  const again = await core.ask('settings:update', { historyRetentionDays: 30, historyRetentionCount: -1 })
  expect(again).toMatchObject({ historyRetentionCount: 1, historyRetentionSetAt: first.historyRetentionSetAt })
  expect(push).toHaveBeenCalledTimes(1)
})

it('carries out one change after another, and goes on after one that fails', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const order: string[] = []
  core.shortcuts.registerAllShortcuts.mockImplementation(async ({ globalShortcut }: { globalShortcut: string }) => {
    order.push(`${globalShortcut} begins`)
    await new Promise((resolve) => setTimeout(resolve, 5))
    order.push(`${globalShortcut} ends`)
    if (globalShortcut === 'Alt+A') throw new Error('the helper is gone')
  })
  const [first] = await Promise.all([
    core.ask('settings:update', { globalShortcut: 'Alt+A', theme: 'light' }),
    core.ask('settings:update', { globalShortcut: 'Alt+B' }),
  ])
  expect(order).toEqual(['Alt+A begins', 'Alt+A ends', 'Alt+B begins', 'Alt+B ends'])
  expect(first.globalShortcut).toBe('Alt+A')
  expect(core.settingsWindow.applyNativeTheme).toHaveBeenCalledWith('light')
  expect(error).toHaveBeenCalledWith(expect.stringContaining('globalShortcut'), expect.any(Error))
})

it('resets everything but the time that the history is kept, the running services too', async () => {
  updateSettings({ historyRetentionDays: 30, historyRetentionSetAt: 9, captureMode: 'manual', showTrayIcon: false })
  const policy = vi.spyOn(core.monitor, 'setCapturePolicy')
  const answer = await core.ask('settings:reset')
  expect(answer).toMatchObject({ historyRetentionDays: 30, historyRetentionSetAt: 9, captureMode: 'automatic' })
  expect(policy).toHaveBeenLastCalledWith({ mode: 'automatic', pausedUntil: 0 })
  expect(core.syncTrayVisibility).toHaveBeenCalledWith(true)
  // The switch shows what the system does, and it has been told.
  expect([answer.runOnStartup, core.desktop.login.on]).toEqual([true, true])
  expect(core.shortcuts.registerAllShortcuts).toHaveBeenCalledWith(answer)
  expect(core.updates.startUpdateChecker).not.toHaveBeenCalled()
  expect(toldSettings()).toHaveLength(1)
})

it('ends a timed pause by itself', async () => {
  vi.useFakeTimers()
  const until = Date.now() + 40 * 86_400_000 // Longer than a timer can wait.
  await core.ask('settings:update', { capturePausedUntil: until })
  await vi.advanceTimersByTimeAsync(until - Date.now() - 1)
  expect(getSettings().capturePausedUntil).toBe(until)
  await vi.advanceTimersByTimeAsync(1)
  expect(getSettings().capturePausedUntil).toBe(0)
  expect(toldSettings()).toHaveLength(2)

  // One without an end takes its place.
  await core.ask('settings:update', { capturePausedUntil: Date.now() + 60_000 })
  await core.ask('settings:update', { capturePausedUntil: -1 })
  await vi.advanceTimersByTimeAsync(120_000)
  expect(getSettings().capturePausedUntil).toBe(-1)

  // One of an earlier run.
  updateSettings({ capturePausedUntil: Date.now() + 60_000 })
  registerIpcHandlers({ handle() {}, onMessage() {} }, core.services)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(getSettings().capturePausedUntil).toBe(0)
})

it('follows changed settings at the next copy and the next paste', async () => {
  const { ask, desktop, library, monitor } = core
  const copy = async (flavours: Parameters<typeof desktop.clipboard.copy>[0]) => {
    desktop.clipboard.copy(flavours)
    await monitor.captureNow()
  }
  const kept = () => library.getAllItems().map(({ content }) => content)

  await copy({ text: 'password: first' })
  await ask('settings:update', { persistSensitiveContent: false })
  await copy({ text: 'password: second' })
  await ask('settings:update', { maxItemBytes: 20 })
  await copy({ text: 'longer than the user wants' })
  expect(kept()).toEqual(['password: first'])
  await ask('settings:update', { maxItemBytes: 0 })

  await copy({ text: 'bold', html: '<b>bold</b>' })
  const { id } = library.getAllItems()[0]!
  await ask('clipboard:copy', id)
  expect(desktop.clipboard.now.html).toContain('<b>')
  await ask('settings:update', { pasteWithoutFormatting: true })
  await ask('clipboard:copy', id)
  expect([desktop.clipboard.now.text, desktop.clipboard.now.html]).toEqual(['bold', ''])

  await ask('settings:update', { ignoredFileTypes: ['kdbx'] })
  const file = (name: string) => ({ raw: { 'text/uri-list': Buffer.from(`file://${core.home}/${name}`) } })
  for (const name of ['notes.txt', 'secrets.kdbx']) {
    writeFileSync(join(core.home, name), name)
    await copy(file(name))
  }
  await until(() => expect(library.listRecentlyDeletedLocal(5)).toHaveLength(1))
  expect(kept()).toEqual([expect.stringContaining('notes.txt'), 'bold', 'password: first'])

  const ignores = () => monitor.shouldIgnore(UNKNOWN_SOURCE, { type: 'text' } as never, ['x-kde-passwordManagerHint'])
  expect(ignores()).toBe(true)
  await ask('settings:update', { ignorePasswordManagers: false })
  expect(ignores()).toBe(false)
})

it('turns sync off and on with its setting, and gives the account its website rules', async () => {
  const { ask, syncEngine } = core
  const [enable, disable] = [vi.spyOn(syncEngine, 'enable'), vi.spyOn(syncEngine, 'disable')]
  await ask('settings:update', { cloudSyncEnabled: false })
  expect([enable.mock.calls.length, disable.mock.calls.length]).toEqual([0, 1])
  await ask('settings:update', { cloudSyncEnabled: true })
  expect([enable.mock.calls.length, disable.mock.calls.length]).toEqual([1, 1])

  const pushRules = vi.spyOn(syncEngine, 'pushCaptureRulesConfig')
  await ask('settings:update', { blockedWebsites: ['news.example'] })
  expect(pushRules).toHaveBeenCalledOnce()
})

it('stops keeping copies of a website and takes the clip along', async () => {
  const { id } = core.library.upsertItem(textClip('from there'))
  const deleted = vi.spyOn(core.syncEngine, 'deleteItem')
  const block = (domain: string, clipId?: unknown) => core.ask('capture:blockWebsite', domain, clipId)
  expect(await block('localhost', id)).toMatchObject({ blockedWebsites: [] })
  expect(core.library.isTrashed(id)).toBe(false)

  await block('https://www.News.example/today', id)
  expect(await block('sport.news.example', 5)).toMatchObject({ blockedWebsites: ['news.example'] })
  expect(core.library.isTrashed(id)).toBe(true)
  expect(core.told).toContainEqual(['overlay', 'clipboard:deleted', [id]])
  expect(deleted).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id }))
  const fromThere = { ...UNKNOWN_SOURCE, sourceUrl: 'https://news.example/' }
  expect(core.monitor.shouldIgnore(fromThere, { type: 'text' } as never, [])).toBe(true)

  updateSettings({ websiteCaptureMode: 'allowlist', allowedWebsites: ['news.example', 'other.example'] })
  expect(await block('sport.news.example')).toMatchObject({ allowedWebsites: ['other.example'] })
  expect(await block('other.example')).toMatchObject({
    websiteCaptureMode: 'blocklist',
    allowedWebsites: [],
    blockedWebsites: ['news.example', 'other.example'],
  })
})

it('reports each setting once a minute, and none that the program keeps for itself', () => {
  const reported = new Map<string, number>()
  const keys = (partial: object, now: number) =>
    settingsChangeKeysToTrack({ ...DEFAULT_SETTINGS }, partial, reported, now)
  expect(keys({ hasOnboarded: true, captureMode: 'manual', theme: 'dark', ignoredFileTypes: [] }, 0)).toEqual([
    'captureMode',
  ])
  expect(keys({ captureMode: 'smart' }, 59_999)).toEqual([])
  expect(keys({ captureMode: 'smart' }, 60_000)).toEqual(['captureMode'])
})

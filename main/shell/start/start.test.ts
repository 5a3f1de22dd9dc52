import { once } from 'node:events'
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, it, onTestFinished, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { BridgeLaunch } from '../../../packages/shared/bridge-messages.ts'
import { isCapturePaused } from '../../../packages/shared/capture-policy.ts'
import type { ClipboardItem } from '../../../packages/shared/clip.ts'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import { emptyDataFolder } from '../../../test/data-folder.ts'
import { freePort } from '../../../test/free-port.ts'
import { PIXEL, textClip } from '../../../test/library-fixture.ts'
import { until } from '../../../test/until.ts'
import { setCrashReportingEnabled } from '../../core/crash-reporting.ts'
import { dataUrlBytes } from '../../core/pictures.ts'
import { getSettings, howSettingsWereFound, updateSettings } from '../../core/settings-store.ts'
import { isAccountKept } from '../../core/stored-sign-in.ts'
import { imageCaptioner } from '../../library/ai/image-captioner.ts'
import { searchContextEnricher } from '../../library/ai/search-context-enricher.ts'
import { ClipboardDatabase } from '../../library/clipboard-database.ts'
import { startBackupSchedule } from '../../library/upkeep/backups.ts'
import type * as accountless from '../../sync/accountless-sync.ts'
import type * as updateChecker from '../update-checker.ts'
import { launch } from './start.ts'

const account = vi.hoisted(() => ({ restoreAccount: vi.fn(async () => {}), connectivityRestored: vi.fn() }))
const startUpdateChecker = vi.hoisted(() => vi.fn())
vi.mock('../../core/crash-reporting.ts', { spy: true })
vi.mock('../../core/settings-store.ts', { spy: true })
vi.mock('../../core/stored-sign-in.ts', { spy: true })
vi.mock('../../library/upkeep/backups.ts', { spy: true })
vi.mock('../../sync/accountless-sync.ts', async (original) => {
  const { createAccountlessSync } = await original<typeof accountless>()
  return { createAccountlessSync: (deps: never) => ({ ...createAccountlessSync(deps), ...account }) }
})
vi.mock('../update-checker.ts', async (original) => {
  const { createUpdateChecker } = await original<typeof updateChecker>()
  return { createUpdateChecker: (deps: never) => ({ ...createUpdateChecker(deps), startUpdateChecker }) }
})

const folder = emptyDataFolder()

/** The whole program on a desktop of plain data, with its library. */
async function start() {
  vi.stubEnv('VELLUMATE_RENDERER_PORT', String(await freePort()))
  const desktop = createMemoryDesktop()
  onTestFinished(() => desktop.app.quit())
  const processEvents = vi.spyOn(process, 'on').mockReturnThis()
  await launch(desktop, [])
  processEvents.mockRestore()
  return { desktop, library: vi.mocked(startBackupSchedule).mock.lastCall![0] }
}

it('brings everything up that nobody would miss at once', async () => {
  updateSettings({ hasOnboarded: true, maxItemBytes: 200, sendCrashReports: false })
  const { desktop, library } = await start()
  expect(vi.mocked(setCrashReportingEnabled).mock.calls).toEqual([[false]])
  const finishChanges = vi.spyOn(library, 'finishChanges')

  // The rules of the user hold from the first copy on.
  desktop.clipboard.copy({ text: 'longer than the user wants'.repeat(10) })
  await new Promise((resolve) => setTimeout(resolve, 300))
  const file = join(folder(), 'letter.txt')
  writeFileSync(file, 'Dear Ann')
  desktop.clipboard.copy({ raw: { 'text/uri-list': Buffer.from(pathToFileURL(file).href) } })
  await until(() => expect(library.getAllItems()[0]?.metadata.localAssets).toHaveLength(1))
  expect(library.getAllItems()).toHaveLength(1)

  // The copy that was kept of a file goes with its clip.
  const [{ id, metadata }] = library.getAllItems() as [ClipboardItem]
  const { snapshotPath } = metadata.localAssets![0]!
  expect(existsSync(snapshotPath)).toBe(true)
  library.deleteItem(id)
  await until(() => expect(existsSync(snapshotPath)).toBe(false))

  await until(() => desktop.menus.pickTray('For 1 hour'))
  await until(() => expect(isCapturePaused(getSettings().capturePausedUntil)).toBe(true))

  expect(startUpdateChecker).toHaveBeenCalledOnce()
  expect(account.restoreAccount).toHaveBeenCalledOnce()
  desktop.screen.emit('resume')
  await until(() => expect(account.connectivityRestored).toHaveBeenCalled())
  await until(() => expect(finishChanges).toHaveBeenCalledOnce())
})

it('does what the user has chosen: history, updates, capture and AI, and what is changed in the settings’ file', async () => {
  const before = new ClipboardDatabase()
  for (const text of ['older', 'old']) before.upsertItem(textClip(text, { updatedAt: Date.now() - 400 * 86_400_000 }))
  before.close()
  updateSettings({
    hasOnboarded: true,
    historyRetentionDays: 30,
    historyRetentionCount: 1,
    checkForUpdatesAutomatically: false,
    captureMode: 'manual',
    aiEnabled: true,
    aiImageCaptions: true,
  })
  vi.mocked(howSettingsWereFound).mockReturnValueOnce('kept')
  startUpdateChecker.mockClear()
  const [caption, context] = [vi.spyOn(imageCaptioner, 'enqueue'), vi.spyOn(searchContextEnricher, 'enqueue')]
  const { desktop, library } = await start()
  await until(() => expect(library.getAllItems()).toHaveLength(1))
  expect(startUpdateChecker).not.toHaveBeenCalled()

  const keep = () => until(() => desktop.menus.pickTray('Keep current clipboard'))
  vi.mocked(isAccountKept).mockClear().mockReturnValue(false)
  desktop.clipboard.copy({ text: 'copied without an account' })
  await keep()
  await until(() => expect(isAccountKept).toHaveBeenCalled())
  expect(context).not.toHaveBeenCalled()
  vi.mocked(isAccountKept).mockReturnValue(true)
  desktop.clipboard.copy({ image: dataUrlBytes(PIXEL)! })
  await keep()
  await until(() => expect(library.getAllItems()[0]!.type).toBe('image'))
  await until(() => expect(caption).toHaveBeenCalledWith(library.getAllItems()[0]!.id))

  writeFileSync(join(folder(), 'settings.json'), JSON.stringify({ ...getSettings(), theme: 'light' }))
  await until(() => expect(desktop.screen.themeSource).toBe('light'))
})

it('takes up the copy of a file that the end of the last run cut short a minute ago', async () => {
  vi.spyOn(process, 'uptime').mockReturnValue(1)
  updateSettings({ hasOnboarded: true })
  const path = join(folder(), 'letter.txt')
  writeFileSync(path, 'Dear Ann')
  const before = new ClipboardDatabase()
  const fileTransfers = [{ assetId: '0', state: 'preparing' as const, updatedAt: Date.now() - 60_000 }]
  before.upsertItem({ ...textClip(JSON.stringify([path])), type: 'file', metadata: { paths: [path], fileTransfers } })
  before.close()
  const { library } = await start()
  await until(() => expect(library.getAllItems()[0]!.metadata.fileTransfers).toMatchObject([{ state: 'ready' }]))
})

it('keeps every clip of a library whose settings are missing', async () => {
  const before = new ClipboardDatabase()
  before.upsertItem(textClip('old', { updatedAt: Date.now() - 400 * 86_400_000 }))
  before.close()
  const { desktop } = await start()
  expect(desktop.calls.of('dialogs.messageBox')).toMatchObject([[{ message: 'Your clips are all kept' }, undefined]])
  expect(getSettings()).toMatchObject({ historyRetentionDays: 0 })
})

it('hears its shortcuts again when the settings are closed while they record a new one', async () => {
  updateSettings({ hasOnboarded: true })
  const { desktop } = await start()
  await until(() => desktop.menus.pickTray('Settings…'))
  const settings = desktop.windows.all.find(({ kind }) => kind === 'settings')!
  const [, launched] = /vellumateLaunch = (.*);/.exec(settings.pageScript)!
  const { address, origin } = JSON.parse(launched!) as BridgeLaunch
  const page = new WebSocket(address, { origin })
  await once(page, 'open')
  page.send(JSON.stringify({ id: 1, channel: 'shortcuts:pause', args: [] }))
  await until(() => expect(desktop.shortcuts.held.size).toBe(0))
  await settings.destroy()
  await until(() => expect(desktop.shortcuts.held).toContain(getSettings().globalShortcut))
})

it('says why it could not start, and ends', async () => {
  const error = vi.spyOn(console, 'error').mockReturnValue()
  vi.mocked(startBackupSchedule).mockImplementationOnce(() => {
    throw new Error('No room for backups.')
  })
  const { desktop } = await start()
  expect(desktop.calls.of('dialogs.errorBox')).toEqual([
    ['Vellumate could not start', expect.stringContaining('No room for backups.')],
  ])
  expect(desktop.app.ended).toBe('quit')
  error.mockRestore()
})

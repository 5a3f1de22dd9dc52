import { readdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { until } from '../../test/until.ts'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import { emptyDataFolder } from '../../test/data-folder.ts'
import { updateSettings } from '../core/settings-store.ts'
import { createUpdateChecker } from './update-checker.ts'

emptyDataFolder()

let server: Server
/** Called when an installer is asked for, before it is sent. */
let onDownload = async () => {}
let address = ''
let version = ''
const requests: string[] = []

beforeEach(async () => {
  requests.length = 0
  onDownload = async () => {}
  server = createServer(async (request, response) => {
    requests.push(request.url!)
    if (request.url === '/installer') {
      const installer = `installer of ${version}`
      try {
        await onDownload()
      } catch {
        return void response.destroy()
      }
      return void response.end(installer)
    }
    if (request.url === '/installer.sig') return void response.end(`signature of ${version}`)
    const downloads = { linux: `${address}/installer` }
    response.end(JSON.stringify({ version, downloads, notes: 'News' }))
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterEach(() => void server.close())

function checker() {
  const desktop = createMemoryDesktop()
  return { desktop, updates: createUpdateChecker({ desktop, feed: null, manifest: `${address}/latest.json` }) }
}

it('downloads a newer version, and the next one afresh, and opens only a verified installer', async () => {
  version = '99.1.0/../../x'
  const { desktop, updates } = checker()
  const opened = vi.spyOn(desktop.dialogs, 'openPath').mockResolvedValue('')
  const verify = vi.spyOn(desktop.updater, 'verifyInstaller').mockResolvedValue(false)
  expect(await updates.checkForUpdates(true)).toMatchObject({ updateAvailable: true, notes: 'News' })
  const refused = { refusedVersion: version, updateAvailable: false, downloaded: false, downloadFailed: false }
  await until(() => expect(updates.getUpdateState()).toMatchObject(refused))
  expect(await updates.checkForUpdates()).toMatchObject(refused)
  await updates.applyUpdate()
  expect(opened).not.toHaveBeenCalled()
  expect(requests.filter((url) => url === '/installer')).toHaveLength(1)

  version = '99.2'
  verify.mockResolvedValue(true)
  await updates.checkForUpdates(true)
  await until(() => expect(requests.filter((url) => url === '/installer')).toHaveLength(2))
  await until(() => expect(updates.getUpdateState().downloaded).toBe(true))
  expect(updates.getUpdateState()).toMatchObject({ latestVersion: '99.2', canBackgroundUpdate: false })
  await updates.applyUpdate()
  const [path] = opened.mock.calls[0]!
  expect(path).toMatch(/updates[\\/]Vellumate-99\.2\.AppImage$/)
  expect(readFileSync(path, 'utf8')).toBe('installer of 99.2')
  expect(readFileSync(`${path}.sig`, 'utf8')).toBe('signature of 99.2')

  expect(readdirSync(dirname(path)).toSorted()).toEqual(['Vellumate-99.2.AppImage', 'Vellumate-99.2.AppImage.sig'])

  // The release was taken back.
  version = '0.0.1'
  const withdrawn = { updateAvailable: false, downloaded: false, canBackgroundUpdate: false }
  expect(await updates.checkForUpdates(true)).toMatchObject(withdrawn)
})

it('starts over when another version is announced while one arrives', async () => {
  version = '99.3'
  const { desktop, updates } = checker()
  const opened = vi.spyOn(desktop.dialogs, 'openPath').mockResolvedValue('')
  vi.spyOn(desktop.updater, 'verifyInstaller').mockResolvedValue(true)
  onDownload = async () => {
    version = '99.4'
    await updates.checkForUpdates(true)
  }
  await updates.checkForUpdates(true)
  await updates.applyUpdate()
  const [path] = opened.mock.calls[0]!
  expect(readFileSync(path, 'utf8')).toBe('installer of 99.4')

  opened.mockResolvedValue('no program opens this')
  await updates.applyUpdate()
  expect(desktop.calls.of('dialogs.reveal')).toEqual([[path]])
})

it('keeps what the system has ready to install when its updater fails later', async () => {
  version = '0.0.1'
  const desktop = createMemoryDesktop({ info: { isPackaged: true } })
  const { updater } = desktop
  vi.spyOn(updater, 'configure').mockResolvedValue(true)
  const install = vi.spyOn(updater, 'quitAndInstall')
  const updates = createUpdateChecker({ desktop, feed: address, manifest: `${address}/latest.json` })
  updates.startUpdateChecker()
  await until(() => expect(updates.getUpdateState().canBackgroundUpdate).toBe(true))
  updater.emit('downloaded', { version: '99.5' })
  updater.emit('error', new Error('offline'))
  await until(() => expect(requests).toHaveLength(1))
  await updates.checkForUpdates(true)
  expect(updates.getUpdateState()).toMatchObject({ updateAvailable: true, downloaded: true, canBackgroundUpdate: true })
  await updates.applyUpdate()
  expect(install).toHaveBeenCalledOnce()
  updates.stopUpdateChecker()
})

it('checks by itself at most once a minute, and says so when nothing is new', async () => {
  version = '0.0.1'
  const { desktop, updates } = checker()
  await updates.checkForUpdates()
  await updates.checkForUpdates()
  expect(requests).toHaveLength(1)
  const upToDate = { updateAvailable: false, downloaded: false, checkFailed: false }
  expect(await updates.checkForUpdates(true)).toMatchObject(upToDate)
  const notices = desktop.calls.made.filter(({ name }) => name === 'dialogs.notify').map(({ args }) => args[0])
  expect(notices).toEqual([expect.objectContaining({ body: "You're up to date." })])

  server.removeAllListeners('request').on('request', (_, response) => void response.destroy())
  vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(await updates.checkForUpdates(true)).toMatchObject({ checkFailed: true })
})

it('makes no check by itself once the user has turned that off', () => {
  vi.useFakeTimers()
  const fetched = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new Error('offline'))
  onTestFinished(() => {
    vi.useRealTimers()
    fetched.mockRestore()
  })
  const { updates } = checker()
  updates.startUpdateChecker()
  updateSettings({ checkForUpdatesAutomatically: false })
  vi.advanceTimersByTime(5000)
  expect(fetched).not.toHaveBeenCalled()
  updates.stopUpdateChecker()
})

it('says that a download failed, and tries again', async () => {
  version = '99.6'
  const { updates } = checker()
  onDownload = async () => {
    throw new Error('the connection breaks')
  }
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await updates.checkForUpdates(true)
  await until(() => expect(updates.getUpdateState().downloadFailed).toBe(true))
  expect(updates.getUpdateState()).toMatchObject({ downloading: false, downloaded: false })
  onDownload = async () => {}
  await updates.checkForUpdates(true)
  await until(() => expect(updates.getUpdateState()).toMatchObject({ downloaded: true, downloadFailed: false }))
})

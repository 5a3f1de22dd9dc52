import { readFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import { emptyDataFolder } from '../../test/data-folder.ts'
import { createUpdateChecker } from './update-checker.ts'

emptyDataFolder()

let server: Server
let address = ''
let version = ''
const requests: string[] = []

beforeEach(async () => {
  requests.length = 0
  server = createServer((request, response) => {
    requests.push(request.url!)
    if (request.url === '/installer') return void response.end(`installer of ${version}`)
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
  await vi.waitFor(() => expect(updates.getUpdateState().downloaded).toBe(true))
  await updates.applyUpdate()
  expect(opened).not.toHaveBeenCalled()

  version = '99.2'
  await updates.checkForUpdates(true)
  await vi.waitFor(() => expect(requests.filter((url) => url === '/installer')).toHaveLength(2))
  await vi.waitFor(() => expect(updates.getUpdateState().downloaded).toBe(true))
  verify.mockResolvedValue(true)
  await updates.applyUpdate()
  const [path] = opened.mock.calls[0]!
  expect(path).toMatch(/vellumate-updates[\\/]Vellumate-99\.2\.AppImage$/)
  expect(readFileSync(path, 'utf8')).toBe('installer of 99.2')
})

it('checks by itself at most once a minute, and says so when nothing is new', async () => {
  version = '0.0.1'
  const { desktop, updates } = checker()
  await updates.checkForUpdates()
  await updates.checkForUpdates()
  expect(requests).toHaveLength(1)
  expect(await updates.checkForUpdates(true)).toMatchObject({ updateAvailable: false, downloaded: false })
  const notices = desktop.calls.made.filter(({ name }) => name === 'dialogs.notify').map(({ args }) => args[0])
  expect(notices).toEqual([expect.objectContaining({ body: "You're up to date." })])
})

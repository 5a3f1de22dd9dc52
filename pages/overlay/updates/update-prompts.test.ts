import { afterAll, beforeAll, expect, test } from 'vitest'
import type { UpdateState } from '../../../packages/shared/vellumate-api.ts'
import { startPages } from '../../../test/page-fixture.ts'
import { formatUpdateStatusDetail } from '../../ui/update-notice.ts'

const UPDATE: UpdateState = {
  latestVersion: '3.3.0',
  currentVersion: '3.2.22',
  updateAvailable: true,
  downloadUrl: null,
  notes: null,
  checkedAt: 1,
  checkFailed: false,
  downloaded: false,
  downloading: true,
  downloadFailed: false,
  downloadProgress: 42,
  refusedVersion: null,
  canBackgroundUpdate: false,
  platformLabel: 'Windows PC',
}
const READY: UpdateState = { ...UPDATE, downloaded: true, downloading: false, downloadProgress: null }

let pages: Awaited<ReturnType<typeof startPages>>
beforeAll(async () => {
  pages = await startPages()
})
afterAll(() => pages.close())

test('an update is told of while it downloads, offered once, and then waits at the badge', async () => {
  const { page, core, push, close } = await pages.open({ answers: { 'updates:state': () => UPDATE } })
  const dialog = page.getByRole('dialog')
  const badge = page.getByRole('button', { name: 'Open installer — Vellumate 3.3.0' })
  await page.getByText('Downloading Vellumate 3.3.0… 42%').waitFor()
  await push('update:state', READY)
  await dialog.getByText('Open the installer to finish updating').waitFor()
  // Whoever is about to paste must not start an installer.
  await page.keyboard.press('Enter')
  expect(core.callsOf('updates:download')).toEqual([])
  await dialog.getByRole('button', { name: 'Later' }).click()
  await dialog.waitFor({ state: 'detached' })

  core.answers = { 'updates:state': () => READY }
  await page.reload()
  await badge.first().waitFor()
  await push('update:state', READY)
  expect(await dialog.count()).toBe(0)
  await page.getByText('Update', { exact: true }).click()
  await dialog.getByRole('button', { name: 'Open installer' }).click()
  await expect.poll(() => core.callsOf('updates:download')).toHaveLength(1)
  await close()
})

test('an administrator’s preview shows each notice, installs nothing and keeps a real one for later', async () => {
  const { page, core, push, close } = await pages.open()
  await page.locator('.clip-card').first().waitFor()
  const dialog = page.getByRole('dialog')
  await push('app:runPreview', { kind: 'update', mode: 'badge' })
  await page.getByText('Update preview · 3.2.23').waitFor()
  await push('update:state', READY)
  expect(await dialog.count()).toBe(0)
  await page.getByText('Update', { exact: true }).click()
  expect(await dialog.getByRole('button', { name: 'Restart & update' }).isDisabled()).toBe(true)
  core.answers = { 'updates:state': () => READY }
  await page.getByRole('button', { name: 'Exit' }).click()
  await dialog.getByText('Vellumate 3.3.0').waitFor()
  await close()
})

test.each<[Partial<UpdateState> | null, string]>([
  [null, "You're on v3.2.22."],
  [{ updateAvailable: false }, "You're on v3.2.22 — up to date."],
  [
    { updateAvailable: false, refusedVersion: '3.3.0' },
    "Version 3.3.0 could not be verified, so it was not installed. You're still on v3.2.22.",
  ],
  [{}, 'Downloading version 3.3.0 for your Windows PC… 42%'],
  [{ downloading: false }, "Version 3.3.0 is available for your Windows PC — you're on 3.2.22."],
  [{ downloading: false, downloadFailed: true }, 'Version 3.3.0 could not be downloaded. Vellumate will try again.'],
  [{ downloaded: true }, 'Version 3.3.0 is downloaded — open the installer to finish updating.'],
  [{ downloaded: true, canBackgroundUpdate: true }, 'Version 3.3.0 is downloaded — restart to install in Vellumate.'],
])('%o reads %s', (state, text) => {
  expect(formatUpdateStatusDetail(state && { ...UPDATE, ...state }, '3.2.22')).toBe(text)
})

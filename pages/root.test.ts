import { afterAll, beforeAll, expect, test } from 'vitest'
import { SIGNED_OUT_STATE } from '../packages/shared/sync-records.ts'
import { startPages } from '../test/page-fixture.ts'

let pages: Awaited<ReturnType<typeof startPages>>
beforeAll(async () => {
  pages = await startPages()
})
afterAll(() => pages.close())

test('a failure while drawing is reported, drawn afresh a few times and then ends in one reload', async () => {
  const { page, core, push, close } = await pages.open()
  await page.locator('.clip-card').first().waitFor()
  const reloaded = page.waitForEvent('load')
  await push('settings:changed', { ...core.settings, cardSize: 'unheard of' as 'large' })
  await page.getByText('Vellumate hit a snag').waitFor()
  await reloaded
  await page.locator('.clip-card').first().waitFor()
  const reports = core.callsOf('diagnostics:rendererError').map(([report]) => report)
  expect(reports.length).toBeGreaterThanOrEqual(4)
  expect(reports[0]).toMatchObject({ fatal: true, source: 'drawing', message: expect.stringContaining('undefined') })
  await close()
})

test('the overlay hands the settings route to the settings window and goes back to the shelf', async () => {
  const { page, core, push, close } = await pages.open()
  await push('app:navigate', '/settings?setting=sync')
  await expect.poll(() => core.callsOf('settings:openWindow')).toEqual([['/settings?setting=sync']])
  await page.locator('.clip-card').first().waitFor()
  expect(new URL(page.url()).hash).toBe('#/')
  await close()
})

test('follows the system while the setting says so', async () => {
  const { page, push, core, close } = await pages.open({ settings: { theme: 'system' }, colorScheme: 'dark' })
  const theme = () => page.evaluate(() => document.documentElement.dataset.theme)
  await expect.poll(theme).toBe('dark')
  await page.emulateMedia({ colorScheme: 'light' })
  await expect.poll(theme).toBe('light')
  await push('settings:changed', { ...core.settings, theme: 'dark' })
  await expect.poll(theme).toBe('dark')
  await close()
})

test('a new recovery code must be noted before anything else, also by keyboard', async () => {
  const { page, core, push, close } = await pages.open()
  await page.locator('.clip-card').first().waitFor()
  await push('sync:state', { ...SIGNED_OUT_STATE, e2eeRecoveryCode: 'K7QD-2M9X' })
  const saved = page.getByRole('button', { name: "I've saved it" })
  expect(await saved.isDisabled()).toBe(true)
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')
  await page.getByRole('checkbox').check()
  await saved.click()
  await expect.poll(() => core.callsOf('e2ee:ackRecovery')).toHaveLength(1)
  expect(core.callsOf('clipboard:paste')).toEqual([])
  expect(core.callsOf('overlay:hide')).toEqual([])
  await push('sync:state', SIGNED_OUT_STATE)
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await close()
})

test('auto-paste that failed offers the permission', async () => {
  const { page, core, push, close } = await pages.open()
  await push('paste:failed', 'Press Ctrl+V to paste')
  await page.getByText('Press Ctrl+V to paste').waitFor()
  await page.getByRole('button', { name: 'Enable auto-paste' }).click()
  await expect.poll(() => core.callsOf('permissions:requestAccessibility')).toHaveLength(1)
  await close()
})

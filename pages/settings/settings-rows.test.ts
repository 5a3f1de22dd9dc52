import { afterAll, beforeAll, expect, test } from 'vitest'
import { SIGNED_OUT_STATE, type ShareLink } from '../../packages/shared/sync-records.ts'
import { startPages } from '../../test/page-fixture.ts'

let pages: Awaited<ReturnType<typeof startPages>>
beforeAll(async () => {
  pages = await startPages()
})
afterAll(() => pages.close())

type Options = NonNullable<Parameters<typeof pages.open>[0]>

const open = (route: string, options: Options = {}) =>
  pages.open({
    windowKind: 'settings',
    size: { width: 820, height: 600 },
    reducedMotion: 'reduce',
    route,
    ...options,
    answers: { 'expansion:available': () => true, ...options.answers },
  })

/** The row that has the focus, if it can be seen. */
type Opened = Awaited<ReturnType<typeof open>>
const focusedRow = ({ page }: Opened) =>
  page.evaluate(() => {
    const row = document.activeElement?.closest<HTMLElement>('.setting-row')
    const { top = -1, bottom = 0 } = row?.getBoundingClientRect() ?? {}
    return top >= 0 && bottom <= innerHeight ? row?.dataset.item : undefined
  })

test('a link brings its row into view and its control into focus, as often as it comes', async () => {
  const opened = await open('/settings?setting=excluded-formats')
  const { page, push, problems, close } = opened
  await expect.poll(() => focusedRow(opened)).toBe('privacy.ignoredFormats')
  await page.getByRole('tab', { name: 'Library' }).click()
  await page.getByRole('heading', { name: 'Library', level: 1 }).waitFor()
  await push('app:navigate', '/settings?setting=excluded-formats')
  await expect.poll(() => focusedRow(opened)).toBe('privacy.ignoredFormats')

  await push('app:navigate', '/settings?setting=theme')
  await expect.poll(() => focusedRow(opened)).toBe('appearance.theme')
  expect(await page.getByRole('radio', { name: 'Dark' }).evaluate((one) => one === document.activeElement)).toBe(true)

  await push('app:navigate', '/settings?setting=clear-history')
  await expect.poll(() => focusedRow(opened)).toBe('library.clearHistory')
  expect(await page.getByRole('alertdialog').count()).toBe(0)
  await push('app:navigate', '/settings?setting=sign-in')
  await page.getByRole('dialog').waitFor()
  expect(problems).toEqual([])
  await close()
})

test('a switch is stored at once and says so, or goes back and says why', async () => {
  const { page, core, close } = await open('/settings?setting=capture')
  const toggle = page.getByRole('switch', { name: 'Link previews' })
  const row = page.locator('[data-item="capture.linkPreviews"]')
  await toggle.click()
  await row.getByRole('status').filter({ hasText: 'Saved' }).waitFor({ state: 'attached' })
  expect(core.callsOf('settings:update')).toEqual([[{ linkPreviews: true }]])

  core.answers['settings:update'] = () => Promise.reject(new Error('The disk is full.'))
  await toggle.click()
  await row.getByRole('alert').filter({ hasText: 'The disk is full.' }).waitFor()
  expect(await toggle.getAttribute('aria-checked')).toBe('true')

  const more = row.getByRole('button', { name: 'Learn more' })
  await more.click()
  expect(await more.getAttribute('aria-expanded')).toBe('true')
  await row.getByText('That site then receives a request').waitFor()
  await close()
})

test('search by meaning says what it lacks', async () => {
  const { page, close } = await open('/settings?setting=smart-search', {
    answers: { 'ai:searchModel': () => 'to-fetch' },
  })
  const row = page.locator('[data-item="ai.smartSearch"]')
  await row.getByText('the language model is missing').waitFor()
  await row.getByRole('switch').click()
  await row.getByText('the language model is missing').waitFor({ state: 'detached' })
  await close()
})

test('shared links stay on the list when it cannot be fetched anew', async () => {
  const now = Date.now()
  const link: ShareLink = {
    id: 'x'.repeat(22),
    kind: 'text',
    size: 9,
    createdAt: now,
    expiresAt: now + 9e7,
    views: 0,
    revoked: false,
    takenDown: false,
  }
  let isOnline = true
  const { page, close } = await open('/settings?setting=shared-links', {
    answers: {
      'sync:getState': () => ({ ...SIGNED_OUT_STATE, userId: 'u1' }),
      'shareLinks:list': () =>
        isOnline
          ? { ok: true, links: [link], active: 1, maxActive: 50 }
          : { ok: false, reason: 'error', error: 'No connection.' },
    },
  })
  const revoke = page.getByRole('button', { name: /^Revoke Text link/ })
  await revoke.waitFor({ timeout: 10_000 })
  isOnline = false
  await page.getByRole('button', { name: 'Refresh' }).click()
  await page.getByText('No connection.').waitFor()
  expect(await revoke.count()).toBe(1)
  await close()
})

test('a choice from a list is stored as its option has it', async () => {
  const { page, core, close } = await open('/settings?setting=paste')
  await page.getByRole('button', { name: 'Quick paste uses' }).click()
  await page.getByRole('menuitemradio', { name: 'Pinned' }).click()
  await expect.poll(() => core.callsOf('settings:update')).toEqual([[{ quickPasteSource: 'pinned' }]])
  await close()
})

test('the search finds by keyboard and leads to the row, the group or the sign-in', async () => {
  const opened = await open('/settings')
  const { page, close } = opened
  const field = page.getByRole('combobox', { name: 'Search settings' })
  await page.getByRole('heading', { level: 1 }).waitFor()
  const search = async (text: string) => {
    await page.keyboard.press('Control+f')
    await page.keyboard.type(text)
  }
  await search('hotkey')
  expect(await page.getByRole('option').first().textContent()).toBe('Paste & ShortcutsSection')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect.poll(() => focusedRow(opened)).toBe('paste.globalShortcut')
  expect(await field.inputValue()).toBe('')

  await search('privacy')
  await page.keyboard.press('Enter')
  await expect
    .poll(() => page.getByRole('tab', { name: 'Privacy' }).evaluate((one) => one === document.activeElement))
    .toBe(true)

  await search('nonsense')
  await page.getByText('No settings match “nonsense”.').waitFor()
  await page.keyboard.press('Escape')
  expect(await field.inputValue()).toBe('')

  await search('recovery code')
  await page.getByRole('option', { name: 'Sign in to use Unlock this device' }).click()
  await page.getByRole('dialog').waitFor()
  await close()
})

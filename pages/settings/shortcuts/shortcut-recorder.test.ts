import { afterAll, beforeAll, expect, test } from 'vitest'
import { startPages } from '../../../test/page-fixture.ts'

let pages: Awaited<ReturnType<typeof startPages>>
beforeAll(async () => {
  pages = await startPages()
})
afterAll(() => pages.close())

async function openPaste() {
  const opened = await pages.open({
    windowKind: 'settings',
    size: { width: 820, height: 900 },
    reducedMotion: 'reduce',
    route: '/settings?setting=paste',
    settings: { quickPasteAcceleratorPrefix: 'Control+Shift', pasteQueueAccelerator: 'Control+Shift+Enter' },
    answers: { 'expansion:available': () => true, 'shortcuts:try': () => true },
  })
  const { page, core } = opened
  const row = (id: string) => page.locator(`[data-item="paste.${id}"]`)
  await row('globalShortcut').waitFor()
  core.calls.length = 0
  const record = async (id = 'globalShortcut') => {
    await row(id)
      .getByRole('button', { name: /^Record/ })
      .click()
    await row(id).getByText('(Esc to cancel)').waitFor()
  }
  const shortcutCalls = () =>
    core.calls.filter(({ channel }) => /^shortcuts:|^settings:update/.test(channel)).map(({ channel }) => channel)
  return { ...opened, row, record, shortcutCalls }
}

test('a recorded shortcut is tried, stored and only then all shortcuts work again', async () => {
  const { page, core, row, record, shortcutCalls, problems, close } = await openPaste()
  await record()
  await page.keyboard.press('k')
  await row('globalShortcut').getByText('Press a key with a modifier (e.g. Ctrl+Shift+V).').waitFor()
  await page.keyboard.press('Control+Alt+KeyK')
  await row('globalShortcut').getByText('Alt', { exact: true }).waitFor()
  await expect.poll(shortcutCalls).toEqual(['shortcuts:pause', 'shortcuts:try', 'settings:update', 'shortcuts:resume'])
  expect(core.callsOf('settings:update')).toEqual([[{ globalShortcut: 'CommandOrControl+Alt+K' }]])
  expect(problems).toEqual([])
  await close()
})

test('the Windows key counts as held, though Linux reports it on its own only', async () => {
  const { page, core, record, close } = await openPaste()
  await record()
  await page.evaluate(() => {
    const send = (type: string, key: string, code: string) => dispatchEvent(new KeyboardEvent(type, { key, code }))
    send('keydown', 'Super', 'OSLeft')
    send('keyup', 'Super', 'OSLeft')
    send('keydown', 'k', 'KeyK')
    send('keydown', 'Super', 'OSLeft')
    send('keydown', 'v', 'KeyV')
  })
  await expect.poll(() => core.callsOf('settings:update')).toEqual([[{ globalShortcut: 'Super+V' }]])
  await close()
})

test('the shortcuts work again on every other way out, and nothing is stored', async () => {
  const { page, core, row, record, shortcutCalls, close } = await openPaste()
  const own = row('globalShortcut')
  const waysOut: [string, () => Promise<unknown>][] = [
    [
      'Escape',
      async () => {
        await page.keyboard.press('k')
        await page.keyboard.press('Escape')
        await own.getByRole('alert').filter({ hasText: 'Press a key with a modifier' }).waitFor()
      },
    ],
    ['Cancel', () => own.getByRole('button', { name: /^Cancel/ }).click()],
    [
      'keys of our own',
      async () => {
        await page.keyboard.press('Control+Shift+Digit4')
        await own.getByRole('alert').filter({ hasText: 'Ctrl+Shift+4 is a quick paste key already.' }).waitFor()
      },
    ],
    [
      "another program's keys",
      async () => {
        core.answers['shortcuts:try'] = () => false
        await page.keyboard.press('Control+Alt+KeyK')
        await own.getByRole('alert').filter({ hasText: 'already in use by another app' }).waitFor()
      },
    ],
    [
      'a core that fails',
      async () => {
        core.answers['shortcuts:try'] = () => Promise.reject(new Error('No keyboard.'))
        await page.keyboard.press('Control+Alt+KeyK')
        await own.getByRole('alert').filter({ hasText: 'No keyboard.' }).waitFor()
      },
    ],
    [
      'another recorder',
      async () => {
        await record('pasteQueueKeys')
        await own.getByRole('button', { name: /^Record/ }).waitFor()
        expect(shortcutCalls().slice(-2)).toEqual(['shortcuts:resume', 'shortcuts:pause'])
        await page.keyboard.press('Escape')
      },
    ],
    ['another group', () => page.getByRole('tab', { name: 'Library' }).click()],
  ]
  for (const [way, leave] of waysOut) {
    await record()
    expect(shortcutCalls().at(-1), way).toBe('shortcuts:pause')
    await leave()
    await expect.poll(() => shortcutCalls().at(-1), { message: way }).toBe('shortcuts:resume')
  }
  expect(core.callsOf('settings:update')).toEqual([])

  await page.getByRole('tab', { name: 'Paste & Shortcuts' }).click()
  await record()
  await page.reload()
  await expect.poll(() => shortcutCalls().at(-1)).toBe('shortcuts:resume')
  await close()
})

test('quick paste takes the modifiers of any number, and all ten keys or none', async () => {
  const { page, core, row, record, close } = await openPaste()
  const own = row('quickPasteKeys')
  core.answers['shortcuts:tryQuickPastePrefix'] = () => ({ ok: 0, failed: ['Alt+Shift+3'] })
  await record('quickPasteKeys')
  await page.keyboard.press('Alt+Shift+KeyA')
  await own.getByText('End with a number key 1–9').waitFor()
  await page.keyboard.press('Alt+Shift+Digit0')
  await own.getByRole('alert').filter({ hasText: 'Could not register: Alt+Shift+3. Another app' }).waitFor()

  core.answers['shortcuts:tryQuickPastePrefix'] = () => ({ ok: 10, failed: [] })
  await record('quickPasteKeys')
  await page.keyboard.press('Alt+Shift+Digit7')
  await own.getByText('Alt+Shift+0').waitFor()
  expect(core.callsOf('settings:update')).toEqual([[{ quickPasteAcceleratorPrefix: 'Alt+Shift' }]])
  await close()
})

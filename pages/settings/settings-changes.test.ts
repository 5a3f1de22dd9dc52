import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AppSettings } from '../../packages/shared/app-settings.ts'
import type { RecentlyDeletedItem, Snippet } from '../../packages/shared/search-filters.ts'
import { SIGNED_OUT_STATE } from '../../packages/shared/sync-records.ts'
import { UP_TO_DATE, type Answers } from '../../test/page-core.ts'
import { startPages } from '../../test/page-fixture.ts'

let pages: Awaited<ReturnType<typeof startPages>>
beforeAll(async () => {
  pages = await startPages()
})
afterAll(() => pages.close())

async function open(setting: string, answers: Partial<Answers> = {}, settings: Partial<AppSettings> = {}) {
  const opened = await pages.open({
    windowKind: 'settings',
    size: { width: 820, height: 900 },
    reducedMotion: 'reduce',
    route: `/settings?setting=${setting}`,
    settings,
    answers: { 'expansion:available': () => true, ...answers },
  })
  const { page, core } = opened
  await page.getByRole('heading', { level: 1 }).waitFor()
  return {
    ...opened,
    button: (name: string | RegExp) => page.getByRole('button', { name, exact: true }),
    question: page.getByRole('alertdialog'),
    saved: () => core.callsOf('settings:update').map(([patch]) => patch),
  }
}

const app = (appName: string) => ({ appName, appIcon: null, bundleId: null, appPath: null, count: 1, lastUsedAt: 1 })

test('quick changes of one list are laid over each other, however slowly the core answers', async () => {
  const { page, core, button, saved, close } = await open('excluded-apps', {
    'clipboard:sourceApps': () => [app('Slack'), app('Figma')],
    'source:currentApp': () => ({ appName: 'Notes', appIcon: null }),
    'settings:update': async (patch) => {
      await new Promise((resolve) => setTimeout(resolve, 150))
      return (core.settings = { ...core.settings, ...patch })
    },
  })
  await button('Slack').click()
  await button('Figma').click()
  await page.getByLabel('Add an app by name').fill('slack, KeePassXC')
  await page.keyboard.press('Enter')
  await button('Add the last app you used').click()
  await button('Figma').click()
  await expect.poll(() => saved().at(-1)).toEqual({ ignoredApplications: ['Slack', 'KeePassXC', 'Notes'] })
  await expect.poll(() => core.settings.ignoredApplications).toEqual(['Slack', 'KeePassXC', 'Notes'])
  expect(await button('Notes').getAttribute('aria-pressed')).toBe('true')
  await close()
})

test('each mode of the website rules has its own list, of bare domains', async () => {
  const { page, button, saved, close } = await open('website-rules', {}, { blockedWebsites: ['bank.example'] })
  await page.getByRole('radio', { name: 'Only listed sites' }).click()
  await page.getByLabel('Add a website').fill('https://www.Docs.example/a/b?c; intranet')
  await button('Add').nth(1).click()
  await button('intranet').click()
  expect(saved()).toEqual([
    { websiteCaptureMode: 'allowlist' },
    { allowedWebsites: ['docs.example', 'intranet'] },
    { allowedWebsites: ['docs.example'] },
  ])
  await page.getByRole('radio', { name: 'Skip listed sites' }).click()
  expect(await button('bank.example').getAttribute('aria-pressed')).toBe('true')
  await close()
})

test('a shorter history is asked about with what would be lost, a longer one is not', async () => {
  const { page, core, question, saved, close } = await open('keep-history', {
    'history:retentionPreview': ({ maxDays }) => (maxDays === 30 ? 120 : 0),
    'history:accountRetention': () => null,
  })
  const choice = (name: string) => page.getByRole('radio', { name })
  await choice('30 days').click()
  await question.getByText('This permanently deletes 120 clips from this computer. Pinned').waitFor()
  await page.keyboard.press('Enter')
  await question.waitFor({ state: 'detached' })
  expect(await choice('90 days').getAttribute('aria-checked')).toBe('true')
  expect(saved()).toEqual([])

  await choice('Forever').click()
  await expect.poll(saved).toEqual([{ historyRetentionDays: 36_500 }])
  await choice('Custom…').click()
  const days = page.getByLabel('Delete clips older than this many days')
  await days.fill('45')
  await days.press('Escape')
  expect(await days.inputValue()).toBe('36500')
  await days.fill('45')
  await page.getByLabel('Always keep at least').click()
  await expect.poll(() => core.settings.historyRetentionDays).toBe(45)
  await days.fill('30')
  await days.press('Enter')
  await question.waitFor()
  await page.keyboard.press('Escape')
  await page.locator('input:focus[aria-label^="Delete clips older"]').waitFor()
  await close()
})

test('a size of one’s own is a number of megabytes within bounds', async () => {
  const { page, saved, close } = await open('skip-large-copies')
  await page.getByRole('button', { name: /^Skip large copies/ }).click()
  await page.getByRole('menuitemradio', { name: 'Custom…' }).click()
  const size = page.getByLabel('Custom size in megabytes')
  await page.locator('input:focus[aria-label="Custom size in megabytes"]').waitFor()
  for (const typed of ['5000', 'many', '5']) {
    await size.fill(typed)
    await size.press('Enter')
  }
  await size.waitFor({ state: 'detached' })
  expect(saved().map((patch) => (patch as AppSettings).maxItemBytes / 1024 / 1024)).toEqual([10, 1024, 5])
  await close()
})

test('opening at login shows what the system does, not what was asked', async () => {
  const { page, core, close } = await open(
    'open-at-login',
    { 'startup:set': () => core.settings },
    { runOnStartup: false },
  )
  const toggle = page.getByRole('switch', { name: 'Open at login' })
  await toggle.click()
  await page.getByText("Your system didn't let Vellumate open at login.").waitFor()
  expect(await toggle.getAttribute('aria-checked')).toBe('false')
  await close()
})

test('the shelf’s size is stored once a move is over', async () => {
  const { page, saved, close } = await open('shelf-size')
  const slider = page.getByRole('slider', { name: 'Shelf size' })
  await slider.press('ArrowRight')
  await slider.press('ArrowRight')
  expect(await slider.getAttribute('aria-valuetext')).toBe('90%')
  expect(saved()).toEqual([])
  await expect.poll(saved).toEqual([{ shelfSizePercent: 90 }])
  const { x, y, width, height } = (await slider.boundingBox())!
  await page.mouse.move(x + width * 0.9, y + height / 2)
  await page.mouse.down()
  await page.mouse.move(x + 2, y + height / 2, { steps: 5 })
  expect(saved()).toHaveLength(1)
  await page.mouse.up()
  await expect.poll(saved).toEqual([{ shelfSizePercent: 90 }, { shelfSizePercent: 50 }])
  await close()
})

test('clearing the history says what it will do, does that, and leads to what it moved', async () => {
  const { page, core, button, question, close } = await open('clear-history', {
    'clipboard:clearHistoryPreview': () => ({ count: 12, localOnly: true, token: 'plan' }),
    'clipboard:clear': () => ({ ok: true, moved: 12, scope: 'this-device' }),
    'trash:list': () => ({ ok: true, items: [] }),
  })
  await button('Clear history…').click()
  await question.getByText('12 clips will move to Recently deleted on this computer').waitFor()
  await button('Clear 12 clips').click()
  await page.getByText('Moved 12 clips to Recently deleted on this computer.').waitFor()
  expect(core.callsOf('clipboard:clear')).toEqual([['plan']])
  await button('Open Recently deleted').click()
  await page.getByRole('heading', { name: 'Recently deleted', level: 1 }).waitFor()
  await button('Back to Library').click()
  await page.getByRole('heading', { name: 'Library', level: 1 }).waitFor()
  await close()
})

test('a wrong import or backup is answered with what is wrong with it', async () => {
  const { page, button, question, close } = await open('import', {
    'data:import': () => Promise.reject(new Error('This file is no Vellumate export.')),
    'data:restore': () => Promise.reject(new Error('This file is no Vellumate library.')),
  })
  await button('Import…').click()
  await question.getByRole('button', { name: 'Choose file' }).click()
  await page.getByRole('alert').filter({ hasText: 'This file is no Vellumate export.' }).waitFor()
  await button('Restore…').click()
  await question.getByRole('button', { name: 'Restore and restart' }).click()
  await page.getByRole('alert').filter({ hasText: 'This file is no Vellumate library.' }).waitFor()
  await close()
})

test('snippets are added, changed and deleted, and follow other windows', async () => {
  let snippets: Snippet[] = []
  const make = (id: string, trigger: string, body: string, name = '') => ({
    id,
    trigger,
    body,
    name,
    createdAt: 1,
    updatedAt: 1,
  })
  const { page, push, button, question, close } = await open('snippets', {
    'snippets:list': () => snippets,
    'snippets:create': (trigger, body, name) => {
      if (snippets.some((one) => one.trigger === trigger)) throw new Error('UNIQUE constraint failed: snippets.trigger')
      snippets = [...snippets, make(trigger, trigger, body, name)]
      return snippets.at(-1)!
    },
    'snippets:update': () => null,
    'snippets:delete': (id) => {
      snippets = snippets.filter((one) => one.id !== id)
      return true
    },
  })
  const trigger = page.getByLabel('Trigger')
  const body = page.getByLabel('Body')
  await button('Add snippet').click()
  await page.getByText('Trigger is required').waitFor()
  // The field in question has the focus, and says what is wrong with it.
  await page.locator('input:focus[aria-label="Trigger"][aria-invalid]').waitFor()
  await page.locator('input[aria-describedby]').waitFor()
  const reason = await trigger.getAttribute('aria-describedby')
  expect(await page.locator(`[id="${reason}"]`).innerText()).toBe('Trigger is required')
  for (const text of ['Kind regards', 'Again']) {
    await trigger.fill(';sig')
    await body.fill(text)
    await button('Add snippet').click()
    if (text === 'Kind regards') await page.getByRole('listitem').filter({ hasText: text }).waitFor()
  }
  await page.getByText('Another snippet has the trigger ;sig already.').waitFor()
  // Once something is changed, it is no longer said of what stands there.
  await trigger.press('!')
  await page.getByText('Another snippet has the trigger ;sig already.').waitFor({ state: 'hidden' })
  await trigger.press('Backspace')
  await button('Add snippet').click()
  await page.getByText('Another snippet has the trigger ;sig already.').waitFor()
  expect(await body.inputValue()).toBe('Again')

  await page.getByRole('tab', { name: 'Capture' }).click()
  await page.getByRole('tab', { name: 'Library' }).click()
  await page.getByRole('button', { name: 'Snippets' }).click()
  expect(await body.inputValue()).toBe('Again')

  snippets = [...snippets, make('2', ';addr', 'Baker Street')]
  await push('snippets:updated')
  await button('Edit ;addr').click()
  await page.locator('input:focus[aria-label="Trigger"]').waitFor()
  expect(await body.inputValue()).toBe('Baker Street')
  await button('Delete ;addr').click()
  await question.getByRole('button', { name: 'Delete snippet' }).click()
  await button('Delete ;addr').waitFor({ state: 'detached' })
  await page.locator('button:focus[aria-label="Edit ;sig"]').waitFor()
  expect(await body.inputValue()).toBe('')

  // Another device deletes it while it is changed here.
  await button('Edit ;sig').click()
  await body.fill('Yours')
  snippets = []
  await button('Save').click()
  await page.getByRole('listitem').filter({ hasText: 'Yours' }).waitFor()
  await close()
})

test('a smart collection is made of types and applications, and edited as it is', async () => {
  const { page, core, button, close } = await open('collections')
  await button('New').click()
  await page.getByLabel('Collection name').fill(' Designs ')
  await button('image').click()
  await page.getByLabel('Match source apps').fill('Figma, ')
  await page.keyboard.type('Sketch')
  core.answers['collections:createSmart'] = (name, rules) => {
    const made = { ...core.collections[0]!, id: 'own', name, rules, isSystem: false, kind: 'smart' as const }
    core.collections = [...core.collections, made]
    return made
  }
  await button('Save').click()
  await page.getByText('image · apps: Figma, Sketch').waitFor()
  expect(core.callsOf('collections:createSmart')).toEqual([
    ['Designs', { types: ['image'], sourceApps: ['Figma', 'Sketch'] }],
  ])
  await button('Edit Designs').click()
  expect(await page.getByLabel('Match source apps').inputValue()).toBe('Figma, Sketch')
  // Another device can set conditions that the editor does not show.
  await button('Cancel').click()
  core.collections.at(-1)!.rules = { types: ['image'], entityKinds: ['color'] }
  await page.getByRole('switch', { name: 'Show Designs' }).click()
  await expect.poll(() => core.callsOf('collections:setEnabled')).toEqual([['own', false]])
  await page.getByText('image, color').waitFor()
  await button('Edit Designs').click()
  await button('text').click()
  await button('Save').click()
  await expect
    .poll(() => core.callsOf('collections:updateSmart'))
    .toEqual([['own', 'Designs', { types: ['image', 'text'], entityKinds: ['color'] }]])
  await close()
})

test('deleted clips come back one by one or together, and go for good only by a typed word', async () => {
  const clip = (id: string, part: Partial<RecentlyDeletedItem> = {}): RecentlyDeletedItem => ({
    id, type: 'text', title: `Note ${id}`, preview: '', deletedAt: Date.now(), sensitive: false, hash: id, ...part,
  }) // prettier-ignore
  let bin = [clip('1'), clip('2', { sensitive: true }), clip('3'), clip('4')]
  const { page, core, button, question, close } = await open('recently-deleted', {
    'trash:list': () => ({ ok: true, items: bin }),
    'trash:restore': (id) => (id === '3' ? { ok: false, error: 'This clip is gone.' } : { ok: true }),
    'trash:restoreAll': () => {
      bin = [clip('4')]
      return { ok: true, restored: 1, failed: 2 }
    },
    'trash:purgeAll': () => ({ ok: true, purged: ['4'], cloudPurgedCount: 0 }),
  })
  await button('Restore Hidden sensitive content').click()
  await page.getByText('Restored to your history.').waitFor()
  await button('Restore Note 3').click()
  await page.getByRole('alert').filter({ hasText: 'This clip is gone.' }).waitFor()
  expect(await page.getByText('Restored to your history.').count()).toBe(0)
  await button('Restore all').click()
  await page.getByText("Restored 1 clip to your history. 2 couldn't be restored.").waitFor()

  await button('Empty…').click()
  await question.getByText('1 clip will be erased for good').waitFor()
  await page.keyboard.type('ERASE')
  await page.keyboard.press('Enter')
  await page.getByText('Nothing here.').waitFor()
  expect(core.callsOf('trash:purgeAll')).toHaveLength(1)
  await close()
})

test('a long bin is read as far as the user scrolls', async () => {
  const bin = Array.from({ length: 1000 }, (_, place): RecentlyDeletedItem => {
    const id = String(place)
    return { id, type: 'text', title: `Note ${id}`, preview: '', deletedAt: Date.now(), sensitive: false, hash: id }
  })
  const { page, core, close } = await open('recently-deleted', {
    'trash:list': (limit) => ({ ok: true, items: bin.slice(0, limit), count: bin.length }),
  })
  await page.getByText('1,000 clips').waitFor()
  const clips = page.getByRole('list', { name: 'Recently deleted clips' }).getByRole('listitem')
  expect(await clips.count()).toBe(300)
  await clips.last().scrollIntoViewIfNeeded()
  await expect.poll(() => clips.count()).toBe(600)
  expect(core.callsOf('trash:list').length).toBe(2)
  await close()
})

test('signing in where sync is not set up says so and keeps what was typed', async () => {
  const { page, core, close } = await open('sign-in', {
    'sync:signIn': () => Promise.reject(new Error('Sync is not set up in this version of Vellumate.')),
    'sync:signUp': () => Promise.reject(new Error('An account already uses that email. Sign in instead.')),
  })
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Email').fill(' ada@example.com ')
  await dialog.getByLabel('Password').fill(' secret ')
  await page.keyboard.press('Enter')
  await dialog.getByRole('alert').filter({ hasText: 'Sync is not set up in this version of Vellumate.' }).waitFor()
  expect(core.callsOf('sync:signIn')).toEqual([['ada@example.com', ' secret ']])
  await dialog.getByRole('button', { name: 'New here? Create an account' }).click()
  await dialog.getByRole('button', { name: 'Create account', exact: true }).click()
  await dialog.getByText('An account already uses that email. Sign in instead.').waitFor()

  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Sign in' }).click()
  expect(await dialog.getByLabel('Email').inputValue()).toBe('')
  await close()
})

test('a new password is only said to be in force once it is', async () => {
  const account = { ...SIGNED_OUT_STATE, userId: 'ann', hasPasswordAuth: true }
  const { page, close } = await open('change-password', {
    'sync:getState': () => account,
    'account:changePassword': (current) =>
      current === 'old one' ? { ok: true } : { ok: false, error: "That isn't your current password." },
  })
  await page.getByLabel('New password', { exact: true }).fill('new one')
  await page.getByLabel('Confirm new password').fill('new one')
  const current = page.getByLabel('Current password')
  await current.fill('wrong one')
  await current.press('Enter')
  await page.getByRole('alert').filter({ hasText: "That isn't your current password." }).waitFor()
  await current.fill('old one')
  await current.press('Enter')
  await page.getByText('Your password is changed.').waitFor()
  await close()
})

test('the focus goes on from a control that goes, and stays in a question; only the open tab counts as selected', async () => {
  const signedIn = { ...SIGNED_OUT_STATE, userId: 'ann', email: 'ann@example.com' }
  const { page, push, button, close } = await open('sign-out', { 'sync:getState': () => signedIn })
  await button('Sign out').focus()
  await push('sync:state', SIGNED_OUT_STATE)
  await page.locator('button:focus', { hasText: 'Sign in' }).waitFor()
  expect(await page.locator('[role="tab"][aria-controls]').allInnerTexts()).toEqual(['Account'])

  await page.getByRole('tab', { name: 'Library' }).click()
  await button('Recently deleted').press('Enter')
  await page.locator('button:focus[aria-label="Back to Library"]').press('Enter')
  await page.locator('[data-item="library.recentlyDeleted"] button:focus').waitFor()

  // A question keeps it, also from Shift+Tab as WebKit names it.
  await button('Import…').click()
  const shiftTab = { key: 'Unidentified', code: 'Tab', shiftKey: true }
  await page.evaluate((keys) => window.dispatchEvent(new KeyboardEvent('keydown', keys)), shiftTab)
  await page.getByRole('alertdialog').locator('button:focus', { hasText: 'Choose file' }).waitFor()
  await close()
})

test('a row says in fitting words how its action went, and what its switch brings about', async () => {
  const status = { state: 'pending', requestedAt: null, scheduledFor: Date.now() } as const
  const { page, core, button, close } = await open('delete-account', {
    'sync:getState': () => ({ ...SIGNED_OUT_STATE, userId: 'ann' }),
    'account:deletionStatus': () => ({ ok: true, status }),
    'account:cancelDeletion': () => ({ ok: true }),
  })
  await button('Cancel deletion').click()
  await page.getByRole('status').filter({ hasText: 'Canceled' }).waitFor()
  core.answers['updates:state'] = () => ({ ...UP_TO_DATE, checkFailed: true })
  await page.getByRole('tab', { name: 'Help & About' }).click()
  await button('Check now').click()
  await page.getByRole('alert').filter({ hasText: 'Could not check for updates right now.' }).waitFor()
  await page.getByRole('tab', { name: 'Paste & Shortcuts' }).click()
  await page.getByRole('switch', { name: 'Close after paste' }).click()
  await page.getByText('choosing a clip only copies it: paste it yourself with Ctrl+V.').waitFor()
  await close()
})

import { afterAll, beforeAll, expect, test } from 'vitest'
import { SIGNED_OUT_STATE } from '../../packages/shared/sync-records.ts'
import { startPages } from '../../test/page-fixture.ts'

let pages: Awaited<ReturnType<typeof startPages>>
beforeAll(async () => {
  pages = await startPages()
})
afterAll(() => pages.close())

type Options = NonNullable<Parameters<typeof pages.open>[0]>

async function openWizard(options: Options = {}) {
  const opened = await pages.open({
    size: { width: 1152, height: 792 },
    reducedMotion: 'reduce',
    ...options,
    settings: { hasOnboarded: false, ...options.settings },
  })
  const { page } = opened
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const isAt = (step: string) => page.locator(`[data-step="${step}"]`).waitFor()
  return { ...opened, press, isAt }
}

test('leads by Enter alone from the welcome to the shelf, and pastes nothing on the way', async () => {
  const { page, core, push, isAt, problems, close } = await openWizard({ app: { hasAccounts: false } })
  const enter = () => page.keyboard.press('Enter')
  await isAt('welcome')
  await enter()
  await isAt('climax')
  // The sample first, then on.
  await enter()
  await page.getByText('Listening — watch your shelf…').waitFor()
  await push('clipboard:new', core.clips[0]!)
  await page.getByText('It landed in your shelf').waitFor()
  await enter()
  await isAt('q_pain')
  await enter()
  await page.getByText('Continue when you’re ready').waitFor()
  // Each answer is a stop, and Space chooses it.
  for (const key of ['Tab', 'Space', 'ArrowRight']) await page.keyboard.press(key)
  await page.getByRole('button', { name: 'Continue' }).focus()
  for (const step of ['capture_mode', 'setup_prefs', 'done']) {
    await enter()
    await isAt(step)
  }
  expect(core.callsOf('overlay:restoreBounds')).toEqual([])
  await enter()
  await page.locator('.clip-card').first().waitFor()

  expect(core.callsOf('settings:update')).toEqual([[{ hasOnboarded: true }]])
  expect(core.callsOf('onboarding:save')).toEqual([
    [
      expect.objectContaining({
        biggestPain: ['lose_history', 'no_cross_device'],
        name: null,
        commitment: null,
        heardAbout: null,
      }),
    ],
  ])
  await expect.poll(() => core.callsOf('overlay:restoreBounds')).toHaveLength(1)
  expect(core.callsOf('clipboard:paste')).toEqual([])
  expect(problems).toEqual([])
  await close()
})

test('catches what the user copies elsewhere, also while it is hidden, and keeps the answers, also over a restart', async () => {
  const { page, core, push, press, isAt, close } = await openWizard()
  // The second click of a double click must not pass over the demo.
  await page.getByRole('button', { name: 'Continue' }).dblclick()
  await isAt('climax')
  await push('overlay:visibility', false)
  await page.locator('.wizard').waitFor({ state: 'detached' })
  await push('clipboard:new', core.clips[1]!)
  await push('overlay:visibility', true)
  await page.getByText('It landed in your shelf').waitFor()
  await press('Continue')
  await press('Continue')
  await press('I lose things I copied earlier')
  await press('Passwords/secrets sitting in my history')
  await press('I lose things I copied earlier')
  await push('overlay:visibility', false)
  await page.locator('.wizard').waitFor({ state: 'detached' })
  await push('overlay:visibility', true)
  await isAt('q_pain')
  expect(core.callsOf('overlay:showOnboarding')).toHaveLength(3)
  await press('Continue')
  await press('Extract this clip')
  await page.getByText('Extracted: emails').waitFor()

  // As when the program is started anew.
  await page.reload()
  await isAt('ai_demo')
  await press('Back')
  await page.getByText('Continue when you’re ready').waitFor()
  await close()
})

test('each step begins at its top where large text leaves little room', async () => {
  const size = { width: 460, height: 300 }
  const { page, press, isAt, close } = await openWizard({ size, app: { hasAccounts: false } })
  const scrolled = (by: number) =>
    page.locator('.wizard-content').evaluate((content, by) => (content.scrollBy(0, by), content.scrollTop), by)
  await press('Continue')
  await isAt('climax')
  expect(await scrolled(80)).toBeGreaterThan(0)
  await press('Continue')
  await isAt('q_pain')
  expect(await scrolled(0)).toBe(0)
  await close()
})

test('says when another program has the shortcut, and offers others until one works', async () => {
  const answers = { 'shortcuts:try': (keys: string) => keys === 'Ctrl+Alt+V' }
  const app = { hasAccounts: false }
  const { page, core, press, isAt, close } = await openWizard({ answers, app, settings: { captureMode: 'manual' } })
  for (let i = 0; i < 2; i++) await press('Continue')
  await press('I lose things I copied earlier')
  for (let i = 0; i < 2; i++) await press('Continue')
  await isAt('setup_prefs')
  const taken = page.getByText('Ctrl+Shift+V is in use by another program — pick other keys.')
  await taken.waitFor()
  await press('Continue')
  await isAt('done')
  await taken.waitFor()
  await page.getByRole('radio', { name: 'Ctrl+Shift+C' }).click()
  await page.getByText('That shortcut didn’t work — try another.').waitFor()
  await page.getByRole('radio', { name: 'Ctrl+Alt+V' }).click()
  await page.getByText('Press Ctrl+Alt+V anytime to open your shelf. Everything you keep lands here.').waitFor()
  expect(core.settings.globalShortcut).toBe('Ctrl+Alt+V')
  await close()

  const skipping = await openWizard({ answers, app })
  await skipping.press('Skip tour')
  await skipping.press('Pick other keys')
  await expect.poll(() => skipping.core.callsOf('settings:openWindow')).toEqual([['/settings?setting=open-shortcut']])
  await skipping.close()
})

test('goes on with the questions about syncing after a first sign-in, and shows a failed one', async () => {
  const userId = 'u1'
  const signIns: unknown[] = []
  const { page, core, press, isAt, close } = await openWizard({
    answers: {
      'sync:getGoogleTokens': () => new Promise(() => {}),
      'sync:signIn': (...given) => {
        signIns.push(given)
        if (signIns.length === 1) throw new Error("That email and password don't match.")
        return { ...SIGNED_OUT_STATE, userId }
      },
    },
  })
  await press('Continue')
  for (let i = 0; i < 2; i++) await press('Continue')
  await press('I want to do more with what I copy')
  for (let i = 0; i < 4; i++) await press('Continue')
  await isAt('everywhere')
  // The browser's page was closed without a choice: nobody tells.
  await press('Continue with Google')
  await press('Continue with email')
  await page.getByRole('textbox', { name: 'Email' }).fill('ann@example.com')
  await page.getByPlaceholder('Password').fill(' secret ')
  await page.keyboard.press('Enter')
  const problem = page.getByText("That email and password don't match.")
  await problem.waitFor()
  await press('Need an account? Sign up')
  expect(await problem.count()).toBe(0)
  await press('Have an account? Sign in')
  await press('Sign in')
  await isAt('profile')
  expect(signIns[1]).toEqual(['ann@example.com', ' secret '])
  expect(core.callsOf('settings:update')).toEqual([[{ hasSignedIn: true, hasOnboarded: false }]])
  await page.getByRole('img', { name: 'Step 1 of 9' }).waitFor()

  await page.keyboard.type('Ann')
  await page.keyboard.press('Enter')
  await press('Links')
  await press('Continue')
  await press('All day, every day')
  await press('Continue')
  await press('Two')
  await press('Continue')
  await press('Just me')
  for (let i = 0; i < 3; i++) await press('Continue')
  await page.getByText('“I want to do more with what I copy”').waitFor()
  await press('Continue')
  const value = 'You’ll copy around 9,000 times this month. Vellumate saves every one — your links, searchable by meaning, encrypted, on your two devices.' // prettier-ignore
  await page.getByText(value).waitFor()
  await press('Continue')
  await page.locator('.clip-card').first().waitFor()
  await close()
})

test('a preview changes nothing, and ends at once for an account that is no administrator', async () => {
  const admin = { ...SIGNED_OUT_STATE, userId: 'u1', isAdmin: true }
  const { page, core, push, press, isAt, close } = await openWizard({
    settings: { hasOnboarded: true },
    answers: { 'sync:getState': () => admin },
  })
  await page.locator('.clip-card').first().waitFor()
  await push('app:runPreview', { kind: 'onboarding', track: 'first', stepId: 'everywhere' })
  await isAt('everywhere')
  await press('Continue with Google')
  await isAt('profile')
  // Answered already, but shown anyway.
  await press('Continue')
  await isAt('q_copies')
  await press('Exit preview')
  await page.locator('.clip-card').first().waitFor()
  await expect.poll(() => core.callsOf('overlay:restoreBounds')).toHaveLength(1)

  await push('app:runPreview', { kind: 'onboarding', track: 'first', stepId: 'setup_prefs' })
  await page.getByRole('switch', { name: 'Blur sensitive clips' }).click()
  await press('Use recommended settings')
  await push('app:runPreview', { kind: 'onboarding', track: 'sync', stepId: 'prime_value' })
  await isAt('prime_value')
  await push('sync:state', { ...admin, isAdmin: false })
  await page.locator('.clip-card').first().waitFor()
  for (const channel of ['onboarding:save', 'settings:update', 'startup:set', 'shortcuts:try', 'sync:getGoogleTokens'])
    expect(core.callsOf(channel)).toEqual([])
  await close()
})

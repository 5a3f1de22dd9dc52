import { afterAll, beforeAll, expect, test } from 'vitest'
import { SIGNED_OUT_STATE, type SyncState } from '../../../packages/shared/sync-records.ts'
import { startPages } from '../../../test/page-fixture.ts'

let pages: Awaited<ReturnType<typeof startPages>>
beforeAll(async () => {
  pages = await startPages()
})
afterAll(() => pages.close())

type Options = NonNullable<Parameters<typeof pages.open>[0]>

const ACCOUNT: SyncState = { ...SIGNED_OUT_STATE, userId: 'u1', email: 'ann@example.com', status: 'synced' }

async function openShelf(options: Options = {}) {
  const opened = await pages.open({
    ...options,
    settings: { hasSignedIn: true, postSubscribeGuideShown: true, ...options.settings },
  })
  await opened.page.locator('.clip-card').first().waitFor()
  const button = (name: string) => opened.page.getByRole('button', { name, exact: true })
  return { ...opened, button }
}

test('signs in once however often it is pressed, says why it failed, and is silent about a closed window', async () => {
  const failures = ['Firebase: auth/popup-closed-by-user', 'Google cannot be reached.']
  let fail = () => {}
  const { page, core, push, button, close } = await openShelf({
    answers: {
      'sync:signIn': () => ACCOUNT,
      'sync:getGoogleTokens': () =>
        new Promise((_resolve, reject) => {
          fail = () => reject(new Error(failures.shift()))
        }),
    },
  })
  await button('Sign in').click()
  const google = button('Continue with Google')
  for (const problem of ['', 'Google cannot be reached.']) {
    await google.click()
    expect(await button('Opening Google…').isDisabled()).toBe(true)
    await expect.poll(() => core.callsOf('sync:getGoogleTokens').length).toBe(problem ? 2 : 1)
    fail()
    await google.waitFor()
    expect(await page.getByRole('alert').allInnerTexts()).toEqual(problem ? [problem] : [])
  }
  await button('Continue with email').click()
  await page.getByPlaceholder('Email').fill('ann@example.com')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')
  await button('Sign in').click()
  await button('Continue with email').click()
  expect(await page.getByPlaceholder('Email').inputValue()).toBe('ann@example.com')
  expect(core.callsOf('clipboard:paste')).toEqual([])

  await page.getByPlaceholder('Password').fill('secret')
  await page.keyboard.press('Enter')
  await expect.poll(() => core.callsOf('sync:signIn').at(-1)).toEqual(['ann@example.com', 'secret'])
  await push('sync:state', ACCOUNT)
  await page.getByText('Synced', { exact: true }).waitFor()
  await push('sync:state', SIGNED_OUT_STATE)
  expect(await page.getByPlaceholder('Password').inputValue()).toBe('')
  await close()
})

test('switches sync, and offers to send the history again only while it is on', async () => {
  const { page, core, push, button, close } = await openShelf({
    settings: { cloudSyncEnabled: false },
    answers: {
      'sync:getState': () => ({ ...ACCOUNT, status: 'error', error: 'No connection.' }),
      'sync:enable': () => ACCOUNT,
    },
  })
  await button('Signed in as ann@example.com').click()
  await page.getByRole('alert').filter({ hasText: 'No connection.' }).waitFor()
  expect(await button('Re-sync').isDisabled()).toBe(true)
  await page.getByRole('switch', { name: 'Cloud sync' }).click()
  await button('Re-sync').click()
  await expect.poll(() => core.callsOf('sync:resync')).toHaveLength(1)
  expect(core.callsOf('settings:update')).toEqual([[{ cloudSyncEnabled: true }]])
  // Trying again brings no key.
  await push('sync:state', { ...ACCOUNT, status: 'error', error: 'Encryption is locked.', e2ee: 'locked' })
  await button('Unlock…').click()
  await expect.poll(() => core.callsOf('settings:openWindow')).toEqual([[expect.stringContaining('unlock')]])
  await close()
})

test('the guide comes once to who has signed in, with a new code at each showing', async () => {
  const { page, core, push, button, close } = await openShelf({
    settings: { postSubscribeGuideShown: false },
    answers: {
      'sync:getState': () => ({ ...ACCOUNT, e2eeRecoveryCode: 'K7QD-2M9X' }),
      'launch:getConfig': () => ({ waitlistMode: false, mobileWaitlistMode: false, affiliatesEnabled: false }),
      'billing:mobileSignInToken': () => ({ ok: true, token: 'a b' }),
    },
  })
  // One thing at a time: the code of the new account is to be written down first.
  await page.getByRole('dialog', { name: 'Save your recovery code' }).waitFor()
  await page.getByRole('button', { name: 'Send feedback' }).waitFor()
  expect(await page.getByRole('dialog').count()).toBe(1)
  await push('sync:state', { ...ACCOUNT, e2ee: 'locked' })
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await push('sync:state', ACCOUNT)
  await page.getByRole('img', { name: 'Pairing QR code' }).waitFor()
  await page.keyboard.press('Escape')
  await button('Paired').click()
  await button('Back').click()
  await page.getByRole('img', { name: 'Pairing QR code' }).waitFor()
  expect(core.callsOf('billing:mobileSignInToken')).toHaveLength(2)
  await page.keyboard.press('Enter')
  await button('Done').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(core.callsOf('settings:update')).toEqual([[{ postSubscribeGuideShown: true }]])
  expect([...core.callsOf('clipboard:paste'), ...core.callsOf('overlay:hide')]).toEqual([])
  await close()
})

test('feedback is there for who has an account, and its panel forgets what was not sent', async () => {
  const { page, push, button, close } = await openShelf({ answers: { 'sync:getState': () => ACCOUNT } })
  await button('Send feedback').click()
  await page.getByLabel("What's going on? *").fill('Too quick')
  await page.getByText('Each answer needs at least 10 characters.').waitFor()
  await button('Close feedback form').click()
  await button('Send feedback').click()
  expect(await page.getByLabel("What's going on? *").inputValue()).toBe('')
  await push('sync:state', SIGNED_OUT_STATE)
  await page.locator('.feedback-pill').waitFor({ state: 'detached' })
  expect(await page.getByRole('dialog').count()).toBe(0)
  await close()
})

test('without a cloud nothing on the shelf asks for an account', async () => {
  const { page, close } = await openShelf({ app: { hasAccounts: false }, settings: { hasSignedIn: false } })
  for (const name of ['Sign in', 'Enable AI']) expect(await page.getByRole('button', { name }).count()).toBe(0)
  await close()
})

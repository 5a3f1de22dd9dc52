import { afterAll, beforeAll, expect, test } from 'vitest'
import {
  QR_LINK_IDLE,
  SIGNED_OUT_STATE,
  type QrLinkState,
  type SyncState,
} from '../../../packages/shared/sync-records.ts'
import { startPages } from '../../../test/page-fixture.ts'

let pages: Awaited<ReturnType<typeof startPages>>
beforeAll(async () => {
  pages = await startPages()
})
afterAll(() => pages.close())

type Options = NonNullable<Parameters<typeof pages.open>[0]>

async function openDialog(setting: string, state: Partial<SyncState>, answers: Options['answers'] = {}) {
  const account = { ...SIGNED_OUT_STATE, userId: 'u1', ...state }
  const opened = await pages.open({
    windowKind: 'settings',
    size: { width: 820, height: 600 },
    reducedMotion: 'reduce',
    route: `/settings?setting=${setting}`,
    answers: { 'expansion:available': () => true, 'sync:getState': () => account, ...answers },
  })
  const { page, push } = opened
  const dialog = page.getByRole('dialog')
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const link = (next: Partial<QrLinkState>) => push('e2ee:qrLinkState', { ...QR_LINK_IDLE, ...next })
  return { ...opened, account, dialog, button, link }
}

test('a locked device unlocks however the key comes, and leaves no code on show', async () => {
  const { page, core, push, account, dialog, button, link, close } = await openDialog(
    'unlock',
    { e2ee: 'locked', handoffCode: '012345', error: 'Your request was Declined.' },
    { 'e2ee:unlock': () => ({ ok: false, error: '' }) },
  )
  await dialog.getByText('012 345').waitFor()
  await button('Ask my other device again').click()
  await expect.poll(() => core.callsOf('e2ee:retryHandoff')).toHaveLength(1)
  expect(await button('Unlock').isDisabled()).toBe(true)
  await page.getByLabel('Recovery code').fill(' k7qd 2m9x')
  await page.keyboard.press('Enter')
  await dialog.getByText('That recovery code did not unlock this device.').waitFor()
  expect(core.callsOf('e2ee:unlock')).toEqual([[' k7qd 2m9x']])

  await button('Show a QR code to scan with your phone').click()
  const showing = {
    phase: 'showing',
    role: 'request',
    url: 'https://a.example/#1',
    expiresAt: Date.now() + 65_000,
  } as const
  await link({ ...showing, role: 'grant', matchCode: 11 })
  await link({ ...showing, matchCode: 42 })
  await dialog.getByText('42', { exact: true }).waitFor()
  const code = dialog.getByRole('img', { name: 'QR code to unlock this computer' })
  const shownShare = (element: Element) =>
    new Promise((resolve) => new IntersectionObserver(([seen]) => resolve(seen!.intersectionRatio)).observe(element))
  expect(await code.evaluate(shownShare)).toBe(1)
  await push('sync:state', { ...account, e2ee: 'unlocked' })
  await dialog.waitFor({ state: 'detached' })
  expect(core.callsOf('e2ee:qrLinkStart')).toEqual([['request']])
  expect(core.callsOf('e2ee:qrLinkCancel')).toHaveLength(1)
  await close()
})

test('signing in on a further device leads on to the key that it lacks', async () => {
  let state: SyncState = SIGNED_OUT_STATE
  const locked = { ...state, userId: 'u1', e2ee: 'locked', status: 'error', error: 'Approve this computer.' } as const
  const { page, push, dialog, button, close } = await openDialog('sign-in', state, {
    'sync:getState': () => state,
    'sync:signIn': () => (state = locked),
  })
  await page.getByLabel('Email').fill('ada@example.com')
  await page.getByLabel('Password').fill('secret')
  await page.keyboard.press('Enter')
  await dialog.getByText('Approve from another device').waitFor()
  await button('Close').first().click()
  await push('sync:state', locked)
  await page.getByText('Approve this computer.').waitFor()
  await button('Unlock…').click()
  await dialog.getByText('Approve from another device').waitFor()
  await close()
})

test('a blocked device gets its key by the recovery code alone', async () => {
  const blocked = { e2ee: 'locked', e2eeBlocked: 'key-replaced' } as const
  const { page, push, account, dialog, close } = await openDialog('unlock', blocked)
  await page.getByLabel('Recovery code').waitFor()
  expect(await dialog.getByRole('button').allInnerTexts()).toEqual(['', 'Close', 'Unlock'])
  push('sync:state', { ...account, e2eeBlocked: 'keywrap-removed' })
  await dialog.waitFor({ state: 'detached' })
  await close()
})

test('another device is added once it is allowed here, and an old code is seen to be old', async () => {
  const { page, core, dialog, button, link, close } = await openDialog(
    'add-device',
    { e2ee: 'unlocked' },
    {
      'e2ee:qrLinkStart': () => ({ ok: true, url: '', expiresAt: 0 }),
      'e2ee:qrLinkApprove': () => ({ ok: false, error: 'Nothing is waiting for approval.' }),
    },
  )
  const code = dialog.getByRole('img', { name: 'QR code to add a device' })
  await dialog.getByText('Preparing a code…').waitFor()
  await link({ phase: 'showing', role: 'grant', url: 'https://a.example/#1', expiresAt: Date.now() + 60_000, seq: 1 })
  await code.waitFor()
  await link({ phase: 'expired', role: 'grant', seq: 1 })
  await dialog.getByText('This code expired. Show a new one to try again.').waitFor()
  expect(await code.count()).toBe(1)
  await button('Show a new code').click()
  await expect.poll(() => core.callsOf('e2ee:qrLinkStart')).toEqual([['grant'], ['grant']])

  await link({ phase: 'confirm', role: 'grant', deviceName: 'Phone <b>', platform: 'IOS', seq: 2 })
  await dialog.getByText('Phone <b> (iOS) scanned the code on this computer.').waitFor()
  await button('Allow').click()
  await dialog.getByRole('alert').filter({ hasText: 'Nothing is waiting for approval.' }).waitFor()
  await link({ phase: 'done', role: 'grant', deviceName: 'Phone', seq: 2 })
  await dialog.getByText('Phone is connected.').waitFor()
  await button('Done').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await expect.poll(() => core.callsOf('e2ee:qrLinkCancel')).toHaveLength(1)
  await close()
})

test('changes to the account’s encryption are confirmed first, and a given-up download shows no tick', async () => {
  let saved = false
  const { page, core, button, close } = await openDialog(
    'encryption-status',
    { e2ee: 'unlocked' },
    {
      'e2ee:rotateRecovery': () => ({ ok: false, error: '' }),
      'e2ee:saveKey': () => ({ ok: true, saved }),
    },
  )
  const issue = page.locator('[data-item="encryption.newRecoveryCode"]')
  await button('Issue new code…').click()
  await button('Cancel').click()
  expect(core.callsOf('e2ee:rotateRecovery')).toEqual([])
  await button('Issue new code…').click()
  await button('Issue new code').click()
  await issue.getByText('Could not issue a new recovery code.').waitFor()

  const download = page.locator('[data-item="encryption.downloadKey"]')
  const tick = download.getByRole('status').filter({ hasText: 'Done' })
  await button('Download').click()
  await expect.poll(() => core.callsOf('e2ee:saveKey')).toHaveLength(1)
  expect(await tick.count()).toBe(0)
  saved = true
  await button('Download').click()
  await tick.waitFor({ state: 'attached' })
  await close()
})

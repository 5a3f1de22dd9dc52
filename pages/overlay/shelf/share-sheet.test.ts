import { afterAll, beforeAll, expect, test } from 'vitest'
import { SIGNED_OUT_STATE } from '../../../packages/shared/sync-records.ts'
import { startPages } from '../../../test/page-fixture.ts'

let pages: Awaited<ReturnType<typeof startPages>>
beforeAll(async () => {
  pages = await startPages()
})
afterAll(() => pages.close())

const ADMIN = { ...SIGNED_OUT_STATE, userId: 'u0', isAdmin: true }

async function openSheet(clip: string, options: Parameters<typeof pages.open>[0] = {}) {
  const opened = await pages.open(options)
  await opened.page.locator('.clip-card').first().waitFor()
  await opened.push('clipboard:menuAction', { action: 'share', id: clip, ids: [clip] })
  return { ...opened, sheet: opened.page.getByRole('dialog', { name: 'Share' }) }
}

test('a clip is sent to a person found by e-mail, or into a collection made for it', async () => {
  const { page, core, push, sheet, close } = await openSheet('clip-1', {
    answers: {
      'sync:getState': () => ADMIN,
      'share:people': () => [{ uid: 'u1', email: 'maya@home.example', displayName: 'Maya', lastSharedAt: 1 }],
      'share:lookup': (email) =>
        email.startsWith('tom')
          ? { ok: true, user: { uid: 'u2', email, displayName: 'Tom', lastSharedAt: 0 } }
          : { ok: true, user: null },
      'share:sendToInbox': () => ({ ok: true }),
      'share:createCollection': (name) => ({ ok: true, collection: { ...core.collections[0]!, id: 'sc-9', name } }),
      'share:toCollection': () => ({ ok: false, error: '' }),
    },
  })
  await sheet.waitFor()
  await page.keyboard.type('nobody@home.example')
  await page.keyboard.press('Enter')
  await page.getByText('No Vellumate account for that email.').waitFor()
  expect(await sheet.getByRole('button', { name: 'Maya' }).count()).toBe(0)
  await sheet.getByRole('textbox').fill('tom@home.example')
  await page.keyboard.press('Enter')
  await sheet.getByRole('button', { name: 'Send to Tom' }).click()
  await page.getByText('Sent to tom@home.example').waitFor()
  expect(core.callsOf('share:sendToInbox')).toEqual([['u2', 'clip-1']])

  await push('clipboard:menuAction', { action: 'share', id: 'clip-1', ids: ['clip-1'] })
  await sheet.getByRole('button', { name: 'New shared collection…' }).click()
  await page.keyboard.type('Wedding')
  await page.keyboard.press('Enter')
  await page.getByText('Created, but sharing the clip failed').waitFor()
  expect(await sheet.count()).toBe(1)
  expect(core.callsOf('clipboard:paste')).toEqual([])
  await close()
})

test('sensitive clips and files are not shared, and accounts without people sharing see no sheet', async () => {
  for (const [id, why] of [
    ['clip-5', "Sensitive clips can't be shared."],
    ['clip-6', 'Copy a share link for the file instead.'],
  ] as const) {
    const refused = await openSheet(id, {
      answers: { 'sync:getState': () => ADMIN, 'share:people': () => [] },
    })
    await refused.sheet.getByText(why).waitFor()
    expect(await refused.sheet.getByRole('textbox').isDisabled()).toBe(true)
    await refused.close()
  }

  const guest = await openSheet('clip-1')
  await expect.poll(() => guest.core.callsOf('sync:getState').length).toBeGreaterThan(1)
  expect(await guest.sheet.count()).toBe(0)
  expect(guest.core.callsOf('share:people')).toEqual([])
  await guest.close()
})

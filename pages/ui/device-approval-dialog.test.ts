import { afterAll, beforeAll, expect, test } from 'vitest'
import { SIGNED_OUT_STATE, type DeviceApproval, type SyncState } from '../../packages/shared/sync-records.ts'
import { startPages } from '../../test/page-fixture.ts'

let pages: Awaited<ReturnType<typeof startPages>>
beforeAll(async () => {
  pages = await startPages()
})
afterAll(() => pages.close())

type Options = NonNullable<Parameters<typeof pages.open>[0]>

const device = (id: string, approval: DeviceApproval['approval'], code: string | null = null): DeviceApproval => ({
  id,
  deviceName: `${id} <b>`,
  platform: 'linux',
  pubKey: '',
  createdAt: 0,
  expiresAt: 0,
  approval,
  code,
})

async function openDialogs(options: Options = {}) {
  const opened = await pages.open({ reducedMotion: 'reduce', ...options })
  const { page, push } = opened
  await page.locator('.clip-card, .setting-row').first().waitFor()
  await page.clock.install()
  // However long a busy machine takes, only `pass` lets time go by.
  await page.clock.pauseAt(Date.now() + 60_000)
  const tell = (state: Partial<SyncState>) => push('sync:state', { ...SIGNED_OUT_STATE, userId: 'u1', ...state })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const title = () => page.getByRole('dialog').getByRole('heading').innerText()
  return { ...opened, tell, press, title, pass: (ms: number) => page.clock.runFor(ms) }
}

test('takes no answer before each question can have been read, and stays with the device under review', async () => {
  const { core, tell, press, title, pass, close } = await openDialogs({
    answers: { 'e2ee:reviewDevice': () => ({ ok: true }), 'e2ee:approveDevice': () => ({ ok: false, error: 'Gone.' }) },
  })
  const [old, laptop] = [device('Old', 'legacy'), device('Laptop', 'review')]
  await tell({ e2eeRecoveryCode: 'ABCD', pendingDeviceApprovals: [old, laptop] })
  await expect.poll(title).toBe('Save your recovery code')
  await pass(1600)
  await tell({ pendingDeviceApprovals: [old, laptop] })
  await expect.poll(title).toBe('“Laptop <b>” wants access')
  await press('Review')
  expect(core.callsOf('e2ee:reviewDevice')).toEqual([])
  await pass(1600)
  await press('Review')
  await expect.poll(() => core.callsOf('e2ee:reviewDevice')).toEqual([['Laptop']])

  const ready = device('Laptop', 'ready', '012345')
  await tell({ pendingDeviceApprovals: [device('Phone', 'review'), ready] })
  await expect.poll(title).toBe('Allow “Laptop <b>”?')
  await press('Codes match — Allow')
  expect(core.callsOf('e2ee:approveDevice')).toEqual([])
  await pass(1600)
  await press('Codes match — Allow')
  await expect.poll(() => core.callsOf('e2ee:approveDevice')).toEqual([['Laptop', '012345']])
  await tell({ pendingDeviceApprovals: [device('Phone', 'review')] })
  await expect.poll(title).toBe('“Phone <b>” wants access')
  await close()
})

test('asks first whether a delivered key was wanted, and hides its own code only until there is another', async () => {
  const { page, core, tell, press, title, pass, close } = await openDialogs()
  await tell({ handoffCode: '111222' })
  await page.getByText('111 222').waitFor()
  await press('Hide')
  await tell({ handoffCode: '111222' })
  expect(await page.getByRole('dialog').count()).toBe(0)
  await tell({ handoffCode: '333444' })
  await expect.poll(title).toBe('Approve this computer on your other device')
  const flood = { deviceRequestFlood: true, pendingDeviceApprovals: [device('a', 'review'), device('b', 'review')] }
  await tell({ handoffCode: '333444', ...flood })
  await expect.poll(title).toBe('Several devices are asking at once')
  await tell({ handoffConfirm: { code: '333444' }, ...flood })
  await expect.poll(title).toBe('Finish connecting this computer?')
  await page.keyboard.press('Escape')
  await pass(1600)
  await press('No — discard')
  await expect.poll(() => core.callsOf('e2ee:confirmHandoff')).toEqual([[false]])
  expect(core.callsOf('overlay:hide')).toEqual([])
  await close()
})

test('the settings window leaves a device’s own code to the shelf', async () => {
  const { page, tell, close } = await openDialogs({
    windowKind: 'settings',
    route: '/settings?setting=theme',
    answers: { 'expansion:available': () => true },
  })
  await tell({ handoffCode: '111222' })
  await tell({ handoffCode: '111222', handoffConfirm: { code: '111222' } })
  await page.getByText('Finish connecting this computer?').waitFor()
  await tell({ handoffCode: '111222' })
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await close()
})

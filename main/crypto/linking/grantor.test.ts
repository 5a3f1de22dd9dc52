import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { approvalAt, encryptedAccount } from '../../../test/encrypted-device.ts'
import { until } from '../../../test/until.ts'

let account: ReturnType<typeof encryptedAccount>

beforeAll(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
beforeEach(() => {
  account = encryptedAccount()
})
afterEach(() => account.remove())

it('lets one of two devices answer, whichever is first, and both decline', async () => {
  const { device, recoveryCode } = await account.first()
  const second = await account.locked()
  await second.encryption.unlockE2ee(recoveryCode)
  await second.becomes('unlocked', { enabled: true })
  // Its own request has to be gone from everywhere.
  await until(() => expect(account.cloud.in('users/ann/deviceRequests')).toEqual([]))
  await until(() => expect(device.state().pendingDeviceApprovals).toEqual([]))
  const asking = await account.locked()
  const { id } = await approvalAt(device, 'review')
  await approvalAt(second, 'review')
  const answers = await Promise.all([device, second].map(({ encryption }) => encryption.reviewDeviceRequest(id)))
  expect(answers.map(({ ok }) => ok).toSorted()).toEqual([false, true])
  const [winner, other] = answers[0]!.ok ? [device, second] : [second, device]
  await approvalAt(winner, 'ready')
  await approvalAt(other, 'elsewhere')
  expect(await winner.encryption.reviewDeviceRequest(id)).toEqual({ ok: true })
  expect(await other.encryption.approveDeviceRequest(id, '000000')).toMatchObject({ ok: false })
  expect(await other.encryption.denyDeviceRequest(id)).toEqual({ ok: true })
  await asking.becomes('locked', { handoffCode: null, error: expect.stringContaining('declined') as string })
  await until(() => expect(winner.state().pendingDeviceApprovals).toEqual([]))
})

it('shows the request of a device whose clock is wrong', async () => {
  const { device } = await account.first()
  const now = Date.now
  const clock = vi.spyOn(Date, 'now')
  let serverTime = 0
  account.cloud.time = () => (serverTime = Math.max(serverTime + 1, now()))
  clock.mockImplementation(() => now() + 20 * 60_000)
  await account.locked()
  await until(() => expect(account.cloud.in('users/ann/deviceRequests')).toHaveLength(1))
  clock.mockRestore()
  expect(Math.abs(now() - Number(account.cloud.in('users/ann/deviceRequests')[0]!.fields.createdAt))).toBeLessThan(
    60_000,
  )
  await approvalAt(device, 'review')
})

it('hands over no key that was replaced while the user compared codes', async () => {
  const { device } = await account.first()
  await account.locked()
  const { id } = await approvalAt(device, 'review')
  await device.encryption.reviewDeviceRequest(id)
  const { code } = await approvalAt(device, 'ready')
  const approving = device.encryption.approveDeviceRequest(id, code!)
  device.context.held.key = Buffer.alloc(32, 1)
  expect(await approving).toEqual({ ok: false, error: 'Encryption state changed on this computer — try again.' })
  expect(account.cloud.fields(`users/ann/deviceKeys/${id}`)).not.toHaveProperty('wrapped')
})

import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { getDeviceId } from '../../core/device-identity.ts'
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

it('shows the request of a device while clocks are wrong, and are set right in the middle of the question for the time', async () => {
  const { device } = await account.first()
  const now = Date.now
  account.cloud.clock = () => now()
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() + 20 * 60_000)
  const own = `users/ann/devices/${device.on(getDeviceId)}`
  const requests = () => account.cloud.in('users/ann/deviceRequests')
  account.cloud.refuse = (operation, path) => {
    if (operation === 'write' && path === own && requests().length > 0) clock.mockRestore()
    return null
  }
  await account.locked()
  await approvalAt(device, 'review')
  expect(Date.now).toBe(now)
  const [request] = requests()
  expect(Math.abs(now() - Number(request!.fields.createdAt))).toBeLessThan(60_000)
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

import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { approvalAt, compareCodes, encryptedAccount } from '../../../test/encrypted-device.ts'
import { until } from '../../../test/until.ts'

const REQUESTS = 'users/ann/deviceRequests'
let account: ReturnType<typeof encryptedAccount>

beforeAll(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
beforeEach(() => {
  account = encryptedAccount()
})
afterEach(() => {
  vi.useRealTimers()
  account.remove()
})
const fakeTime = () => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
const openRequest = () => account.cloud.in(REQUESTS)[0]?.id
/** Waits for real work to be done, without letting the clock go on. */
const settled = async () => {
  for (let i = 0; i < 30; i++) await new Promise((resolve) => setImmediate(resolve))
}

it('asks again after 6, 18, 54 and then every 60 seconds, also when sync restarts in between', async () => {
  await account.first().then(({ device }) => device.disable())
  fakeTime()
  const device = account.add()
  await device.enable()
  await settled()
  const waits: number[] = []
  for (let i = 0; i < 5; i++) {
    const id = openRequest()!
    // Something sends the asking device back to the start.
    const answer = `users/ann/deviceKeys/${id}`
    const grantorPub = Buffer.alloc(32, 9).toString('base64')
    account.cloud.apply([{ kind: 'set', path: answer, fields: { grantorPub, wrapped: 'e2e:v1:x' } }])
    await settled()
    expect(openRequest()).toBeUndefined()
    if (i === 2) await device.enable()
    let seconds = 0
    for (; !openRequest() && seconds < 100; seconds++) {
      vi.advanceTimersByTime(1000)
      await settled()
    }
    waits.push(seconds)
  }
  expect(waits).toEqual([6, 18, 54, 60, 60])
})

it('lets a request go after ten minutes, and a code after four', async () => {
  const { device } = await account.first()
  fakeTime()
  const asking = account.add()
  await asking.enable()
  await settled()
  const first = openRequest()
  vi.advanceTimersByTime(600_000)
  await settled()
  expect(account.cloud.fields(`${REQUESTS}/${first}`)).toBeUndefined()
  vi.advanceTimersByTime(6000)
  const { id } = await approvalAt(device, 'review')
  expect(id).not.toBe(first)
  await device.encryption.reviewDeviceRequest(id)
  await until(() => expect(asking.state().handoffCode).not.toBeNull())
  vi.advanceTimersByTime(240_000)
  await until(() => expect(asking.state().handoffCode).toBeNull())
})

it('takes the request of a run back that ended without a word, before it asks anew', async () => {
  const { device } = await account.first()
  const { home } = await account.locked()
  const { id } = await approvalAt(device, 'review')
  await account.add(home).enable()
  await until(() => expect(openRequest()).not.toBe(id))
  expect(account.cloud.in(REQUESTS)).toHaveLength(1)
  await until(() => expect(device.state().pendingDeviceApprovals).toMatchObject([{ id: openRequest() }]))
})

it('does not take a key any more whose account has moved on before the user confirmed', async () => {
  const { device } = await account.first()
  const asking = await account.locked()
  await compareCodes(device, asking)
  account.cloud.apply([{ kind: 'update', path: 'users/ann/e2e/keywrap', fields: { keyId: 'k9' } }])
  expect(await asking.encryption.confirmDeviceHandoff(true)).toEqual({
    ok: false,
    error: 'The account encryption key changed — try again.',
  })
  expect(asking.context.held.key).toBeNull()
})

it('asks no more after a refusal, and goes on saying so, until the user wants it to', async () => {
  const { device } = await account.first()
  const asking = await account.locked()
  const { id } = await approvalAt(device, 'review')
  await device.encryption.denyDeviceRequest(id)
  const error: unknown = expect.stringContaining('declined')
  await asking.becomes('locked', { error })
  await asking.enable()
  expect(asking.state()).toMatchObject({ e2ee: 'locked', error })
  expect(openRequest()).toBeUndefined()
  asking.encryption.retryDeviceHandoff()
  expect(asking.state().error).not.toContain('declined')
  await approvalAt(device, 'review')
})

it('starts sync again instead of asking for ever when the account’s key document is gone', async () => {
  const { device } = await account.first()
  device.disable()
  const asking = account.add()
  await asking.enable()
  await asking.becomes('locked', { e2eeBlocked: null })
  asking.encryption.stopLockedHandoffWatch()
  account.cloud.apply([{ kind: 'delete', path: 'users/ann/e2e/keywrap' }])
  asking.encryption.retryDeviceHandoff()
  await asking.becomes('locked', { e2eeBlocked: 'keywrap-removed' })
})

it('goes on asking when the key document was only away for a moment, but not sooner', async () => {
  const { device } = await account.first()
  device.disable()
  fakeTime()
  const asking = account.add()
  await asking.enable()
  await settled()
  const keywrap = account.cloud.fields('users/ann/e2e/keywrap')!
  account.cloud.apply([{ kind: 'delete', path: 'users/ann/e2e/keywrap' }])
  const enable = vi.spyOn(asking.context.engine, 'enable')
  // Both the watch for the document and the request find it gone.
  enable.mockResolvedValueOnce().mockImplementationOnce(() => {
    account.cloud.apply([{ kind: 'set', path: 'users/ann/e2e/keywrap', fields: keywrap }])
    return asking.enable()
  })
  asking.encryption.retryDeviceHandoff()
  await settled()
  expect(openRequest()).toBeUndefined()
  vi.advanceTimersByTime(6000)
  await settled()
  expect(openRequest()).toBeDefined()
})

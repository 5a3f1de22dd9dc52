import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { until } from '../../../test/until.ts'
import { QR_LINK_IDLE, type QrLinkState, type SyncState } from '../../../packages/shared/sync-records.ts'
import { MemoryCloud, MemoryConnection } from '../../../test/memory-cloud.ts'
import type { CloudFields } from '../../cloud/cloud.ts'
import { randomSyncKey } from '../envelopes.ts'
import { buildQrGrantDoc, buildQrRequestDoc } from './qr-link.ts'
import { createQrLinkController } from './qr-link-controller.ts'
import { generateHandoffKeypair } from './x25519.ts'

const key = randomSyncKey()
const phone = generateHandoffKeypair()
let cloud: MemoryCloud
let userId: string | null
let state: Pick<SyncState, 'e2ee' | 'e2eeBlocked'>
let grantable: boolean
let installed: { ok: true } | { ok: false; error: string }
let states: QrLinkState[]
let link: ReturnType<typeof createQrLinkController>

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  cloud = new MemoryCloud()
  userId = 'ann'
  state = { e2ee: 'unlocked', e2eeBlocked: null }
  grantable = true
  installed = { ok: true }
  states = []
  const { documents } = new MemoryConnection(cloud, 'ann')
  link = createQrLinkController({
    account: () => (userId ? { userId, documents } : null),
    encryption: () => state,
    grantableKey: () => (grantable ? { key: Buffer.from(key), keyId: 'k1' } : null),
    installKey: async () => installed,
    deviceName: () => 'Laptop (linux)',
    onState: (next) => void states.push(next),
  })
})
afterEach(() => vi.useRealTimers())

const put = (path: string, fields: CloudFields) => cloud.apply([{ kind: 'set', path: `users/ann/${path}`, fields }])
const is = (expected: Partial<QrLinkState>) => until(() => expect(link.getState()).toMatchObject(expected))
const answer = (id: string) => cloud.fields(`users/ann/deviceKeys/${id}`)
const requestOf = (id: string) => cloud.fields(`users/ann/deviceRequests/${id}`)

function read(url: string | null) {
  const parameters = new URLSearchParams(url!.split('#')[1])
  const bytes = (name: string) => Buffer.from(parameters.get(name)!, 'base64url')
  return {
    mode: parameters.get('m') as 'g' | 'r',
    sessionId: parameters.get('s')!,
    secret: bytes('n'),
    shown: bytes('k'),
  }
}

async function showGrant() {
  expect(await link.startGrant()).toMatchObject({ ok: true })
  return read(link.getState().url)
}
/** The phone has scanned the code, and its request has been checked. */
async function scanned() {
  const code = await showGrant()
  put(`deviceRequests/${code.sessionId}`, buildQrRequestDoc(code, phone.publicKey, 'Phone', 'ios'))
  await is({ phase: 'confirm', url: null, deviceName: 'Phone', platform: 'ios' })
  return code
}

const REVIEW = 'key-replaced'
it.each([
  ['grant', null, 'unlocked', null, true, 'Sign in to Vellumate first.'],
  ['grant', 'ann', 'locked', null, true, 'Unlock encryption on this computer first'],
  ['grant', 'ann', 'unlocked', REVIEW, true, 'Unlock encryption on this computer first'],
  ['grant', 'ann', 'unlocked', null, false, 'unlocked with your account password only'],
  ['request', null, 'locked', null, true, 'Sign in to Vellumate first.'],
  ['request', 'ann', 'unlocked', null, true, 'This computer is already unlocked.'],
  ['request', 'ann', 'off', null, true, 'Encryption is off for this account'],
  ['request', 'ann', 'locked', REVIEW, true, 'Encryption needs your review'],
] as const)(
  'shows no code for a %s of %s, encryption %s %s',
  async (role, user, e2ee, e2eeBlocked, mayGrant, error) => {
    userId = user
    state = { e2ee, e2eeBlocked }
    grantable = mayGrant
    const started = await (role === 'grant' ? link.startGrant() : link.startRequest())
    expect(started).toMatchObject({ ok: false, error: expect.stringContaining(error) as string })
    expect(link.getState()).toMatchObject({ phase: 'error', role, seq: 0, url: null })
    expect(cloud.log).toEqual([])
  },
)

it('sends the key only after "Allow", and cleans up behind itself', async () => {
  const { sessionId } = await scanned()
  expect(answer(sessionId)).toBeUndefined()
  expect(await link.approve()).toEqual({ ok: true })
  expect(link.getState()).toMatchObject({ phase: 'done', deviceName: 'Phone' })
  expect(answer(sessionId)).toMatchObject({ keyId: 'k1' })
  await until(() => expect(requestOf(sessionId)).toBeUndefined())
  await vi.advanceTimersByTimeAsync(600_000)
  await until(() => expect(answer(sessionId)).toBeUndefined())
  expect(await link.approve()).toEqual({ ok: false, error: 'Nothing is waiting for approval.' })
})

it.each([
  [
    'withdraws',
    'stopped waiting',
    ({ sessionId }: { sessionId: string }) =>
      cloud.apply([{ kind: 'delete', path: `users/ann/deviceRequests/${sessionId}` }]),
  ],
  [
    'changes its key',
    'Couldn’t verify the device',
    ({ sessionId }: { sessionId: string }) =>
      put(`deviceRequests/${sessionId}`, { ...requestOf(sessionId), pubKey: key.toString('base64') }),
  ],
  ['belongs to somebody else by now', 'switched accounts', () => link.authChanged('bob')],
] as const)('ends when the scanning device %s', async (_what, error, change) => {
  const code = await scanned()
  link.authChanged('ann')
  change(code)
  await is({ phase: 'error', error: expect.stringContaining(error) as string })
  expect(await link.approve()).toMatchObject({ ok: false })
  expect(answer(code.sessionId)?.wrapped).toBeUndefined()
})

it('refuses a request of a device that never saw the code, and takes no notice of other requests', async () => {
  const code = await showGrant()
  put('deviceRequests/other', buildQrRequestDoc({ ...code, sessionId: 'other' }, phone.publicKey, 'x', 'x'))
  await vi.advanceTimersByTimeAsync(50)
  expect(link.getState().phase).toBe('showing')
  const forged = buildQrRequestDoc({ ...code, secret: Buffer.alloc(32) }, phone.publicKey, 'x', 'x')
  put(`deviceRequests/${code.sessionId}`, forged)
  await is({ phase: 'error', url: null })
})

it('leaves a minute to allow a device that scanned at the last moment', async () => {
  const code = await showGrant()
  vi.advanceTimersByTime(170_000)
  put(`deviceRequests/${code.sessionId}`, buildQrRequestDoc(code, phone.publicKey, 'Phone', 'ios'))
  await is({ phase: 'confirm' })
  vi.advanceTimersByTime(55_000)
  expect(link.getState().phase).toBe('confirm')
  vi.advanceTimersByTime(10_000)
  expect(link.getState().phase).toBe('expired')
  await until(() => expect(answer(code.sessionId)).toMatchObject({ denied: true }))
})

it('declines, cancels and starts over without leaving anything behind', async () => {
  const first = await scanned()
  expect(link.decline()).toEqual({ ok: true })
  expect(link.getState()).toMatchObject({ phase: 'declined', seq: 1 })
  await until(() => expect(answer(first.sessionId)).toMatchObject({ denied: true }))
  const second = await showGrant()
  const third = await showGrant()
  expect(second.sessionId).not.toBe(third.sessionId)
  expect(link.cancel()).toEqual({ ok: true })
  expect(link.getState()).toEqual({ ...QR_LINK_IDLE, seq: 3 })
  expect(link.decline()).toMatchObject({ ok: false })
})

it('asks for the key with a number to compare, and installs only one that was meant for it', async () => {
  state = { e2ee: 'locked', e2eeBlocked: null }
  for (const [sealFor, outcome] of [
    ['ann', { phase: 'done' }],
    ['bob', { phase: 'error', error: expect.stringContaining('didn’t check out') as string }],
  ] as const) {
    expect(await link.startRequest()).toMatchObject({ ok: true })
    expect(link.getState()).toMatchObject({ phase: 'showing', role: 'request' })
    expect(link.getState().matchCode).toBeGreaterThanOrEqual(10)
    const code = read(link.getState().url)
    put(`deviceKeys/${code.sessionId}`, buildQrGrantDoc(code, code.shown, { key, keyId: 'k1', userId: sealFor }))
    await is(outcome)
    await until(() => expect(answer(code.sessionId)).toBeUndefined())
  }
  installed = { ok: false, error: '' }
  await link.startRequest()
  const code = read(link.getState().url)
  put(`deviceKeys/${code.sessionId}`, buildQrGrantDoc(code, code.shown, { key, keyId: 'k1', userId: 'ann' }))
  await is({ phase: 'error', error: 'Couldn’t unlock this computer with that key.' })
})

it('takes a request back that was cancelled while it was written', async () => {
  state = { e2ee: 'locked', e2eeBlocked: null }
  const starting = link.startRequest()
  expect(link.getState()).toMatchObject({ phase: 'working', expiresAt: null })
  link.cancel()
  expect(await starting).toEqual({ ok: false, error: 'Cancelled' })
  expect(link.getState().phase).toBe('idle')
  await until(() => expect(cloud.in('users/ann/deviceRequests')).toEqual([]))
})

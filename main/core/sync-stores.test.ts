import { readFileSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import { emptyDataFolder } from '../../test/data-folder.ts'
import { getDeviceId, getDeviceName } from './device-identity.ts'
import * as pending from './pending-operations.ts'
import { createStoredSignIn } from './stored-sign-in.ts'
import * as progress from './sync-progress.ts'

const dataFolder = emptyDataFolder()
const stored = (name: string) => readFileSync(join(dataFolder(), `${name}.json`), 'utf8')

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue())

test('the device id is made once and stays', () => {
  const id = getDeviceId()
  expect(id).toMatch(/^[0-9a-f]{16}$/)
  expect(JSON.parse(stored('sync-device'))).toEqual({ sync: { deviceId: id } })
  writeFileSync(join(dataFolder(), 'sync-device.json'), '{"sync":{"deviceId":"0123456789abcdef"}}')
  expect(getDeviceId()).toBe('0123456789abcdef')
  expect(getDeviceName()).toBe(`${hostname()} (${process.platform})`)
})

test('pushes wait in order, each once, and each account for itself', () => {
  for (const id of ['a', 'b', 'a', 'c']) pending.addPendingPush('ann', id)
  pending.addPendingPush('bob', 'z')
  pending.rotatePendingPush('ann', 'a')
  pending.rotatePendingPush('ann', 'unknown')
  expect(pending.getPendingPushes('ann')).toEqual(['b', 'c', 'a'])
  pending.removePendingPush('ann', 'c')
  expect([pending.getPendingPushes('ann'), pending.getPendingPushes('bob')]).toEqual([['b', 'a'], ['z']])
})

test('a pending deletion does not hold the deleted text', () => {
  const clip = { id: 'a', hash: 'h', at: 5, content: 'my secret' }
  pending.addPendingDeletes('ann', [clip])
  pending.addPendingDeletes('ann', [
    { ...clip, at: 6 },
    { id: 'b', hash: 'i' },
  ])
  expect(pending.getPendingDeletes('ann')).toEqual([
    { id: 'a', hash: 'h', at: 5 },
    { id: 'b', hash: 'i' },
  ])
  expect(stored('sync-pending')).not.toContain('secret')
  expect(pending.hasPendingOps('ann')).toBe(true)
  pending.removePendingDeletes('ann', ['a', 'b'])
  expect(pending.hasPendingOps('ann')).toBe(false)
})

test('a pending history clear only moves forward, and ends only when it is the one that was done', () => {
  pending.setPendingHistoryClear('ann', 200)
  pending.setPendingHistoryClearCursor('ann', 'doc-7')
  pending.setPendingHistoryClear('ann', 100)
  pending.clearPendingHistoryClear('ann', 150)
  expect([pending.getPendingHistoryClear('ann'), pending.getPendingHistoryClearCursor('ann')]).toEqual([200, 'doc-7'])
  pending.setPendingHistoryClear('ann', 300)
  expect(pending.getPendingHistoryClearCursor('ann')).toBeNull()
  pending.clearPendingHistoryClear('ann')
  expect(pending.getPendingHistoryClear('ann')).toBeNull()
})

test('times of an account only move forward until they are cleared', () => {
  progress.setPullCursor('ann', 200)
  progress.setPullCursor('ann', 100)
  progress.setWipeSeen('ann', 7)
  expect([progress.getPullCursor('ann'), progress.getWipeSeen('ann'), progress.getPullCursor('bob')]).toEqual([
    200,
    7,
    null,
  ])
  progress.clearPullCursor('ann')
  progress.setPullCursor('ann', 100)
  expect(progress.getPullCursor('ann')).toBe(100)
})

test('a finished backfill moves the catch-up on, and signing out forgets both', () => {
  const now = 1_700_000_000_000
  expect(progress.catchUpSince('ann', now)).toBe(now - 30 * 86_400_000)
  progress.setBackfillCursor('ann', 5)
  progress.setCatchUpWatermark('ann', now + 50)
  progress.markBackfillDone('ann', now)
  expect([progress.getBackfillCursor('ann'), progress.getCatchUpWatermark('ann')]).toEqual([0, now + 50])
  expect(progress.isBackfillDone('ann')).toBe(true)
  progress.clearBackfill()
  expect([progress.isBackfillDone('ann'), progress.getCatchUpWatermark('ann')]).toEqual([false, null])
})

const auth = { uid: 'ann', email: 'ann@example.com', refreshToken: 'the-token' }

test('the refresh token is sealed on disk and outlives the run', async () => {
  const secretKey = new Uint8Array(32)
  const { secrets } = createMemoryDesktop({ secretKey })
  await secrets.open()
  createStoredSignIn(secrets).setStoredAuth(auth)
  expect(stored('sync-auth')).not.toContain('the-token')
  const nextRun = createStoredSignIn(secrets)
  expect(nextRun.getStoredAuth()).toEqual(auth)
  nextRun.clearStoredAuth()
  expect(nextRun.getStoredAuth()).toBeNull()

  // An early version left it in the clear.
  writeFileSync(join(dataFolder(), 'sync-auth.json'), JSON.stringify({ auth }))
  expect(createStoredSignIn(secrets).getStoredAuth()).toEqual(auth)
  expect(stored('sync-auth')).not.toContain('the-token')
  expect(createStoredSignIn(secrets).getStoredAuth()).toEqual(auth)
})

test('without secret storage the token lives as long as the run', () => {
  const { secrets } = createMemoryDesktop()
  const signIn = createStoredSignIn(secrets)
  signIn.setStoredAuth(auth)
  expect(signIn.getStoredAuth()).toEqual(auth)
  expect(stored('sync-auth')).not.toContain('the-token')
  expect(createStoredSignIn(secrets).getStoredAuth()).toEqual({ ...auth, refreshToken: '' })
})

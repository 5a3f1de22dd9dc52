import { expect, it, vi } from 'vitest'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import { emptyDataFolder } from '../../test/data-folder.ts'
import { callBackend, readBackendDocument } from '../core/backend-functions.ts'
import { captureReferralFromUrl } from '../core/referral.ts'
import * as backend from './backend-requests.ts'

vi.mock('../core/backend-functions.ts', () => ({ callBackend: vi.fn(), readBackendDocument: vi.fn() }))
const cloud = vi.mocked(callBackend)
emptyDataFolder()

it('sends where a message comes from, cut to what the cloud takes', async () => {
  cloud.mockResolvedValueOnce({ id: 'f1' })
  const { info } = createMemoryDesktop({ info: { platform: 'darwin' } }).app
  const input = { category: 'bug', description: 'It hangs', whyItMatters: '', url: '/', screen: '9'.repeat(30) }
  expect(await backend.submitFeedbackCapture(info, { ...input, userAgent: 'a'.repeat(600) })).toEqual({
    ok: true,
    id: 'f1',
  })
  const [name, sent] = cloud.mock.lastCall as [string, { context: Record<string, string> }]
  expect(name).toBe('submitFeedbackCapture')
  expect(sent.context).toMatchObject({ os: 'macOS', timezone: 'Europe/London', screen: '9'.repeat(24) })
  expect(sent.context.userAgent).toHaveLength(512)
})

it('completes what the cloud leaves out, and refuses an answer without the point', async () => {
  cloud.mockResolvedValueOnce({ scheduledFor: 5 }).mockResolvedValueOnce(null)
  expect(await backend.requestAccountDeletion()).toEqual({ scheduledFor: 5, requestedAt: expect.any(Number) })
  await expect(backend.requestAccountDeletion()).rejects.toThrow('Could not schedule account deletion.')
  cloud.mockResolvedValueOnce(null).mockResolvedValueOnce({ affiliatesEnabled: true, mobileWaitlistMode: null })
  await expect(backend.getMobileSignInToken()).rejects.toThrow('Are you signed in?')
  const flags = { waitlistMode: false, mobileWaitlistMode: true, affiliatesEnabled: true }
  vi.mocked(readBackendDocument)
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValueOnce({ waitlistMode: true })
  expect(await backend.getLaunchConfig()).toEqual(flags)
  expect(await backend.getLaunchConfig()).toEqual({ ...flags, waitlistMode: true, affiliatesEnabled: false })
})

it('says who invited a new account', async () => {
  captureReferralFromUrl('https://site.example/?ref=friend42')
  await backend.recordDesktopSignup('Ann')
  expect(cloud).toHaveBeenLastCalledWith('recordSignup', { displayName: 'Ann', ref: 'friend42' })
})

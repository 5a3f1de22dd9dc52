import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AppSettings } from '../../../packages/shared/app-settings.ts'
import { SIGNED_OUT_STATE, type SyncState } from '../../../packages/shared/sync-records.ts'
import { installBridgeHere, PageCore, type Answers } from '../../../test/page-core.ts'
import { createModelStore, SAVED_TICK_MS } from './model-store.ts'
import { failure } from './settings-model.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  stop?.()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

let stop: (() => void) | undefined

const COUNTS = { ok: true, total: 4, captioned: 1, pending: 3 }

/** A model over a core with these answers, loaded as far as they let it. */
async function open(answers: Partial<Answers> = {}, platform = 'linux') {
  const core = new PageCore({
    answers: {
      'expansion:available': () => true,
      'ai:captionStats': () => COUNTS,
      'app:getPath': () => (platform === 'win32' ? 'C:\\data' : '/data'),
      ...answers,
    },
  })
  const push = installBridgeHere(core, platform)
  const store = createModelStore()
  stop = store.start()
  await settle()
  return { core, push, store, get: () => store.model.getState() }
}
const settle = () => vi.advanceTimersByTimeAsync(0)

/** An answer that the test gives when it likes. */
function later<Answer>() {
  const asked: ((answer: Answer) => void)[] = []
  return {
    ask: () => new Promise<Answer>((resolve) => asked.push(resolve)),
    answer: (answer: Answer) => asked.shift()?.(answer),
  }
}

test('loads what the rows need, and again after a failure', async () => {
  const failing = () => Promise.reject(new Error('disk is full'))
  const { core, get } = await open({
    'settings:get': failing,
    'sync:getState': failing,
    'expansion:available': failing,
  })
  expect(get()).toMatchObject({
    ready: false,
    loadError: 'disk is full',
    sync: SIGNED_OUT_STATE,
    expansionAvailable: false,
  })
  core.answers['settings:get'] = () => core.settings
  get().retryLoad()
  expect(get().loadError).toBeNull()
  await settle()
  expect(get()).toMatchObject({ ready: true, ctx: { signedIn: false, os: 'linux' }, dbFilePath: '/data/vellumate.db' })
  expect(get().captionStats).toEqual({ total: 4, captioned: 1, pending: 3, failed: 0 })
})

test('the database file is the chosen one, else the one in the data folder', async () => {
  const { get, core, push } = await open({}, 'win32')
  const path = async (databasePath: string) => {
    await push('settings:changed', { ...core.settings, databasePath })
    return get().dbFilePath
  }
  expect(await path('   ')).toBe('C:\\data\\vellumate.db')
  expect(await path(' D:\\clips.db ')).toBe('D:\\clips.db')
})

test('quick changes of one list lie over each other until the core has answered each', async () => {
  const updates = later<void>()
  const { core, get } = await open({
    'settings:update': async (patch) => {
      await updates.ask()
      return (core.settings = { ...core.settings, ...patch })
    },
  })
  const add = (entry: string) =>
    get().save('privacy.ignoredFileTypes', ({ ignoredFileTypes }) => ({
      ignoredFileTypes: [...ignoredFileTypes, entry],
    }))
  const saved = [add('exe'), add('dmg')]
  expect(get().settings?.ignoredFileTypes).toEqual(['exe', 'dmg'])
  updates.answer()
  await settle()
  expect(core.settings.ignoredFileTypes).toEqual(['exe'])
  expect(get().settings?.ignoredFileTypes).toEqual(['exe', 'dmg'])
  updates.answer()
  expect(await Promise.all(saved)).toEqual([true, true])
  expect(get().settings?.ignoredFileTypes).toEqual(['exe', 'dmg'])
})

test('a change that could not be stored is taken back, with the reason', async () => {
  const refuse = () => Promise.reject(new Error(''))
  const { get } = await open({ 'settings:update': refuse })
  const saving = get().save('appearance.theme', { theme: 'light' })
  expect(get().settings?.theme).toBe('light')
  expect(await saving).toBe(false)
  expect(get().settings?.theme).toBe('dark')
  expect(get().status['appearance.theme']).toEqual({ state: 'error', message: 'Could not save this setting.' })
})

test('a saved mark stays its time from the last save, and never clears a later mark', async () => {
  const { get } = await open()
  const state = () => get().status['appearance.theme']?.state
  await get().save('appearance.theme', { theme: 'light' })
  await vi.advanceTimersByTimeAsync(1000)
  await get().save('appearance.theme', { theme: 'dark' })
  await vi.advanceTimersByTimeAsync(SAVED_TICK_MS - 1)
  expect(state()).toBe('saved')
  await vi.advanceTimersByTimeAsync(1)
  expect(state()).toBeUndefined()

  await get().save('appearance.theme', { theme: 'light' })
  get().setStatus('appearance.theme', { state: 'busy' })
  await vi.advanceTimersByTimeAsync(SAVED_TICK_MS)
  expect(state()).toBe('busy')
})

test.each([
  ['an answer', async () => ({ ok: true as const }), {}, { ok: true }, 'saved'],
  ['an answer that the caller judges', async () => ({ ok: true as const }), { tick: false }, { ok: true }, undefined],
  ['a refusal', async () => ({ ok: false as const, error: 'Wrong code' }), {}, null, 'Wrong code'],
  ['a refusal without a reason', async () => ({ ok: false as const, error: '' }), {}, null, 'It failed.'],
  [
    'an error',
    () => Promise.reject(new Error("Error invoking remote method 'x': Error: Offline")),
    {},
    null,
    'Offline',
  ],
  ['a bare error', () => Promise.reject(new Error('')), {}, null, 'Something went wrong. Try again.'],
])('an action that ends in %s marks its row', async (_name, action, options, expected, mark) => {
  const { get } = await open()
  const running = get().run('help.logs', action, { errorOf: failure('It failed.'), ...options })
  expect(get().status['help.logs']?.state).toBe('busy')
  expect(await running).toEqual(expected)
  const status = get().status['help.logs']
  expect(status?.state === 'error' ? status.message : status?.state).toBe(mark)
})

test('what belongs to one account never shows under another', async () => {
  const deletion = later<{ ok: true; status: { state: string; scheduledFor: number; requestedAt: number } }>()
  const { get, push, store } = await open({
    'account:deletionStatus': deletion.ask,
    'affiliates:getMine': () => ({ ok: true, profile: { code: 'ABC' } }),
  })
  const signIn = (change: Partial<SyncState>) => push('sync:state', { ...SIGNED_OUT_STATE, ...change })
  const pending = (scheduledFor: number) =>
    deletion.answer({ ok: true, status: { state: 'pending', scheduledFor, requestedAt: 1 } })

  await signIn({ userId: 'one' })
  get().askDeletionStatus()
  await signIn({ userId: 'two' })
  get().askDeletionStatus()
  pending(1)
  await settle()
  expect(get().deletionStatus.state).toBe('none')
  pending(2)
  await settle()
  expect(get().deletionStatus).toMatchObject({ state: 'pending', scheduledFor: 2 })

  expect(get().ctx?.conditions.affiliatesEnabled).toBe(false)
  store.openInvites(true)
  await settle()
  expect(get().ctx?.conditions.affiliatesEnabled).toBe(true)
  await signIn({})
  expect(get()).toMatchObject({ deletionStatus: { state: 'none' }, ctx: { conditions: { affiliatesEnabled: false } } })
})

test('asks again whether the account is deleted after a request that seemed to fail', async () => {
  let state = 'none'
  let isReached = true
  const { get, core } = await open({
    'account:deletionStatus': () =>
      isReached ? { ok: true, status: { state, scheduledFor: 5, requestedAt: 1 } } : { ok: false, error: 'Offline' },
  })
  const id = 'account.deleteAccount'
  get().setStatus(id, { state: 'error', message: 'The cloud can’t be reached.' })
  const leave = get().askDeletionStatus(true)
  await settle()
  expect([get().deletionStatus.state, get().status[id]?.state]).toEqual(['none', 'error'])
  state = 'pending'
  isReached = false
  await vi.advanceTimersByTimeAsync(120_000)
  isReached = true
  await vi.advanceTimersByTimeAsync(120_000)
  expect([get().deletionStatus.state, get().status[id]]).toEqual(['pending', undefined])

  isReached = false
  get().askDeletionStatus()
  await settle()
  leave()
  await vi.advanceTimersByTimeAsync(120_000)
  expect(core.callsOf('account:deletionStatus')).toHaveLength(4)
})

test('follows the core until it ends, on a Mac the permission too', async () => {
  let accessibility = false
  const { core, get, push } = await open({ 'permissions:status': () => ({ accessibility }) }, 'darwin')
  expect(get().axGranted).toBe(false)
  accessibility = true
  await vi.advanceTimersByTimeAsync(2500)
  expect(get().axGranted).toBe(true)

  core.answers['ai:captionStats'] = () => ({ ...COUNTS, captioned: 4, pending: 0 })
  await push('ai:captionProgress', { state: 'idle', remaining: 0, total: 0, done: 0, pausedUntil: 0, lastError: null })
  await settle()
  expect(get().captionStats?.captioned).toBe(4)

  stop?.()
  const changed: AppSettings = { ...core.settings, theme: 'light' }
  await push('settings:changed', changed)
  expect(get().settings?.theme).toBe('dark')
  expect(vi.getTimerCount()).toBe(0)
})

import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { until } from '../../../test/until.ts'
import { SIGNED_OUT_STATE } from '../../../packages/shared/sync-records.ts'
import type { SecretsState } from '../../../platform/secrets.ts'
import { createMemoryDesktop } from '../../../platform/memory/memory-desktop.ts'
import { PASSWORD, providerToken, startCloud, type StandInCloud } from '../../../test/cloud/start-cloud.ts'
import { emptyDataFolder } from '../../../test/data-folder.ts'
import { STAND_IN_BACKEND } from '../../core/configuration.ts'
import { updateSettings } from '../../core/settings-store.ts'
import { createAccountSession } from './account-session.ts'
import { authRefreshDelay } from './session-restore.ts'
import type { SyncContext } from '../sync-context.ts'
import type { AccountSession, PublishedState } from '../../cloud/account.ts'

const EMAIL = 'ada@example.com'
const dataFolder = emptyDataFolder()
const secretKey = Buffer.alloc(32, 5)
let cloud: StandInCloud
let sessions: AccountSession[]

beforeEach(async () => {
  cloud = await startCloud()
  sessions = []
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(async () => {
  await endAll()
  await cloud.close()
  vi.restoreAllMocks()
})
const endAll = () => Promise.all(sessions.splice(0).map((session) => session.cloud?.close()))

const fault = (status: number) => ({ status, body: { error: { code: status, message: 'FAULT' } } })

/** One run of the program on this device; the steps that it asks of the engine and of encryption are noted in order. */
async function run({ keyring = 'open' as SecretsState, key = secretKey } = {}) {
  const steps: string[] = []
  let state = SIGNED_OUT_STATE
  const published: PublishedState = {
    get: () => state,
    emitState: (changes) => void (state = { ...state, ...changes }),
    setStateListener() {},
  }
  /** Notes every call, and answers nothing. */
  const noting = (answers: Record<string, unknown> = {}) =>
    new Proxy(
      {},
      {
        get: (_, name: string) => (argument?: unknown) => {
          steps.push(typeof argument === 'string' || argument === null ? `${name} ${argument}` : name)
          return Promise.resolve(answers[name])
        },
      },
    )
  const { secrets } = createMemoryDesktop({ secretKey: key })
  Object.assign(secrets, { service: keyring, unlocks: false })
  await secrets.open()
  const context = {
    secrets,
    published,
    engine: noting(),
    encryption: noting({ unlockPasswordWrapper: false }),
    callbacks: () => noting(),
  } as unknown as SyncContext
  const session = createAccountSession(context, { configuration: STAND_IN_BACKEND, standIn: cloud.address })
  sessions.push(session)
  return {
    session,
    steps,
    state: () => state,
    unlock: () => {
      secrets.service = 'open'
      return secrets.open()
    },
  }
}

describe('signing in and out', () => {
  it('signs up, out and in again, in the order that keeps accounts apart', async () => {
    const { session, steps, state } = await run()
    const recorded = vi.fn()
    cloud.functions.recordSignup = recorded
    await session.signUp(EMAIL, PASSWORD)
    const { uid } = session.user!
    expect(state()).toMatchObject({ userId: uid, email: EMAIL, status: 'synced', hasPasswordAuth: true, error: null })
    expect(cloud.fields(`users/${uid}`)).toMatchObject({ email: EMAIL, displayName: 'ada', hasOnboarded: false })
    expect(recorded.mock.lastCall![0]).toEqual({ displayName: 'ada', ref: null })
    expect(cloud.documents.all().filter(({ name }) => name.includes('/devices/'))).toHaveLength(1)
    expect(session.sessionPassword).toBe(PASSWORD)
    expect(steps.slice(0, 3)).toEqual(['bindKeyTo null', 'disable', `bindKeyTo ${uid}`])

    steps.length = 0
    await session.signOut()
    expect(steps).toEqual([
      'clearE2eeLoadRetry',
      'resetKeystoreRetries',
      'forgetAccount',
      'stopListening',
      `bindKeyTo ${uid}`,
      'disable',
      'forgetAccount',
    ])
    expect(state()).toEqual(SIGNED_OUT_STATE)
    expect([session.user, session.sessionPassword]).toEqual([null, null])
    expect(await (await run()).session.restoreAccount()).toBeNull()

    await session.signIn(EMAIL, PASSWORD)
    expect(session.user!.uid).toBe(uid)
    expect(steps).toContain(`unlockPasswordWrapper ${uid}`)
  })

  it('says in the state and to the caller why nobody is signed in', async () => {
    const { session, state } = await run()
    await expect(session.signIn(EMAIL, 'wrong one')).rejects.toThrow("don't match")
    expect(state()).toMatchObject({
      status: 'error',
      userId: null,
      error: expect.stringContaining("don't match") as string,
    })
    cloud.refuse()
    await expect(session.signIn(EMAIL, PASSWORD)).rejects.toThrow('Check your connection')
  })

  it('signs in once however often it is clicked', async () => {
    const { session } = await run()
    await session.signUp(EMAIL, PASSWORD)
    await session.signOut()
    const requests: string[] = []
    cloud.answerInstead = ({ pathname }) => (requests.push(pathname), null)
    await Promise.all([session.signIn(EMAIL, PASSWORD), session.signIn(EMAIL, PASSWORD)])
    expect(requests.filter((path) => path.endsWith('signInWithPassword'))).toHaveLength(1)
  })

  it('signs in with Google, and leaves the profile of an older account as it was', async () => {
    const { session, steps, state } = await run()
    await session.signInWithGoogle(providerToken({ sub: 'g1', email: EMAIL, name: 'Ada L.' }), 'access')
    const { uid } = session.user!
    expect(cloud.fields(`users/${uid}`)).toEqual({ email: EMAIL, displayName: 'Ada L.' })
    expect(state()).toMatchObject({ displayName: 'Ada L.', hasPasswordAuth: false })
    expect(steps.at(-1)).toBe('enable')
  })

  it('shows whether the account may administrate, and how many clips it has', async () => {
    const { session, state } = await run()
    await session.signUp(EMAIL, PASSWORD)
    const { documents } = session.cloud!
    await documents.merge(`users/${session.user!.uid}`, { admin: true })
    await documents.merge(`users/${session.user!.uid}/config/clipCount`, { count: 12 })
    await until(() => expect(state()).toMatchObject({ isAdmin: true, syncedClipCount: 12 }))
  })
})

describe('the next run', () => {
  beforeEach(async () => {
    const { session } = await run()
    await session.signUp(EMAIL, PASSWORD)
    await endAll()
  })

  it('keeps the account, and no credential readable on disk', async () => {
    const { session, state } = await run()
    expect(await session.restoreAccount()).not.toBeNull()
    expect(state()).toMatchObject({ email: EMAIL, status: 'synced', hasPasswordAuth: true })
    await session.cloud!.documents.merge(`users/${session.user!.uid}`, { works: true })
    const token = vi.spyOn(cloud.accounts, 'refresh')
    await session.refreshRestoredSession()
    const [refreshToken] = token.mock.lastCall!
    for (const name of readdirSync(dataFolder()).filter((name) => name.endsWith('.json'))) {
      const text = readFileSync(join(dataFolder(), name), 'utf8')
      expect([text.includes(refreshToken), text.includes('eyJ'), text.includes(PASSWORD)]).toEqual([
        false,
        false,
        false,
      ])
    }
  })

  it('keeps the account also without a network', async () => {
    cloud.refuse()
    const { session, state } = await run()
    await session.restoreAccount()
    expect(state()).toMatchObject({ email: EMAIL, status: 'synced' })
  })

  it.each([400, 429, 500, 'never'] as const)(
    'keeps the account when the service answers “%s” at the start',
    async (answer) => {
      cloud.answerInstead = () => (answer === 'never' ? answer : fault(answer))
      const { session, state } = await run()
      await session.restoreAccount()
      expect(state()).toMatchObject({ email: EMAIL, status: 'synced' })
    },
  )

  it('signs in by the stored credential when the rest of the session is lost, also later', async () => {
    rmSync(join(dataFolder(), 'sync-auth-persist.json'))
    cloud.answerInstead = () => fault(503)
    const { session, state, steps } = await run()
    await session.restoreAccount()
    expect(state()).toMatchObject({ userId: null, status: 'offline' })
    // The key stays for the account that will be back.
    expect(steps).not.toContain('bindKeyTo null')
    cloud.answerInstead = () => null
    await session.refreshRestoredSession()
    expect(state()).toMatchObject({ email: EMAIL, status: 'synced', hasPasswordAuth: true })
    expect(steps).toContain('enable')
  })

  it('goes on with new tokens when the old ones have expired', async () => {
    const { session } = await run()
    const { documents } = (await session.restoreAccount())!
    const path = `users/${session.user!.uid}/x/y`
    await documents.merge(path, { a: 1 })
    cloud.accounts.expireTokens()
    await documents.merge(path, { a: 2 })
    expect((await documents.read(path))!.fields).toEqual({ a: 2 })
  })

  it('takes over a profile that changed elsewhere, and leaves sync alone', async () => {
    cloud.accounts.find(EMAIL)!.displayName = 'Ada L.'
    const { session, state, steps } = await run()
    await session.restoreAccount()
    await until(() => expect(state().displayName).toBe('Ada L.'))
    expect(steps.filter((step) => step === 'enable')).toHaveLength(1)
  })

  it('asks to sign in again, with the reason, once the password was changed elsewhere', async () => {
    const { session, state, steps } = await run()
    await session.restoreAccount()
    cloud.accounts.changePassword(EMAIL, 'another one')
    await session.refreshRestoredSession()
    await until(() => expect(session.user).toBeNull())
    expect(state()).toMatchObject({ userId: null, status: 'error', error: 'Your session has ended. Sign in again.' })
    expect(steps.at(-1)).toBe('bindKeyTo null')
    await endAll()
    const next = await run()
    expect(await next.session.restoreAccount()).toBeNull()
    expect(next.state().error).toBe('Your session has ended. Sign in again.')
  })

  it.each([
    ['missing', 'Start your system’s keyring, or sign in again.'],
    ['open', 'Sign in again: your keyring no longer has the key that kept you signed in.'],
  ] as const)('says what is wrong with a keyring that is %s and gives nothing out', async (keyring, error) => {
    const { session, state } = await run({ keyring, key: Buffer.alloc(32, 6) })
    await session.restoreAccount()
    expect(state()).toMatchObject({ userId: null, status: 'error', error })
  })

  it('waits for a locked keyring, and says so', async () => {
    const { session, state, unlock } = await run({ keyring: 'locked' })
    await session.restoreAccount()
    expect(state()).toMatchObject({ userId: null, error: 'Unlock your keyring, or sign in again.' })
    await unlock()
    await session.refreshRestoredSession()
    expect(state()).toMatchObject({ email: EMAIL, error: null })
  })

  it('leaves a sign-out that happens during a refresh the last word', async () => {
    const { session, state } = await run()
    await session.restoreAccount()
    const refreshed = session.refreshRestoredSession()
    await Promise.all([refreshed, session.signOut()])
    await session.refreshRestoredSession()
    expect([session.user, state()]).toEqual([null, SIGNED_OUT_STATE])
  })
})

it.each([
  ['missing', 'no keyring'],
  ['locked', 'was not open'],
] as const)('says why the next run asks to sign in again where the keyring was %s', async (keyring, reason) => {
  await (await run({ keyring })).session.signUp(EMAIL, PASSWORD)
  await endAll()
  const { session, state } = await run({ keyring })
  await session.restoreAccount()
  expect(state().error).toContain(reason)
  expect(await (await run()).session.restoreAccount()).toBeNull()
})

it.each(['open', 'missing'] as const)(
  'says at once that the cloud has ended the session, with the keyring %s',
  async (keyring) => {
    const { session, state } = await run({ keyring })
    await session.signUp(EMAIL, PASSWORD)
    const { uid } = session.user!
    cloud.accounts.revoke(uid)
    cloud.accounts.expireTokens()
    void session.cloud!.documents.merge(`users/${uid}/x/y`, { a: 1 }).catch(() => {})
    const error = 'Your session has ended. Sign in again.'
    await until(() => expect(state()).toMatchObject({ userId: null, status: 'error', error }))
  },
)

it('loads nothing of the cloud for a device without an account', async () => {
  const { session } = await run()
  expect(await session.restoreAccount()).toBeNull()
  await session.registerDevice('nobody')
  await session.refreshRestoredSession()
  expect(session.cloud).toBeNull()
})

it.each([
  ['3600', 50 * 60_000],
  [0, 50 * 60_000],
  [undefined, 50 * 60_000],
  ['soon', 50 * 60_000],
  [300, 30_000],
])('refreshes a token that lives for %s seconds early enough', (seconds, delay) => {
  expect(authRefreshDelay(seconds)).toBe(delay)
})

it('starts no sync for a user who has switched it off', async () => {
  updateSettings({ cloudSyncEnabled: false })
  const { session, steps } = await run()
  await session.signUp(EMAIL, PASSWORD)
  expect(steps).not.toContain('enable')
})

import { expect, it } from 'vitest'
import { createMemoryDesktop } from '../../platform/memory/memory-desktop.ts'
import { emptyDataFolder } from '../../test/data-folder.ts'
import { openKeyringForAccount } from './keyring.ts'
import { createStoredSignIn } from './stored-sign-in.ts'

emptyDataFolder()

it('asks for the keyring only for an account, and who declines only when signing in again', async () => {
  /** The next start, with the keyring locked; returns whether the user was asked. */
  const start = async (unlocks: boolean, isSigningIn = false) => {
    const { secrets, calls } = createMemoryDesktop()
    Object.assign(secrets, { service: 'locked', unlocks })
    await openKeyringForAccount(secrets, { isSigningIn })
    return { asked: calls.of('secrets.open').some(([wish]) => (wish as { ask: boolean }).ask), secrets }
  }
  expect((await start(false)).asked).toBe(false)

  createStoredSignIn(createMemoryDesktop().secrets).setStoredAuth({ uid: 'ann', email: '', refreshToken: 'secret' })
  expect((await start(false)).asked).toBe(true)
  const { asked, secrets } = await start(true)
  expect([asked, secrets.available]).toEqual([false, false])
  secrets.service = 'open' // Another program had it unlocked.
  await openKeyringForAccount(secrets)
  expect(secrets.available).toBe(true)

  expect((await start(true, true)).asked).toBe(true)
  expect((await start(true)).asked).toBe(true)
})
